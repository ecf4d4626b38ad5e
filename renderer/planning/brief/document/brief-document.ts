/** A brief as the editor's document, and back. */
import type { Node, Schema } from "@tiptap/pm/model";
import type { Brief } from "../../../../src/shared/workspace/brief.ts";
import { exportMarkdown, type ImportedBlock } from "./markdown.ts";
import { BODY_INDEX } from "./schema.ts";

/** It ends with a paragraph, so that there is always a place to write on. */
export function buildDoc({ title, details }: Brief, body: readonly ImportedBlock[], schema: Schema): Node {
  const blocks = body.map(({ node }) => node);
  if (blocks.at(-1)?.type.name !== "paragraph") blocks.push(schema.node("paragraph"));
  return schema.node("doc", null, [
    schema.node("briefTitle", null, title ? schema.text(title) : []),
    schema.node("briefDetails", details),
    ...blocks,
  ]);
}

/** Cheap enough for every keystroke: the body is exported when it is first asked for. */
export function readDoc(doc: Node, imported: readonly ImportedBlock[]): Brief {
  const { targetLengthSeconds, platform, audience, tone } = doc.child(1).attrs;
  const seconds = Math.round(Number(targetLengthSeconds));
  let body: string | undefined;
  return {
    title: doc.child(0).textContent.trim(),
    details: {
      targetLengthSeconds: Number.isFinite(seconds) && seconds > 0 ? seconds : null,
      platform,
      audience,
      tone,
    },
    get body() {
      return (body ??= exportMarkdown(doc.children.slice(BODY_INDEX), imported));
    },
  };
}
