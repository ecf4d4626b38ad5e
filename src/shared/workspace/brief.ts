/** A video's design document. */
export interface Brief {
  /** Always the video's title. */
  title: string;
  details: BriefDetails;
  /** Markdown; its second-level headings name the brief's parts. */
  body: string;
}

export interface BriefDetails {
  /** Whole seconds, or null when it isn't set. */
  targetLengthSeconds: number | null;
  /** Where the video will be shown. */
  platform: string;
  audience: string;
  tone: string;
}

export const DEFAULT_DETAILS: Readonly<BriefDetails> = {
  targetLengthSeconds: 60,
  platform: "",
  audience: "",
  tone: "",
};

/** What stands under "Objective" until somebody writes one. */
export const OBJECTIVE_PLACEHOLDER = "After watching, the viewer can…";

/** The body's parts, by their second-level headings in lower case. Of two with one name the later counts. */
export function briefSections(body: string): Map<string, string> {
  const [, ...parts] = body.split(/^##\s+/m);
  return new Map(
    parts.map((part) => {
      const [heading = "", ...lines] = part.split("\n");
      return [heading.trim().toLowerCase(), lines.join("\n").trim()];
    }),
  );
}

/** Whether a section says anything: headings and empty list items alone don't, nor does its placeholder. */
export function isFilled(section = "", placeholder?: string): boolean {
  const said = section
    .split("\n")
    .filter((line) => !line.startsWith("#") && !/^\s*\d+\.\s*$/.test(line))
    .join("\n")
    .trim();
  return said !== "" && said !== placeholder;
}
