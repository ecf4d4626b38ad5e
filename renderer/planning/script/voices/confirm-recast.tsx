/*
 * Asks the person to confirm a pending change of speaker and spells out its cost before anything
 * happens. The counts come from recastImpact and the wording from recastQuestion, both worked out
 * afresh on each render from the script and the pending recast. Nothing is changed here:
 * confirming hands the caller a list of sections, and the caller carries out the recast and clears
 * pending, which closes the dialog.
 */
import { Info, MicOff, TriangleAlert } from "lucide-react";
import { useState } from "react";
import { plural } from "../../../../src/shared/base/plural.ts";
import type { Script } from "../../../../src/shared/workspace/script.ts";
import { Banner, Button, Dialog, ToggleField } from "../../../shell/kit/index.ts";
import { recastImpact, type Recast } from "../model/recast.ts";
import { recastQuestion } from "../model/wording.ts";

interface ConfirmRecastProps {
  script: Script;
  /**
   * Null closes the dialog. The switch recognises a recast by object identity, so the caller has
   * to pass the same object on every render while the question is open, or the person's choice is
   * forgotten.
   */
  pending: Recast | null;
  onCancel: () => void;
  /** Receives the sections to narrate at once. */
  onConfirm: (narrate: string[]) => void;
}

export function ConfirmRecast({ script, pending, onCancel, onConfirm }: ConfirmRecastProps) {
  // The switch counts only for the recast at which it was touched.
  const [touched, setTouched] = useState<{ pending: Recast; on: boolean }>();
  // The dialog is rendered closed when nothing is pending. This return has to stay below useState,
  // because hooks must run in the same order on every render.
  if (!pending) return <Dialog open={false} onClose={onCancel} title="" />;

  const impact = recastImpact({ script, ...pending });
  const { changing, narrated, recorded, speakable } = impact;
  const { whole, title, summary } = recastQuestion(script, pending, impact);
  // Only a voice can narrate, and only if at least one section is speakable. When this is false
  // the switch is hidden and onConfirm gets an empty list.
  const canNarrate = pending.to.kind === "voice" && speakable.length > 0;
  // Until the switch is touched, it follows whether narration is about to be lost: with narrated
  // at 3 it starts on, with 0 it starts off. A touch made for an earlier recast fails the identity
  // test, so each new recast starts from that default again.
  const narrate = canNarrate && (touched?.pending === pending ? touched.on : narrated > 0);
  // Used both as the visible text and as the toggle's own label, so the two can't drift apart.
  const switchLabel = `Make narration now for ${plural(speakable.length, "section")}`;
  return (
    <Dialog
      open
      onClose={onCancel}
      title={title}
      description={summary}
      footer={
        <>
          <Button onClick={onCancel}>Cancel</Button>
          <Button
            variant="solid"
            disabled={changing === 0}
            onClick={() => onConfirm(narrate ? speakable : [])}
          >
            {narrate ? "Change voice and narrate" : whole ? "Use for whole script" : "Change voice"}
          </Button>
        </>
      }
    >
      {changing === 0 ? undefined : (
        <div className="flex flex-col gap-2">
          {narrated > 0 && (
            <Banner tone="warning" icon={<TriangleAlert />}>
              <span className="font-medium">
                Narration for {plural(narrated, "section")} will be removed.
              </span>{" "}
              It was made in the old voice. Until it is made again, those timings go back to estimates.
            </Banner>
          )}
          {recorded > 0 && (
            <Banner tone="warning" icon={<MicOff />}>
              <span className="font-medium">{recorded} of your recordings will no longer be used.</span> Those
              sections go back to their script text. Switch back to the manual speaker to use them again.
            </Banner>
          )}
          {pending.to.kind === "manual" && (
            <Banner icon={<Info />}>
              Narration isn't generated for a manual speaker. {pending.to.name} records these sections.
            </Banner>
          )}
          {canNarrate && (
            <label className="flex items-center gap-3 rounded-md border border-line px-3 py-2.5 text-sm">
              <span className="flex-1">
                <span className="block font-medium">{switchLabel}</span>
                <span className="text-muted">Leave it off to do it later, section by section.</span>
              </span>
              <ToggleField
                label={switchLabel}
                showState={false}
                checked={narrate}
                onChange={(on) => setTouched({ pending, on })}
              />
            </label>
          )}
        </div>
      )}
    </Dialog>
  );
}
