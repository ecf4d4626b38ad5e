/*
 * Edits the texts for a scene's storyboard frame and starts making it. Both texts are written
 * straight to the draft, and the button only signals the caller.
 */
import { ImagePlus, RefreshCw } from "lucide-react";
import type { Scene } from "../../../../src/shared/workspace/storyboard.ts";
import { Button, FormField, TextArea } from "../../../shell/kit/index.ts";
import type { SceneDraft } from "./draft.ts";

interface FramePanelProps {
  scene: Scene;
  draft: SceneDraft;
  /** The scene whose frame is being made. */
  busyId: string | null;
  /**
   * Gets no arguments, so the prompt and the note have to be read from the draft.
   */
  onGenerate: () => void;
}

/**
 * A frame being made for any scene disables the button, but only its own scene shows it as busy:
 * with busyId "b", scene "a" is disabled without the busy mark. The prompt appears once there is
 * an image. Clearing it leaves it blank, because the draft falls back to the scene's prompt only
 * when no text is set, not when it is empty.
 */
export const FramePanel = ({ scene: { id, image }, draft, busyId, onGenerate }: FramePanelProps) => (
  <section className="flex flex-col gap-4 rounded-lg border border-line bg-panel p-4">
    <div className="flex items-center justify-between">
      <h3 className="font-medium">Storyboard frame</h3>
      <Button
        icon={image ? <RefreshCw /> : <ImagePlus />}
        busy={busyId === id}
        disabled={busyId !== null}
        onClick={onGenerate}
      >
        {image ? "Regenerate" : "Generate frame"}
      </Button>
    </div>
    {image && (
      <FormField label="Prompt" hint="Leave blank to write one from the brief and this scene.">
        <TextArea rows={5} value={draft.prompt} onChange={(event) => draft.setPrompt(event.target.value)} />
      </FormField>
    )}
    <FormField label="What should change?">
      <TextArea
        rows={2}
        placeholder="Quieter background, closer crop, keep the same character."
        value={draft.note}
        onChange={(event) => draft.update({ note: event.target.value })}
      />
    </FormField>
  </section>
);
