/** Standard operating procedures for the assistant's bigger tasks: the Markdown documents in this folder. */
import fs from "node:fs";
import path from "node:path";

export interface Procedure {
  /** The document's file name, without ".md". */
  id: string;
  title: string;
  summary: string;
  useWhen: string;
  dontUseWhen: string;
  /** The stages in which it is usually needed. */
  stages: string[];
  body: string;
}

const DOCUMENT = /^---\r?\n(.*?)\r?\n---\r?\n(.*)$/s;

export function parseProcedure(file: string, raw: string): Procedure {
  const [, frontMatter, rest = ""] = DOCUMENT.exec(raw) ?? [];
  if (frontMatter === undefined)
    throw new Error(`Procedure ${file} needs a frontmatter block between --- lines.`);
  const fields = new Map<string, string>();
  for (const line of frontMatter.split(/\r?\n/).filter((line) => line.trim())) {
    const colon = line.indexOf(":");
    if (colon < 1) throw new Error(`Procedure ${file}: "${line}" is not a key: value line.`);
    fields.set(line.slice(0, colon).trim(), line.slice(colon + 1).trim());
  }
  const required = (key: string): string => {
    const value = fields.get(key);
    if (!value) throw new Error(`Procedure ${file} is missing "${key}".`);
    return value;
  };
  const procedure = {
    id: required("id"),
    title: required("title"),
    summary: required("summary"),
    useWhen: required("use_when"),
    dontUseWhen: required("dont_use_when"),
    stages: (fields.get("stages") ?? "")
      .split(",")
      .map((stage) => stage.trim())
      .filter(Boolean),
    body: rest.trim(),
  };
  const name = path.posix.basename(file, ".md");
  if (procedure.id !== name) {
    throw new Error(`Procedure ${file} has id "${procedure.id}"; it must match the file name "${name}".`);
  }
  if (!procedure.body) throw new Error(`Procedure ${file} has no body.`);
  return procedure;
}

/** Takes the documents by file name, and returns their procedures sorted by id. */
function parseProcedures(files: Record<string, string>): Procedure[] {
  const procedures = Object.entries(files).map(([file, raw]) => parseProcedure(file, raw));
  const repeated = procedures.find(
    ({ id }, index) => procedures.findIndex((other) => other.id === id) < index,
  );
  if (repeated) throw new Error(`Two procedures use the id "${repeated.id}".`);
  return procedures.sort((a, b) => (a.id < b.id ? -1 : 1));
}

export const PROCEDURES: readonly Procedure[] = parseProcedures(
  Object.fromEntries(
    fs
      .readdirSync(import.meta.dirname)
      .filter((name) => name.endsWith(".md"))
      .map((name) => [name, fs.readFileSync(path.join(import.meta.dirname, name), "utf8")]),
  ),
);

export const getProcedure = (id: string, procedures = PROCEDURES): Procedure | undefined =>
  procedures.find((procedure) => procedure.id === id);

/** The short index is for the assistant, the full one for the classifier. */
export function procedureIndex(detail: "short" | "full", procedures = PROCEDURES): string {
  return procedures
    .flatMap(({ id, title, summary, useWhen, dontUseWhen, stages }) =>
      detail === "short"
        ? `- \`${id}\`: ${title}. ${summary}`
        : [
            `- ${id}: ${title}. ${summary}`,
            `  Use when: ${useWhen}`,
            `  Not for: ${dontUseWhen}`,
            ...(stages.length > 0 ? [`  Usual stage: ${stages.join(", ")}`] : []),
          ],
    )
    .join("\n");
}
