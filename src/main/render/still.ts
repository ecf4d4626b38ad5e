import type { StageError } from "../../shared/stage-protocol.ts";
import type { Workspace } from "../workspace/index.ts";
import { desktop } from "./desktop.ts";
import { prepare } from "./stage/prepare.ts";
import { RenderWindow } from "./stage/render-window.ts";

export interface RenderedStill {
  png: Uint8Array;
  width: number;
  height: number;
  /** The frame that is shown: the one asked for, kept within the video. */
  frame: number;
  errors: StageError[];
}

/** One frame of a video as a picture, no wider than `maxWidth`. It may run beside an export. */
export async function renderStill({
  workspace,
  slug,
  frame,
  formatId,
  maxWidth = Infinity,
}: {
  workspace: Workspace;
  slug: string;
  frame: number;
  formatId?: string | undefined;
  maxWidth?: number | undefined;
}): Promise<RenderedStill> {
  const { format, durationInFrames, load } = await prepare(workspace, slug, formatId);
  const shown = Math.min(Math.max(0, Math.round(frame) || 0), durationInFrames - 1);
  await using window = await RenderWindow.create(format);
  await window.load(load, { draw: false });
  await window.setFrame(shown);
  const png = await window.capture("png");
  const answer = { frame: shown, errors: await window.errors() };
  if (format.width <= maxWidth) return { png, width: format.width, height: format.height, ...answer };
  const { images } = desktop();
  const width = Math.max(1, Math.round(maxWidth));
  const height = Math.max(1, Math.round((format.height * width) / format.width));
  const picture = await images.decode(png, { width, height });
  return { png: await images.png(picture), width, height, ...answer };
}
