import path from "node:path";
import type { Page } from "playwright-core";
import { installTestNetworks, writeFigureFootage } from "../../src/main/background/testing/index.ts";
import type { FigureFootage } from "../../src/main/background/testing/figure.ts";
import type { Ostrel } from "../harness/index.ts";
import { card, selectClip, StudioVideo } from "./workspace.ts";

export const FOOTAGE = "assets/video/me.mp4";

/** Opens a video whose one clip plays footage of a figure, and from its inspector the background editor. */
export async function editClipBackground(app: Ostrel, page: Page, footage: FigureFootage) {
  installTestNetworks(app.userData);
  const clip = card("Take", { component: "../../components/Me.tsx", durationInFrames: 30, props: {} });
  const video = new StudioVideo(app, [{ id: "main", clips: [clip] }]);
  video.component(
    "Me",
    `import { staticFile, Video } from "ostrel/media";
     export default () => <Video src={staticFile("${FOOTAGE}")} style={{ width: "100%", height: "100%" }} />;`,
  );
  await writeFigureFootage(path.join(video.root, FOOTAGE), footage);
  await app.signIn();
  await video.open(page);
  await selectClip(page, "Take");
  await page.getByRole("button", { name: "Edit background…" }).click();
  return { video, editor: page.getByRole("dialog", { name: "Background · me.mp4" }) };
}
