/*
 * Imitates a speech provider with local means: speech comes from espeak-ng, music and effects are
 * plain tones, and transcripts mark where somebody speaks. Generated sound passes through ffmpeg
 * to become MP3. Recordings arrive in the form itself or through hosted storage, which this shares
 * with the upload routes.
 */
import { createHash } from "node:crypto";
import { alignmentFromWords } from "../../src/shared/transcript.ts";
import { ffmpegOutput } from "../ffmpeg.ts";
import type { Routes, SignedInVisit } from "../routes.ts";
import { storedName } from "../uploads.ts";
import { transcribe } from "./listen.ts";
import { speak, tone, wav } from "./speak.ts";
import { refuse, voiceNotFound, voices, VOICES } from "./voices.ts";

/** The speech proxy. */
export const speech: Routes<SignedInVisit> = {
  ...voices,

  async "POST /api/v1/elevenlabs/v1/text-to-speech/*"({ request, url }) {
    const voice = VOICES.find(({ voice_id }) => url.pathname.endsWith(`/${voice_id}/with-timestamps`));
    if (!voice) return voiceNotFound();
    const { sound, words } = await speak((await request.json()).text, voice.espeak);
    // Text that is blank or has nothing but directions, such as "[laughs]", leaves no words.
    if (words.length === 0) return refuse(400, "empty_text", "There is no text to speak.");
    const timed = alignmentFromWords(words);
    // Nothing rewrites the text before it is spoken, so one alignment serves for both fields of
    // the answer.
    const alignment = {
      characters: timed.characters,
      character_start_times_seconds: timed.characterStartTimesSeconds,
      character_end_times_seconds: timed.characterEndTimesSeconds,
    };
    return Response.json({
      audio_base64: (await mp3(sound)).toString("base64"),
      alignment,
      normalized_alignment: alignment,
    });
  },

  async "POST /api/v1/elevenlabs/v1/speech-to-text"({ request, stored }) {
    const form = await request.formData();
    const hosted = form.has("source_url") ? storedName(new URL(form.get("source_url") as string)) : "";
    // A name whose upload never arrived holds null, and then the form's own file counts, as it
    // does without a source_url.
    const file = stored.get(hosted) ?? form.get("file");
    // A hosted recording is good for one transcript: its name is gone afterwards, even if reading
    // it fails.
    stored.delete(hosted);
    if (!(file instanceof Blob)) return refuse(400, "invalid_file", "The recording didn't arrive.");
    return transcribe(await file.bytes(), form.get("diarize") === "true" ? "speaker_0" : null).then(
      (transcript) => Response.json(transcript),
      () => refuse(400, "invalid_content", "The file has no sound that can be read."),
    );
  },

  async "POST /api/v1/elevenlabs/v1/music"({ request }) {
    const { prompt, music_length_ms } = await request.json();
    // Eight notes of half a second make a tune of 4 s, so 10,000 ms of music plays it two and a
    // half times.
    return tones(prompt, music_length_ms / 1000, 0.5);
  },

  async "POST /api/v1/elevenlabs/v1/sound-generation"({ request }) {
    const { text, duration_seconds = 1 } = await request.json();
    // Each note lasts half the effect, so the cut at the full duration leaves the first two of the
    // eight.
    return tones(text, duration_seconds, duration_seconds / 2);
  },
};

/** Semitones above the lowest note. */
const PENTATONIC = [0, 2, 4, 7, 9, 12, 14, 16];

/** A tune that follows from its prompt. */
async function tones(prompt: string, seconds: number, noteSeconds: number): Promise<Response> {
  // The same prompt gives the same eight bytes and so the same notes. A byte of 13 picks entry 5,
  // 12 semitones up: 220 Hz doubled to 440.
  const tune = [...createHash("sha1").update(prompt).digest().subarray(0, 8)].map((byte) =>
    tone(220 * 2 ** (PENTATONIC[byte % PENTATONIC.length]! / 12), noteSeconds),
  );
  // The loop has no end of its own; "-t" is what stops it.
  const sound = await mp3(Buffer.concat(tune), ["-stream_loop", "-1", "-t", `${seconds}`]);
  return new Response(sound, { headers: { "content-type": "audio/mpeg" } });
}

/**
 * ffmpeg applies options to the file named after them, so the input options must stand before
 * "-i".
 */
const mp3 = (sound: Buffer, inputOptions: string[] = []) =>
  ffmpegOutput(
    [
      ...inputOptions,
      "-i",
      "sound.wav",
      "-ar",
      "44100",
      "-b:a",
      "128k",
      "-compression_level",
      "9",
      "sound.mp3",
    ],
    { "sound.wav": wav(sound) },
  );
