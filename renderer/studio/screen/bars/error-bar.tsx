import { CircleAlert, Sparkles } from "lucide-react";
import { useState } from "react";
import type { Diagnostic } from "../../../../src/shared/studio-protocol.ts";
import { Banner, Button, toastError } from "../../../shell/kit/index.ts";
import { askAssistantToFix, ProblemMenu, problemText } from "../../stage/problems/index.ts";

export interface ErrorBarProps {
  errors: readonly Diagnostic[];
  onShowProblems: () => void;
  /** Has everything compiled and loaded anew. */
  onReload: () => Promise<void>;
}

/** Over the picture while something in it can't be shown. */
export function ErrorBar({ errors, onShowProblems, onReload }: ErrorBarProps) {
  const [reloading, setReloading] = useState(false);
  const reload = async () => {
    setReloading(true);
    try {
      await onReload();
    } catch (error) {
      toastError(error, "Couldn't reload the components");
    } finally {
      setReloading(false);
    }
  };
  return (
    <div className="@container absolute inset-x-3 bottom-3 rounded-md bg-raised shadow-menu">
      <Banner
        tone="danger"
        icon={<CircleAlert />}
        actions={
          <>
            <Button size="sm" variant="ghost" onClick={onShowProblems} className="@max-[400px]:hidden">
              Show problems
            </Button>
            <Button size="sm" icon={<Sparkles />} onClick={() => askAssistantToFix(errors)}>
              Ask the assistant to fix
            </Button>
            <ProblemMenu
              copyText={problemText(errors)}
              reloadLabel={errors.length === 1 ? "Reload component" : "Reload components"}
              reloading={reloading}
              onReload={reload}
            />
          </>
        }
      >
        {errors.length === 1 ? "This video has a problem." : `This video has ${errors.length} problems.`}
      </Banner>
    </div>
  );
}
