/** The speech service: voices, generated narration, music and sound effects, and transcripts of recordings. */
export { narrateSection } from "./narrate.ts";
export { composeMusic, generateSoundEffect } from "./sounds.ts";
export { speechToTextWords } from "./speech-to-text.ts";
export { recordingKind, transcribeRecording } from "./transcribe.ts";
export { browseVoices, listVoices, lookupVoice, prepareVoice } from "./voices.ts";
