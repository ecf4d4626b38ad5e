/*
 * Lets the user pick a video or audio file of the workspace, or import one, and hands its path to
 * onTranscribe. The files are listed anew at each opening and after each import. The choice is
 * worked out from the user's pick, the recording in use and the list, in that order, so only the
 * pick is kept as state. The dialog is busy while the transcription runs, and success closes it.
 */
import { AudioLines, Film, TriangleAlert, Upload } from "lucide-react";
import { useEffect, useState } from "react";
import { plural } from "../../../../src/shared/base/plural.ts";
import type { AssetEntry } from "../../../../src/shared/workspace/files.ts";
import type { Script } from "../../../../src/shared/workspace/script.ts";
import { api } from "../../../api.ts";
import {
  Badge,
  Banner,
  bringIntoView,
  Button,
  Choice,
  Choices,
  Dialog,
  toast,
  useBusyAction,
} from "../../../shell/kit/index.ts";

const isRecording = ({ assetKind }: AssetEntry) => assetKind === "video" || assetKind === "audio";
/**
 * A failed listing counts as an empty one, so the dialog offers the import instead of waiting for
 * files.
 */
const listRecordings = () =>
  api.files.assets().then(
    (assets) => assets.filter(isRecording),
    () => [],
  );

interface RecordingDialogProps {
  open: boolean;
  onClose: () => void;
  script: Script;
  /** Resolves with whether it succeeded. */
  onTranscribe: (path: string) => Promise<boolean>;
}

/** Chooses a video or voice recording whose words become the script. */
export function RecordingDialog({ open, onClose, script, onTranscribe }: RecordingDialogProps) {
  // Undefined until the first listing is in, which keeps the message about an empty workspace from
  // showing while it loads.
  const [files, setFiles] = useState<AssetEntry[]>();
  // Set by a click or an import, and from then on it outranks the recording in use.
  const [picked, setPicked] = useState<string>();
  const [busy, setBusy] = useState(false);
  useEffect(() => {
    if (open) void listRecordings().then(setFiles);
  }, [open]);
  const inUse = script.recording?.path;
  // Without a pick or a recording in use, a video goes before audio: a list of a.mp3 and b.mp4
  // gives b.mp4, and a list of audio alone gives its first file. With nothing to choose it is
  // undefined, which disables the Transcribe button.
  const chosen =
    picked ?? inUse ?? (files?.find(({ assetKind }) => assetKind === "video") ?? files?.[0])?.path;

  // The result is spread onto the import button. Its busy flag also holds back Transcribe, because
  // a finished import can change what is chosen.
  const importing = useBusyAction(async () => {
    const imported = await api.files.importAssets();
    // Listed before the pick is set, so that the imported file has its row by the time it is
    // chosen.
    setFiles(await listRecordings());
    // Of several imported files the first video or audio is picked. The toast appears only if
    // files came in and none of them fits; an import that brought nothing stays silent.
    const recording = imported.find(isRecording);
    if (recording) setPicked(recording.path);
    else if (imported.length > 0) toast("That file isn't a video or audio file.");
  });
  const transcribe = async () => {
    setBusy(true);
    // The button is disabled without a choice, so chosen is set here. A failure has to arrive as
    // false: the dialog then stays open with its choice, ready for another try.
    if (await onTranscribe(chosen!)) onClose();
    setBusy(false);
  };
  return (
    <Dialog
      open={open}
      onClose={onClose}
      busy={busy}
      width={540}
      focus="dialog"
      title="Use your recording"
      description="Your video or voice recording becomes the narration. ElevenLabs transcribes it with word timings, so the script and the edit follow exactly what you said."
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button
            variant="solid"
            disabled={busy || importing.busy || !chosen}
            busy={busy}
            onClick={transcribe}
          >
            {busy ? "Transcribing…" : "Transcribe"}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        {files?.length === 0 ? (
          <p className="rounded-lg border border-dashed border-line-strong px-6 py-8 text-center text-muted">
            No video or audio in this workspace yet. Import your recording to start.
          </p>
        ) : (
          <Choices
            label="Recording"
            value={chosen}
            onChange={setPicked}
            disabled={busy}
            className="-m-1 flex max-h-64 flex-col gap-1.5 overflow-y-auto p-1"
          >
            {files?.map(({ path, name, assetKind }) => (
              <Choice
                key={path}
                value={path}
                className="flex shrink-0 items-center gap-3 px-3 py-2 [&>svg]:size-4.5 [&>svg]:text-muted"
              >
                {assetKind === "video" ? <Film /> : <AudioLines />}
                <span
                  ref={path === chosen ? bringIntoView : undefined}
                  className="min-w-0 flex-1 scroll-my-3"
                >
                  <span className="block truncate text-sm font-medium">{name}</span>
                  <span className="block truncate font-mono text-2xs text-muted">{path}</span>
                </span>
                {path === inUse && <Badge tone="accent">In use</Badge>}
              </Choice>
            ))}
          </Choices>
        )}
        <Button icon={<Upload />} {...importing} disabled={busy || importing.busy} className="self-start">
          Import a recording…
        </Button>
        {script.sections.length > 0 && (
          <Banner tone="warning" icon={<TriangleAlert />}>
            This replaces the script's {plural(script.sections.length, "section")} with what you say in the
            recording. Transcribed sections can't be edited; their words and timing come from your recording.
          </Banner>
        )}
      </div>
    </Dialog>
  );
}
