/** What a new workspace and a new video start with. */
import fs from "node:fs";
import path from "node:path";
import type { VideoFormat, VideoManifest } from "../../../shared/schema/index.ts";
import type { Script } from "../../../shared/workspace/script.ts";
import { DEFAULT_ELEVENLABS_VOICE } from "../../../shared/voices.ts";
import { starterBriefBody } from "../brief/text.ts";

const STARTER_COMPONENTS = ["TitleCard.tsx", "LowerThird.tsx"];

/** Workspace path → text of the components that every workspace has. */
export const starterComponents = (): Record<string, string> =>
  Object.fromEntries(
    STARTER_COMPONENTS.map((name) => [
      `components/${name}`,
      fs.readFileSync(path.join(import.meta.dirname, "starters", name), "utf8"),
    ]),
  );

/** The description is the app's own key beside those of the manifest. */
export const starterVideo = ({
  slug,
  title,
  description,
  formats,
}: {
  slug: string;
  title: string;
  description: string;
  formats: VideoFormat[];
}): VideoManifest & { description: string } => ({
  schemaVersion: 4,
  slug,
  title,
  description,
  fps: 30,
  formats,
  assetsRoot: "../..",
  tracks: [{ id: "main", title: "Main", clips: [] }],
});

export function starterScript(title: string): Script {
  const { voiceId, name } = DEFAULT_ELEVENLABS_VOICE;
  return {
    title,
    speakers: [
      { id: "narrator", name, kind: "voice", colors: ["#FF0073", "#3D0F28"], voiceId, voiceName: name },
    ],
    sections: [],
  };
}

/** What a new brief asks for after its summary. */
const [, STILL_TO_WRITE = ""] = starterBriefBody("").split("## Objective");
const MOST_SUMMARY_CHARS = 500;

/** Whether a video's document holds next to nothing: no section, scene or clip, or a brief that has only a short summary. */
export function isStarter(path: string, text: string): boolean {
  if (/^videos\/[^/]+\/(script|storyboard|video)\.json$/.test(path))
    return !/"(sections|scenes|clips)":\s*\[\s*\{/.test(text);
  const [summary = "", rest] = text.split("## Objective");
  return rest?.trim() === STILL_TO_WRITE.trim() && summary.length < MOST_SUMMARY_CHARS;
}
