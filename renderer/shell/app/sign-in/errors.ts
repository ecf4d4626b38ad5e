export interface OnboardingErrorText {
  title: string;
  detail: string;
  /** It isn't the person's doing: the same again may work. */
  retryable: boolean;
}

const CONNECTION = "Check your connection and try again.";

/** What goes wrong on the way to the service or in it, told by the message. The first match counts. */
const SERVICE_ERRORS: readonly [pattern: RegExp, title: string, detail: string][] = [
  [
    /can.t reach ostrel|network|fetch failed|econn|enotfound|socket/,
    "Can't reach Ostrel right now.",
    CONNECTION,
  ],
  [
    /unexpected response|service url/,
    "Can't reach Ostrel right now.",
    "Check the service URL in Settings, then try again.",
  ],
  [/timed? ?out/, "That took too long.", CONNECTION],
  [/returned an error/, "Ostrel hit a problem.", "Something went wrong on our side. Try again in a moment."],
];

const findServiceError = (message: string) =>
  SERVICE_ERRORS.find(([pattern]) => pattern.test(message.toLowerCase()));

export const isOnboardingServiceError = (message: string) => findServiceError(message) !== undefined;

/** Anything that isn't the service's fault is the service's own sentence, such as that a code is wrong. */
export function describeOnboardingError(message: string): OnboardingErrorText {
  const [, title, detail] = findServiceError(message) ?? [];
  return title && detail
    ? { title, detail, retryable: true }
    : { title: message, detail: "", retryable: false };
}
