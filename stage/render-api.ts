import type { StageApi } from "../src/shared/stage-protocol.ts";
import { assetsReady } from "./assets-ready.ts";
import { canvasPicture, standInCanvas } from "./canvas-picture.ts";
import { resetDelayRenderState } from "./engine/core/index.ts";
import { notedStarts } from "./engine/core/starts.ts";
import { collectAudioClips, collectVideoClips } from "./engine/media/index.ts";
import { setVideoFrames } from "./engine/media/registry.ts";
import { load } from "./messages.ts";
import { errorsSoFar } from "./reports.ts";
import { state } from "./state.ts";
import { drawNow } from "./view/draw.tsx";

const animationFrame = () => new Promise(requestAnimationFrame);

/** What a driver of the page calls, frame by frame. */
export const renderApi: StageApi = {
  version: 1,
  async load(message) {
    await load(message);
    drawNow();
  },
  setVideoFrames,
  setFrame(frame) {
    resetDelayRenderState();
    state.frame = frame;
    drawNow();
  },
  getFrame: () => state.frame,
  async waitForReady(timeoutMs) {
    await this.waitForAssets(timeoutMs);
    await animationFrame();
  },
  async waitForAssets(timeoutMs = 15_000) {
    await animationFrame();
    await assetsReady(timeoutMs);
  },
  standInCanvas,
  async picture(frame, { quality, rows = Infinity, timeoutMs = 15_000 }) {
    this.setFrame(frame);
    await this.waitForAssets(timeoutMs);
    return canvasPicture(quality, rows);
  },
  collectAudioClips,
  collectVideoClips,
  laterStarts: notedStarts,
  errors: errorsSoFar,
};
