import { Check, CircleAlert } from "lucide-react";
import { classes, Spinner, Tooltip } from "../../../shell/kit/index.ts";
import type { SaveState } from "../../model/index.ts";

/** Whether the edits are on the disk. */
export function SaveBadge({ state, error }: { state: SaveState; error: string | null }) {
  const [icon, text] =
    state === "error"
      ? [<CircleAlert key="error" size={14} />, "Not saved"]
      : state === "saved"
        ? [<Check key="saved" size={14} />, "Saved"]
        : [<Spinner key="saving" size={14} />, "Saving…"];
  return (
    <Tooltip content={state === "error" && error} side="bottom">
      <span
        tabIndex={state === "error" ? 0 : undefined}
        className={classes(
          "flex items-center gap-1 text-xs whitespace-nowrap",
          state === "error" ? "text-danger-ink" : "text-muted",
        )}
      >
        {icon}
        {text}
      </span>
    </Tooltip>
  );
}
