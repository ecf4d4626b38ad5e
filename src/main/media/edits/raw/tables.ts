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
  [/^-(vstats|vstats_file|vstats_version|sdp_file|benchmark_all)$/, "it writes extra files"],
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
  smb tls zmq gopher icecast mms mmsh mmst rtp sctp ipfs ipns hls prompeg bluray md5 android_content
  amqp dtls ffrtmphttp gophers httpproxy rist srtp udplite`);

export const SCHEME = new RegExp(`://|(^|[=,;:'"[\\]\\s])(${[...PROTOCOLS].join("|")}):`, "i");

export const BLOCKED_FILTERS = names("movie amovie sendcmd asendcmd zmq azmq");
/** The same, in any argument. */
export const NAMES_BLOCKED_FILTER = new RegExp(
  `(^|[,;\\]'"\\s])(${[...BLOCKED_FILTERS].join("|")})([=,;[]|$)`,
);

export const PLUGIN_FILTERS = names("ladspa lv2 frei0r frei0r_src");
export const CAPTURE_FILTERS = names("ddagrab gfxcapture");

/** Options that take no value, for an early and plain refusal; the installed ffmpeg has the last word. */
export const SWITCHES = names(`
  -an -vn -sn -dn -shortest -re -copyts -start_at_zero -accurate_seek -noaccurate_seek -autorotate -noautorotate
  -ignore_unknown -copy_unknown -hide_banner -nostats -stats -benchmark -xerror -autoscale -noautoscale
  -fix_sub_duration -guess_layout_max_off`);

export const FILTER_OPTIONS = names("-vf -af -filter -lavfi -filter_complex");
