import type { PageRequest, Windows } from "../../platform/contract.ts";
import { fieldsOf } from "../../shared/base/objects.ts";
import type { RequestChannel } from "../../shared/bridge/index.ts";
import type { Handlers } from "./requests/handlers.ts";

type AnyHandler = (request: PageRequest, ...args: unknown[]) => unknown;

export const isAppUrl = (url: string, { pageOrigin }: Windows): boolean =>
  URL.parse(url)?.origin === pageOrigin;

/** A request reaches the handler of its channel only when the sending frame shows a page of the app itself. */
export function answerRequests(windows: Windows, handlers: Handlers<RequestChannel>): void {
  const byChannel = new Map(Object.entries(handlers) as [string, AnyHandler][]);
  windows.onRequest((request, args) => {
    if (!isAppUrl(request.frameUrl, windows)) {
      throw new Error(`Blocked IPC from untrusted frame: ${request.frameUrl}`);
    }
    const handler = byChannel.get(request.channel);
    if (!handler) throw new Error(`Unknown request: ${request.channel}`);
    return Promise.try(handler, request, ...args).catch(explainFileError);
  });
}

/** Any request that writes can meet these, and the system's own words don't say what to do. */
function explainFileError(cause: unknown): never {
  const { code, path, syscall } = fieldsOf(cause);
  if ((code === "EACCES" || code === "EROFS") && path && !String(syscall).startsWith("spawn")) {
    throw new Error(`Ostrel has no permission for ${path}. Change its permissions and try again.`, { cause });
  }
  throw cause;
}
