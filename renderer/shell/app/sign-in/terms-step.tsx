/*
 * Asks a signed-in user to agree to the legal documents before going on. The checkbox drives
 * `agreed`, which unlocks the submit button; submitting runs `accept`, which sends the agreement
 * and shows a failure below the checkbox. The documents open from a list above the form, and
 * signing out is the way to decline.
 */
import { ArrowUpRight } from "lucide-react";
import { useState, type FormEvent } from "react";
import { api, ipcErrorMessage } from "../../../api.ts";
import { Button, Checkbox } from "../../kit/index.ts";
import { CreateAccountArt } from "./drawings.tsx";
import { LEGAL_DOCS, openLegalPage } from "./legal.ts";
import { SplitLayout, StepHeading, TextLink } from "./split-layout.tsx";

/**
 * Used both as the checkbox's label and as its visible text, so the two can't drift apart.
 */
const AGREEMENT =
  "I have read and agree to the Terms and Conditions, the Privacy Policy and the AI Usage Policy.";

/**
 * With a null email the heading falls back to a sentence that names nobody.
 */
export function TermsStep({ email }: { email: string | null }) {
  const [agreed, setAgreed] = useState(false);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string>();

  const accept = async (event: FormEvent) => {
    event.preventDefault();
    // The button is disabled under the same condition; checking again here keeps any other submit
    // from sending an agreement that wasn't ticked.
    if (!agreed || busy) return;
    setBusy(true);
    setError(undefined);
    try {
      // Nothing is done with the result: on success this component only stops being busy, and
      // moving on is not its job.
      await api.account.acceptTerms();
    } catch (failure) {
      setError(ipcErrorMessage(failure));
    } finally {
      // Runs after a failure too, and `agreed` is left as it was, so trying again takes one click.
      setBusy(false);
    }
  };

  return (
    <SplitLayout step={0} drawing={<CreateAccountArt />}>
      <StepHeading title="One last thing">
        {email ? (
          <>
            Before you start, <strong className="font-medium break-words text-ink">{email}</strong> needs to
            agree to our terms.
          </>
        ) : (
          "Before you start, please agree to our terms."
        )}
      </StepHeading>
      <ul role="list" className="divide-y divide-line rounded-lg border border-line">
        {LEGAL_DOCS.map(({ id, label, path }) => (
          <li key={id}>
            <button
              type="button"
              onClick={() => openLegalPage(path)}
              className="group flex w-full items-center justify-between rounded-lg px-3.5 py-2.5 text-left text-base font-medium transition-colors hover:bg-hover"
            >
              {label}
              <ArrowUpRight size={16} className="text-muted transition-colors group-hover:text-accent-ink" />
            </button>
          </li>
        ))}
      </ul>
      <form onSubmit={accept} className="mt-5 flex flex-col">
        <Checkbox autoFocus label={AGREEMENT} checked={agreed} onChange={setAgreed} disabled={busy}>
          {AGREEMENT}
        </Checkbox>
        <p role="alert" className="my-2 min-h-4.5 text-sm text-danger-ink select-text">
          {error}
        </p>
        <Button
          type="submit"
          variant="solid"
          size="lg"
          busy={busy}
          disabled={!agreed || busy}
          className="h-11!"
        >
          Agree and continue
        </Button>
      </form>
      <p className="mt-4 text-sm">
        <TextLink onClick={() => void api.account.signOut().catch(() => {})}>Don't agree? Sign out</TextLink>
      </p>
    </SplitLayout>
  );
}
