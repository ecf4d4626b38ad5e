import { Listeners } from "../../../shared/base/listeners.ts";
import type { RenderStatus } from "../../../shared/render/status.ts";

export const { subscribe: onRenderStatus, emit: sendStatus } = new Listeners<[RenderStatus]>();
