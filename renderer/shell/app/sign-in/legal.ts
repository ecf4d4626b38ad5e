import { api } from "../../../api.ts";

export const LEGAL_DOCS = [
  { id: "terms", label: "Terms and Conditions", path: "/terms" },
  { id: "privacy", label: "Privacy Policy", path: "/privacy" },
  { id: "ai-usage", label: "AI Usage Policy", path: "/ai-usage" },
] as const;

export const openLegalPage = (path: (typeof LEGAL_DOCS)[number]["path"]) =>
  void api.account.openPublic(path).catch(() => {});
