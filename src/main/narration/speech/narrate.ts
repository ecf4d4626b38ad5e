import fs from "node:fs";
import path from "node:path";
import { JoinedTasks } from "../../../shared/base/joined-tasks.ts";
import { wordsFromAlignment, type AlignmentSidecar } from "../../../shared/transcript.ts";
import { speakerMode, spokenKey, type Script, type ScriptSection } from "../../../shared/workspace/script.ts";
import { runPaid } from "../../service/index.ts";
import {
  isFolderName,
  removeLink,
  resolveInside,
  writeFile,
  writeJson,
  type Workspace,
} from "../../workspace/index.ts";
import { newFinalFiles } from "../session/files.ts";
import { detachTake } from "../session/session.ts";
import { MP3, requireAudio, speechJson, type Sparse } from "./client.ts";

const DEFAULT_MODEL = "eleven_multilingual_v2";

type Alignment = Sparse<{
  characters: string[];
  character_start_times_seconds: number[];
  character_end_times_seconds: number[];
}>;

interface Speech {
  bytes: Buffer;
  alignment: AlignmentSidecar | null;
}

/** A page that was loaded anew may ask for what is still being spoken, and that isn't paid for twice. */
const speaking = new JoinedTasks<Speech>();

/** Has a section spoken by its speaker's voice, in place of its earlier narration. Returns the saved script. */
export const narrateSection = (workspace: Workspace, slug: string, sectionId: string): Promise<Script> =>
  runPaid(workspace, () => narrate(workspace, slug, sectionId));

async function narrate(workspace: Workspace, slug: string, sectionId: string): Promise<Script> {
  const { section, voiceId } = voicedSection(workspace.getScript(slug), sectionId);
  const request = JSON.stringify([workspace.root, slug, sectionId, voiceId, section.text]);
  const { bytes, alignment } = await speaking.run(request, () => textToSpeech(voiceId, section.text));

  // A take may have been committed meanwhile, so check again. Nothing waits from here on.
  const script = workspace.getScript(slug);
  const current = voicedSection(script, sectionId).section;
  const { audio, alignment: sidecar } = newFinalFiles(workspace, slug, sectionId);
  const file = resolveInside(workspace.root, audio);
  fs.mkdirSync(path.dirname(file), { recursive: true });
  const sidecarFile = resolveInside(workspace.root, sidecar);
  detachTake(workspace, slug, sectionId);
  [file, sidecarFile].forEach(removeLink);
  writeFile(file, bytes);
  writeJson(sidecarFile, alignment);

  const words = wordsFromAlignment(alignment);
  const narrated: ScriptSection = {
    ...current,
    audio,
    durationSeconds: alignment?.characterEndTimesSeconds.at(-1),
    alignment: alignment ? sidecar : undefined,
    transcript: words.length > 0 ? words : undefined,
    spoken: spokenKey(section.text, voiceId),
  };
  workspace.saveScript(slug, {
    ...script,
    sections: script.sections.map((one) => (one === current ? narrated : one)),
  });
  return workspace.getScript(slug);
}

function voicedSection(script: Script, sectionId: string): { section: ScriptSection; voiceId: string } {
  const section = script.sections.find(({ id }) => id === sectionId);
  if (!section) throw new Error(`Section not found: ${sectionId}`);
  if (!isFolderName(sectionId))
    throw new Error(`The section id "${sectionId}" can't be part of a file name.`);
  const speaker = script.speakers?.find(({ id }) => id === section.speakerId);
  if (!speaker) throw new Error("Choose a speaker for this section first.");
  const mode = speakerMode(speaker);
  if (mode === "manual")
    throw new Error(`${speaker.name} is a manual speaker. Record this section yourself.`);
  if (section.recording || mode === "transcription") {
    throw new Error(
      "This section comes from your recording. Switch its speaker to a voice first to generate narration.",
    );
  }
  if (section.take) {
    throw new Error(
      "This section has your own recording. Choose its voice again on the Script tab to use that instead.",
    );
  }
  if (!speaker.voiceId) throw new Error(`Choose a voice for ${speaker.name} first.`);
  return { section, voiceId: speaker.voiceId };
}

async function textToSpeech(voiceId: string, text: string): Promise<Speech> {
  const answer = await speechJson<{
    audio_base64: string;
    alignment: Alignment;
    normalized_alignment: Alignment;
  }>(`/v1/text-to-speech/${encodeURIComponent(voiceId)}/with-timestamps`, {
    query: MP3,
    json: { text, model_id: DEFAULT_MODEL },
  });
  const timed = answer.normalized_alignment?.characters?.length
    ? answer.normalized_alignment
    : answer.alignment;
  return {
    bytes: requireAudio(Buffer.from(answer.audio_base64 ?? "", "base64")),
    alignment: timed
      ? {
          characters: timed.characters ?? [],
          characterStartTimesSeconds: timed.character_start_times_seconds ?? [],
          characterEndTimesSeconds: timed.character_end_times_seconds ?? [],
        }
      : null,
  };
}
