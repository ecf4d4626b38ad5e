import { twoDigits } from "../../../shared/base/times.ts";
import { assetKind } from "../../../shared/workspace/files.ts";
import type { Script, Speaker } from "../../../shared/workspace/script.ts";
import { runPaid } from "../../service/index.ts";
import {
  isRegularFile,
  noteReplacedFootage,
  removeLink,
  resolveInside,
  writeJson,
  type Workspace,
} from "../../workspace/index.ts";
import { sectionsFromTranscript } from "./sections.ts";
import { speechToTextWords } from "./speech-to-text.ts";

export function recordingKind(file: string): "video" | "audio" | null {
  const kind = assetKind(file);
  return kind === "video" || kind === "audio" ? kind : null;
}

interface TranscribeRequest {
  workspace: Workspace;
  slug: string;
  file: string;
  /** Called right before the script is replaced, which stays when this throws. */
  onReplace?: () => void;
}

/** Rebuilds a video's script from a recording in the workspace; only its title stays. Returns the saved script. */
export const transcribeRecording = (request: TranscribeRequest): Promise<Script> =>
  runPaid(request.workspace, () => transcribe(request));

async function transcribe({ workspace, slug, file, onReplace }: TranscribeRequest): Promise<Script> {
  const kind = recordingKind(file);
  if (!kind) throw new Error("Choose a video (mp4, mov, webm) or audio file (mp3, wav, m4a) to transcribe.");
  const abs = resolveInside(workspace.root, file);
  if (!isRegularFile(abs)) throw new Error(`No file at ${file}.`);
  workspace.getVideo(slug); // Fails before anything is paid for.
  const knownTakes = takeIds(workspace.getScript(slug));

  const { words, language, durationSeconds } = await speechToTextWords({ abs, diarize: true });
  const heard = [...new Set(words.filter(({ type }) => type === "word").map(({ speakerId }) => speakerId))];
  if (heard.length === 0) throw new Error("No speech was found in this recording.");

  // A take leaves the film with its section, and nobody has agreed to that for a new one. Nothing waits from here on.
  const earlier = workspace.getScript(slug);
  if (!takeIds(earlier).isSubsetOf(knownTakes)) {
    throw new Error("A section was recorded during the transcription, so the script was left as it is.");
  }
  const transcript = `videos/${slug}/recording.transcript.json`;
  const transcriptFile = resolveInside(workspace.root, transcript);
  removeLink(transcriptFile);
  writeJson(transcriptFile, { path: file, language, durationSeconds, words });

  const before = earlier.recording;
  const replaced = before ? [...(before.replaced ?? []), before.path].filter((path) => path !== file) : [];
  const speakers = speakersFor(heard.length, earlier);
  let count = 0;
  const script: Script = {
    title: earlier.title,
    speakers,
    sections: sectionsFromTranscript({
      words,
      path: file,
      speakerIdFor: (id) => speakers[heard.indexOf(id)]!.id,
      newId: () => `rec${twoDigits((count += 1))}`,
    }),
    recording: {
      path: file,
      kind,
      transcript,
      transcribedAt: new Date().toISOString(),
      durationSeconds,
      language,
      ...(replaced.length > 0 && { replaced }),
    },
  };
  onReplace?.();
  workspace.saveScript(slug, script);
  noteReplacedFootage(workspace, slug, { from: before?.path, to: file });
  return script;
}

const takeIds = ({ sections }: Script) => new Set(sections.flatMap(({ take }) => take?.id ?? []));

function speakersFor(count: number, earlier: Script): Speaker[] {
  const kind = "transcription";
  if (count > 1)
    return Array.from({ length: count }, (_, index) => ({
      id: `speaker-${index + 1}`,
      name: `Speaker ${index + 1}`,
      kind,
    }));
  const person = earlier.speakers?.find((speaker) => speaker.kind === kind || speaker.kind === "manual");
  return [{ id: "presenter", name: person?.name ?? "Presenter", kind }];
}
