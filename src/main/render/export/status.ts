import { Listeners } from "../../../shared/base/listeners.ts";
import type { RenderStatus } from "../../../shared/render/status.ts";
import type { HeardFilm } from "../../studio/index.ts";
import type { ExportJob } from "./work.ts";

export const { subscribe: onRenderStatus, emit: sendStatus } = new Listeners<[RenderStatus]>();

/** Emitted once in an export, when all that the film plays is known. */
export const { subscribe: onFilmHeard, emit: sendHeardFilm } = new Listeners<[ExportJob, HeardFilm]>();
