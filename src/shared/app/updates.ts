export interface UpdateStatus {
  state: "idle" | "checking" | "available" | "not-available" | "downloading" | "downloaded" | "error";
  currentVersion: string;
  supported: boolean;
  /** Why this copy can't update itself, as a sentence for the user. */
  unsupportedReason?: string;
  /** The version found, or being downloaded. */
  version?: string;
  /** Plain text. */
  releaseNotes?: string;
  /** Whole percents of the download. */
  percent?: number;
  /** The user has hidden the notice of this state and version. */
  dismissed: boolean;
  lastCheckedAt?: string;
  /** After a failure, as a sentence for the user. */
  error?: string;
  errorDuring?: "check" | "download";
}
