/*
 * Checks the emailed code and lets the user ask for another. A full input or a submitted form
 * leads to `verify`, the link below the form to `resend`; both first go through `begin`, which
 * clears the old messages and records which of them ran. Refs block overlapping calls at once,
 * while state drives what is drawn. `useSecondsLeft` turns the time of the last sending into the
 * countdown that hides the resend link.
 */
import { ArrowLeft } from "lucide-react";
import { useEffect, useRef, useState, type FormEvent } from "react";
import { twoDigits } from "../../../../src/shared/base/times.ts";
import { api, ipcErrorMessage } from "../../../api.ts";
import { Button, Spinner } from "../../kit/index.ts";
import { CheckEmailArt } from "./drawings.tsx";
import { isOnboardingServiceError } from "./errors.ts";
import { OnboardingError } from "./onboarding-error.tsx";
import { OtpInput } from "./otp-input.tsx";
import { SplitLayout, StepHeading, TextLink } from "./split-layout.tsx";

/**
 * Sets the number of input boxes, the length `verify` insists on and when the button unlocks. The
 * heading spells out the digit count separately, so change both together.
 */
const CODE_LENGTH = 8;
/** How long to wait before another code can be sent, in seconds. */
const RESEND_AFTER = 30;

interface VerifyStepProps {
  email: string;
  onBack: () => void;
  /** When a code was sent, in milliseconds; undefined for somebody who has one already. */
  codeSentAt: number | undefined;
}

/** A right code leads on by itself: the account that it signs in changes what is shown. */
export function VerifyStep({ email, onBack, codeSentAt }: VerifyStepProps) {
  const [code, setCode] = useState("");
  const [error, setError] = useState<string>();
  const [notice, setNotice] = useState<string>();
  const [busy, setBusy] = useState(false);
  // The prop only gives the starting value; after a resend this state holds the newer time.
  const [sentAt, setSentAt] = useState(codeSentAt);
  const secondsLeft = useSecondsLeft(sentAt);
  /** Enter completes the input and submits the form in one go. */
  const checking = useRef(false);
  /** Each code makes the one before it useless, so an impatient second press sends none. */
  const sending = useRef(false);
  // Lets the retry button repeat the call that failed. It is a ref because only a click reads it,
  // so changing it needs no redraw.
  const lastAction = useRef<"verify" | "resend">("verify");

  const begin = (action: "verify" | "resend") => {
    lastAction.current = action;
    setError(undefined);
    setNotice(undefined);
  };
  // Takes the code as an argument, because the `code` state of the current render may still lack
  // the last digit when the input completes.
  const verify = async (entered: string) => {
    if (checking.current || entered.length !== CODE_LENGTH) return;
    begin("verify");
    // Set synchronously, unlike `busy`, which a second call in the same render would still read as
    // false.
    checking.current = true;
    setBusy(true);
    try {
      await api.account.verify(email, entered);
    } catch (failure) {
      const message = ipcErrorMessage(failure);
      setError(message);
      // After a service error the code stays, since retrying sends it again. After any other error
      // it is cleared for a fresh entry.
      if (!isOnboardingServiceError(message)) setCode("");
    } finally {
      checking.current = false;
      setBusy(false);
    }
  };
  const resend = async () => {
    if (sending.current) return;
    begin("resend");
    sending.current = true;
    try {
      await api.account.sendCode(email);
      // Restarts the countdown, and only after a successful send: when sending fails, the link
      // stays available and the typed code is kept.
      setSentAt(Date.now());
      setCode("");
      setNotice("We've sent a new code. Codes expire after 10 minutes.");
    } catch (failure) {
      setError(ipcErrorMessage(failure));
    } finally {
      sending.current = false;
    }
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    void verify(code);
  };
  // Splits the errors in two: a service error gets a retry button and leaves the input unmarked,
  // any other marks the input invalid and shows as plain text.
  const isServiceError = error !== undefined && isOnboardingServiceError(error);

  return (
    <SplitLayout step={0} drawing={<CheckEmailArt />}>
      <button
        type="button"
        onClick={onBack}
        className="mb-6 -ml-1 short:mb-4 flex items-center gap-1.5 self-start rounded-sm px-1 text-sm text-muted transition-colors hover:text-ink"
      >
        <ArrowLeft size={16} />
        Use a different email
      </button>
      <StepHeading title="Check your email">
        Enter the 8-digit code we sent to{" "}
        <strong className="font-medium break-words text-ink select-text">{email}</strong>.
      </StepHeading>
      <form onSubmit={submit} className="flex flex-col">
        <OtpInput
          autoFocus
          length={CODE_LENGTH}
          value={code}
          onChange={(value) => {
            setCode(value);
            // Typing again removes the message about the previous attempt.
            setError(undefined);
          }}
          onComplete={verify}
          disabled={busy}
          invalid={error !== undefined && !isServiceError}
        />
        <div className="my-3 flex min-h-9 flex-col justify-center text-sm">
          {isServiceError ? (
            <OnboardingError
              message={error}
              busy={busy}
              onRetry={() => void (lastAction.current === "resend" ? resend() : verify(code))}
            />
          ) : busy ? (
            <p className="flex items-center gap-2 text-muted">
              <Spinner /> Checking your code…
            </p>
          ) : error ? (
            <p role="alert" className="text-danger-ink select-text">
              {error}
            </p>
          ) : (
            notice && (
              <p role="status" className="text-success-ink">
                {notice}
              </p>
            )
          )}
        </div>
        <Button
          type="submit"
          variant="solid"
          size="lg"
          disabled={busy || code.length !== CODE_LENGTH}
          className="h-11!"
        >
          Verify and continue
        </Button>
      </form>
      <p className="mt-5 text-base text-muted tabular-nums">
        Didn't get it? Check your spam folder, or{" "}
        {secondsLeft > 0 ? (
          `request a new code in 0:${twoDigits(secondsLeft)}`
        ) : (
          <TextLink onClick={resend}>send a new code</TextLink>
        )}
        .
      </p>
    </SplitLayout>
  );
}

/**
 * Derives the remaining seconds from the clock instead of counting down, so a late or skipped tick
 * corrects itself at the next one. Without a sending time it returns 0, which offers the link at
 * once.
 */
function useSecondsLeft(sentAt: number | undefined): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (sentAt === undefined) return;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [sentAt]);
  if (sentAt === undefined) return 0;
  // `now` can be up to a tick older than a fresh `sentAt`. At -400 ms the floor would give -1 and
  // the countdown would start at 31; the clamp makes it 30. After 12.7 s, elapsed is 12 and 18
  // remain.
  const elapsed = Math.floor(Math.max(0, now - sentAt) / 1000);
  return Math.max(0, RESEND_AFTER - elapsed);
}
