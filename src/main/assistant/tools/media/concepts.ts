import { z } from "zod";
import { imageMediaType } from "../../../../shared/assistant/attachments.ts";
import { errorText } from "../../../../shared/base/errors.ts";
import { plural } from "../../../../shared/base/plural.ts";
import { videoPaths } from "../../../../shared/workspace/videos.ts";
import { generateConceptImage } from "../../../media/index.ts";
import { existsInside } from "../../../workspace/index.ts";
import { joined } from "../../texts.ts";
import { errorOutput, pictureOutput } from "../model-output.ts";
import { findVideo, noVideo, tool, videoInput, type ToolContext } from "../tool.ts";
import type { Writes } from "../writes.ts";

/** A brief's target length as a concept card shows it. */
export function conceptDuration(seconds: number | null): string | null {
  if (!seconds || seconds <= 0) return null;
  if (seconds < 60) return plural(seconds, "second");
  const [minutes, rest] = [Math.floor(seconds / 60), Math.round(seconds % 60)];
  return joined(" ", plural(minutes, "minute"), rest > 0 && plural(rest, "second"));
}

type Concept = { path?: string; error?: string; [field: string]: unknown };

export const conceptTools = ({ workspace }: ToolContext, writes: Writes) => ({
  generate_concept_image: tool({
    description:
      "Make one concept still for a video's brief from a written description. It is saved under assets/images/concepts/ and is not attached to the brief. " +
      "Tell the user what you made and that attaching it is optional. Call attach_concept_image only when they ask.",
    inputSchema: z.object({
      video: videoInput,
      title: z.string().describe("A short name, shown on the card"),
      label: z.string().default("").describe("A few words shown under the title; not the full description"),
      concept: z
        .string()
        .describe(
          "The full description of the one still: subject, composition, palette and medium. Not a list of options",
        ),
    }),
    async execute({ video, title, label, concept }): Promise<Concept> {
      const found = findVideo(workspace, video);
      if (!found) return noVideo(video);
      if (!concept.trim()) return { error: "Describe the concept before generating an image." };
      try {
        const { path } = await generateConceptImage({ workspace, slug: video, title, concept });
        writes.changed([path]);
        const hasBrief = existsInside(workspace.root, videoPaths(video).brief);
        return {
          video,
          title,
          label: label.trim(),
          concept: concept.trim(),
          path,
          aspect: found.formats[0]?.aspectRatio ?? null,
          duration: hasBrief ? conceptDuration(workspace.getBrief(video).details.targetLengthSeconds) : null,
          attached: false,
        };
      } catch (error) {
        return { error: errorText(error) || "The concept image could not be generated." };
      }
    },
    toModelOutput({ output: { path, error } }) {
      if (!path) return errorOutput(error ?? "Image unavailable");
      const text = `Concept image saved at ${path}. It is not attached to the brief. The user can attach it if they want.`;
      return pictureOutput(workspace.root, { path, text, mediaType: imageMediaType(path) ?? "image/png" });
    },
  }),

  attach_concept_image: tool({
    description:
      "Copy a generated concept image into the brief's references (assets/references/<slug>/). Call it only after the user asks: generating an image does not attach it.",
    inputSchema: z.object({ video: videoInput, path: z.string().describe("The concept image's path") }),
    async execute({ video, path: source }) {
      if (!findVideo(workspace, video)) return noVideo(video);
      try {
        const attached = await workspace.attachConcept({ slug: video, source });
        writes.changed([attached]);
        return { video, source, attached, message: `Attached ${attached} to the brief references.` };
      } catch (error) {
        return { error: errorText(error) || "Could not attach that image." };
      }
    },
  }),
});
