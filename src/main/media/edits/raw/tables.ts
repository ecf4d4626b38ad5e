/** What the guard of raw arguments knows about ffmpeg. Options are named without their stream specifier. */

const names = (list: string): ReadonlySet<string> => new Set(list.trim().split(/\s+/));

/** The first rule that matches gives the reason. */
export const BLOCKED_OPTIONS: readonly [rule: RegExp, reason: string][] = [
  [/^-i$/, "inputs go in the inputs list"],
  [/^-[yn]$/, "the tool never overwrites, and sets this itself"],
  [
    /^-(filter_script|filter_complex_script|lavfi_script)/,
    "filter scripts read files; pass the graph inline",
  ],
  [/^-(attach|dump_attachment)/, "attachments read or write files"],
  [/^-protocol_(whitelist|blacklist)$/, "protocols are fixed"],
  [/^-(progress|stdin|report|loglevel|v)$/, "the tool sets logging and progress itself"],
  [/^-(pass|passlogfile)$/, "two-pass encodes write log files; use edit_media"],
  [/^-[vasf]?pre$/, "presets read files"],
  [
    /^-(vstats|vstats_file|vstats_version|sdp_file|benchmark_all|print_graphs_file)$/,
    "it writes extra files",
  ],
  [/^-(stats_enc_|stats_mux_)/, "it writes extra files"],
  [/^-((init_hw|filter_hw|hwaccel|vaapi|qsv)_device|sources|sinks)$/, "hardware devices are not available"],
  [/^-\//, "it reads the option's value from a file"],
  [/^-(omx_lib|load_plugin)/, "it loads code"],
];

export const BLOCKED_FORMATS = names(`
  concat tee fifo segment ssegment stream_segment hls dash smoothstreaming rtp rtp_mpegts rtsp sap mpegts_udp rtmp
  avfoundation dshow gdigrab x11grab v4l2 alsa pulse lavfi image2pipe fbdev kmsgrab openal sdl sdl2 opengl ffmetadata
  hds webm_chunk whip video4linux2 xv caca oss sndio decklink audiotoolbox`);

const PROTOCOLS = names(`
  pipe tcp udp http https rtmp[ste]* rtsp ftp sftp concat concatf subfile file data crypto async cache tee unix fd srt
  smb tls zmq gopher icecast mms mmsh mmst rtp sctp ipfs ipns hls prompeg bluray md5 android_content`);

export const SCHEME = new RegExp(`://|(^|[=,;:'"[\\]\\s])(${[...PROTOCOLS].join("|")}):`, "i");

export const BLOCKED_FILTERS = names("movie amovie sendcmd asendcmd zmq azmq");
/** The same, in any argument. */
export const NAMES_BLOCKED_FILTER = new RegExp(
  `(^|[,;\\]'"\\s])(${[...BLOCKED_FILTERS].join("|")})([=,;[]|$)`,
);

export const PLUGIN_FILTERS = names("ladspa lv2 frei0r frei0r_src");

/** Options that take no value, for an early and plain refusal; the installed ffmpeg has the last word. */
export const SWITCHES = names(`
  -an -vn -sn -dn -shortest -re -copyts -start_at_zero -accurate_seek -noaccurate_seek -autorotate -noautorotate
  -ignore_unknown -copy_unknown -hide_banner -nostats -stats -benchmark -xerror -autoscale -noautoscale
  -fix_sub_duration -guess_layout_max_off`);

export const FILTER_OPTIONS = names("-vf -af -filter -lavfi -filter_complex");

/** Filter options that name a file. */
export const FILE_KEYS = names(`
  filename textfile file stats_file result input log_path model f fontfile fontsdir psfile plot dumpfile axisfile hint
  weights object cover sofa labels debug_kdtree custom_shader_path logfn destination`);

/** Filter options that name a file to write. */
const WRITING_KEYS = names("stats_file log_path result plot dumpfile debug_kdtree logfn destination");
/** Filters whose options of the usual names for a file to read are written. */
const LOGGING_FILTERS = names("metadata ametadata deshake signature psnr xpsnr ssim ssim360");
/** Further filters that write a file, which may be given by position. */
const WRITING_FILTERS = names("curves firequalizer paletteuse vmafmotion libvmaf vidstabdetect asr whisper");

export function isWritten(filter: string, key: string | null): boolean {
  if (key === null) return LOGGING_FILTERS.has(filter) || WRITING_FILTERS.has(filter);
  return WRITING_KEYS.has(key) || (LOGGING_FILTERS.has(filter) && FILE_KEYS.has(key));
}

/** Options that hand a list of parameters to an encoder's library. */
export const ENCODER_PARAMETERS = /^-(x264opts|.+[-_]params)$/;

/** Parameters of x264, x265 and the AV1 encoders that name a file, write one of their own, or start a program. */
export const FILE_PARAMETER =
  /(?<!pro)file|path|table|stats|csv|dump|recon|clbin|opencl|analysis-(save|load)$|(dhdr10|distribution)-info|rpu|config|log$|output|abr-ladder|^pass$/;

/** Parameters that name a file unless they have one of the built-in values. */
export const MATRIX_PARAMETER = /^(cqm|scaling-list|(aom-)?film-grain)$/;
export const BUILT_IN_MATRIX = /^(\d+|flat|jvt|off|default)$/;
