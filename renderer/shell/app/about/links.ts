import { api } from "../../../api.ts";
import { toastError } from "../../kit/index.ts";

/** The public pages, below the address of the service. */
export const SITE = {
  home: "/",
  faq: "/faq",
  terms: "/terms",
  privacy: "/privacy",
  aiUsage: "/ai-usage",
} as const;

/** Set for a build as VITE_SUPPORT_EMAIL. */
const SUPPORT_EMAIL: string = import.meta.env.VITE_SUPPORT_EMAIL || "support@ostrel.example";

const reportFailure = (fallback: string) => (error: unknown) => toastError(error, fallback);

export const openPage = (path: (typeof SITE)[keyof typeof SITE]) =>
  api.account.openPublic(path).catch(reportFailure("That page could not be opened."));

export const openSupport = () =>
  api.app.openExternal(`mailto:${SUPPORT_EMAIL}`).catch(reportFailure("Mail could not be opened."));
