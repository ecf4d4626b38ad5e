export { createApi, type Api } from "./api.ts";
export type { EventChannel, Events } from "./events.ts";
export type { RequestArgs, RequestChannel, RequestResult, Requests } from "./requests.ts";
export { SAVE_NOW, onSaveNow } from "./save-now.ts";
