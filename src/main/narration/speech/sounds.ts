import { clamp } from "../../../shared/base/numbers.ts";
import { MP3, requireAudio, speechBytes } from "./client.ts";

/** Returns an instrumental MP3 of 10 seconds to 5 minutes. */
export async function composeMusic({
  prompt,
  lengthSeconds,
}: {
  prompt: string;
  lengthSeconds: number;
}): Promise<Uint8Array> {
  const json = {
    prompt,
    music_length_ms: Math.round(clamp(lengthSeconds, 10, 300) * 1000),
    force_instrumental: true,
  };
  return requireAudio(await speechBytes("/v1/music", { query: MP3, json }));
}

/** Returns an MP3 of at most 30 seconds. Without a duration the service chooses one. */
export async function generateSoundEffect({
  text,
  durationSeconds,
}: {
  text: string;
  durationSeconds?: number;
}): Promise<Uint8Array> {
  const json = { text, duration_seconds: durationSeconds ? clamp(durationSeconds, 0.5, 30) : undefined };
  return requireAudio(await speechBytes("/v1/sound-generation", { query: MP3, json }));
}
