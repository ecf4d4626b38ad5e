import { createContext, use, useEffect } from "react";
import { BACKGROUND_PROP, resolveBackground, type BackgroundEffect } from "../../../src/shared/background.ts";
import { fileName } from "../../../src/shared/workspace/files.ts";
import { api } from "../../api.ts";
import { BackgroundEditor } from "../../media/background/index.ts";
import type { InspectorProps } from "../inputs.ts";
import { withEffect } from "./clip-effects.ts";

/** The clip that the editor was opened for, as it was then. */
export interface BackgroundTarget {
  clipId: string;
  /** At least one file; the editor shows the first. */
  footage: readonly string[];
  initial: BackgroundEffect | null;
}

/** Called with whether the editor is open. The studio stays mounted while it is, or the draft would be lost. */
export const OnBackgroundEditing = createContext<(isEditing: boolean) => void>(() => {});

type ClipBackgroundEditorProps = BackgroundTarget &
  Pick<InspectorProps, "slug" | "onProps"> & { onClose: () => void };

/** The background editor for one clip: applying stores the effect in the clip and processes all of its footage. */
export function ClipBackgroundEditor({
  clipId,
  footage,
  initial,
  slug,
  onProps,
  onClose,
}: ClipBackgroundEditorProps) {
  const onEditing = use(OnBackgroundEditing);
  useEffect(() => {
    onEditing(true);
    return () => onEditing(false);
  }, [onEditing]);

  const src = footage[0]!;
  const apply = async (applied: BackgroundEffect | null) => {
    // Without an effect of its own the clip would show its scene's or its file's.
    const effect = applied ?? { mode: "original" };
    const isStored = onProps(clipId, (props) => withEffect(props, BACKGROUND_PROP, () => effect), {
      coalesce: false,
    });
    if (!isStored)
      throw new Error("That clip is no longer in the video, so the background can't be applied.");
    if (!resolveBackground(effect)) return;
    for (const path of footage) await api.background.process(path, effect);
  };
  return (
    <BackgroundEditor
      open
      onOpenChange={onClose}
      slug={slug}
      src={src}
      title={fileName(src)}
      initial={initial}
      scope="clip"
      onApply={apply}
    />
  );
}
