import { TriangleAlert } from "lucide-react";
import { useState } from "react";
import type { ErrorReport } from "../../../src/shared/assistant/chat.ts";
import { runAccountAction } from "../../shell/app/account-notices.tsx";
import { Banner, Button } from "../../shell/kit/index.ts";
import { AssistantErrorDialog } from "./error-dialog.tsx";

/** Stands under the conversation in place of the reply that failed. */
export function AssistantErrorLine({ report, onRetry }: { report: ErrorReport; onRetry: () => void }) {
  const [open, setOpen] = useState(false);
  return (
    <>
      <Banner
        tone="danger"
        icon={<TriangleAlert />}
        actions={
          <>
            {report.type === "ACCOUNT_DISABLED" ? (
              <Button size="sm" onClick={() => runAccountAction("contact_support")}>
                Contact support
              </Button>
            ) : (
              <Button size="sm" onClick={onRetry}>
                Try again
              </Button>
            )}
            <Button size="sm" variant="ghost" onClick={() => setOpen(true)}>
              View details
            </Button>
          </>
        }
      >
        <p title={report.message} className="line-clamp-2 wrap-anywhere">
          {report.message}
        </p>
      </Banner>
      <AssistantErrorDialog
        key={report.reference}
        report={report}
        open={open}
        onOpenChange={setOpen}
        onRetry={onRetry}
      />
    </>
  );
}
