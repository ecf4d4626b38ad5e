import { TriangleAlert } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import {
  ACCOUNT_ACTION_LABELS,
  type AccountAction,
  type AccountIssue,
} from "../../../src/shared/app/account.ts";
import { api } from "../../api.ts";
import { Button, Dialog, toast } from "../kit/index.ts";

/** How long the dialog leaves the person in peace once it was shown, in milliseconds. */
const PEACE_MS = 120_000;

/** Also for errors elsewhere that offer the same ways out. */
export function runAccountAction(action: AccountAction): void {
  if (action === "update_app") api.account.openPublic("/download").catch(() => {});
  if (action === "sign_in") api.account.signOut().catch(() => {});
  if (action === "contact_support") {
    api.account.openWeb("/account").catch(() => toast.error("Couldn't open your account page. Try again."));
  }
}

/** Says when the service has a problem with the account that concerns the whole app. */
export function AccountIssueDialog() {
  const [issue, setIssue] = useState<AccountIssue | null>(null);
  const [open, setOpen] = useState(false);
  const shownAt = useRef(-Infinity);

  useEffect(
    () =>
      api.account.onIssue((issue) => {
        if (issue.code === "ai_unavailable") {
          toast.error("AI is temporarily unavailable", { id: "ai-unavailable", description: issue.message });
        }
        if (issue.code !== "model_not_allowed" || Date.now() - shownAt.current < PEACE_MS) return;
        shownAt.current = Date.now();
        setIssue(issue);
        setOpen(true);
      }),
    [],
  );

  const close = () => setOpen(false);
  const actions = (issue?.actions ?? []).filter((action) => action !== "retry");
  return (
    <Dialog
      open={open}
      onClose={close}
      width={420}
      title={
        <span className="flex items-center gap-2.5">
          <TriangleAlert size={20} className="text-warning-ink" />
          Update Ostrel
        </span>
      }
      description={issue?.message}
      footer={
        <>
          <Button onClick={close}>Not now</Button>
          {actions.map((action, index) => (
            <Button
              key={action}
              variant={index === 0 ? "solid" : "outline"}
              onClick={() => {
                close();
                runAccountAction(action);
              }}
            >
              {ACCOUNT_ACTION_LABELS[action]}
            </Button>
          ))}
        </>
      }
    />
  );
}
