import { execFileSync } from "node:child_process";
import { videoPaths } from "../../../src/shared/workspace/videos.ts";
import { openPage, type OpenPageOptions } from "../../testing/index.ts";
import { planningAnswers, type Documents } from "./documents.ts";

const generate = (source: string, ...output: string[]) =>
  execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", source, ...output, "-"]);

/** Two seconds of sound, and a picture. */
export function tone(): Buffer {
  const wav = generate("sine=r=8000:d=2", "-bitexact", "-f", "wav");
  // Written to a pipe, its header names no lengths.
  wav.writeUInt32LE(wav.length - 8, 4);
  wav.writeUInt32LE(wav.length - 44, 40);
  return wav;
}
export const picture = () => generate("gradients=s=320x180:seed=3", "-frames:v", "1", "-f", "apng");

/** The editor on one of the planning tabs of the video "trip". */
export async function openTab(
  stage: keyof Documents,
  given: Partial<Documents>,
  options: OpenPageOptions = {},
) {
  const { documents, answers } = planningAnswers(stage, given);
  const page = await openPage({
    size: { width: 1440, height: 900 },
    ...options,
    answers: { ...answers, ...options.answers },
  });
  const announce = (...paths: string[]) =>
    page.bridge.push("workspace:changed", { paths, source: "outside" });
  return {
    page,
    documents,
    announce,
    tab: page.locator("#editor-body"),
    button: (name: string | RegExp) => page.getByRole("button", { name, exact: true }),
    /** Chooses the entry of the open menu whose name begins so. */
    choose: (name: string) => page.getByRole("menuitem", { name: new RegExp(`^${name}`) }).click(),
    /** As another program changes a file. */
    changeOutside<Name extends keyof Documents>(name: Name, value: Documents[Name]) {
      documents[name] = value;
      return announce(videoPaths("trip")[name]);
    },
  };
}
