import path from "node:path";
import { temporaryFolder } from "../../../platform/temporary.ts";
import type { SpeechWord } from "../../../shared/transcript.ts";
import {
  ffmpegPath,
  inputArgs,
  KEEP_TIMES,
  lastLines,
  probeDurationSeconds,
  run,
} from "../../render/ffmpeg/index.ts";
import { openMedia, putFile, requestUploadPlan } from "../../service/index.ts";
import { assertRegularFile } from "../../workspace/index.ts";
import { speechJson, type Sparse } from "./client.ts";

const STT_MODEL = "scribe_v2";

export interface SpeechTranscript {
  /** Tokens of every type, timed from the start of the file. */
  words: SpeechWord[];
  language?: string;
  /** Of the whole file. */
  durationSeconds: number;
}

type Token = Sparse<{ text: string; start: number; end: number; type: string; speaker_id: string }>;

/** Transcribes an audio or video file word for word. With `diarize`, words name their speaker. */
export async function speechToTextWords({
  abs,
  diarize,
  signal,
}: {
  abs: string;
  diarize: boolean;
  signal?: AbortSignal;
}): Promise<SpeechTranscript> {
  assertRegularFile(abs);
  const source = await transcriptionSource(abs, signal);
  const form = new FormData();
  const options = {
    model_id: STT_MODEL,
    diarize,
    tag_audio_events: true,
    timestamps_granularity: "word",
    no_verbatim: false,
  };
  for (const [name, value] of Object.entries(options)) form.set(name, String(value));
  if ("file" in source) form.set("file", await openMedia(source.file), path.basename(source.file));
  else form.set("source_url", source.sourceUrl);

  const answer = await speechJson<{ words: Token[]; language_code: string; audio_duration_secs: number }>(
    "/v1/speech-to-text",
    { form, signal },
  );
  if (!Array.isArray(answer.words)) throw new Error("ElevenLabs didn't return a transcript for this file.");
  const words = answer.words.flatMap(({ text, start, end, type, speaker_id }): SpeechWord[] =>
    typeof start === "number" && typeof end === "number"
      ? [{ text: text ?? "", start, end, type: type ?? "", ...(speaker_id && { speakerId: speaker_id }) }]
      : [],
  );
  return {
    words,
    language: answer.language_code ?? undefined,
    durationSeconds:
      answer.audio_duration_secs ?? (await probeDurationSeconds(abs)) ?? words.at(-1)?.end ?? 0,
  };
}

/** The service either takes the file itself with the request, or has its sound put into hosted storage first. */
async function transcriptionSource(
  abs: string,
  signal?: AbortSignal,
): Promise<{ file: string } | { sourceUrl: string }> {
  const unprepared = "Couldn't prepare the recording for transcription. Try again.";
  const plan = await requestUploadPlan("/api/v1/uploads/stt", { extension: "mp3" }, unprepared);
  if (plan.mode === "direct") return { file: abs };
  if (!plan.sourceUrl) throw new Error(unprepared);

  await using folder = temporaryFolder("stt");
  const audio = path.join(folder.path, "audio.mp3");
  await extractSpeechAudio(abs, audio, signal);
  if (!(await putFile(plan, audio, "audio/mpeg", signal))) {
    throw new Error("The recording didn't upload. Check your connection and try again.");
  }
  return { sourceUrl: plan.sourceUrl };
}

/** Writes a small mono MP3 of a file's sound: enough for speech. */
async function extractSpeechAudio(input: string, output: string, signal?: AbortSignal): Promise<void> {
  const args = [
    "-y",
    "-v",
    "error",
    ...inputArgs(input),
    "-vn",
    ...["-af", KEEP_TIMES], // The words' times are the recording's.
    "-ac",
    "1",
    "-ar",
    "16000",
    "-b:a",
    "48k",
    output,
  ];
  const { code, stderr } = await run(ffmpegPath(), args, { signal });
  if (code !== 0)
    throw new Error(`Couldn't read the audio in this recording. ${lastLines(stderr, 1)}`.trim());
}
