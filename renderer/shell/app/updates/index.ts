export { UpdateNotifier } from "./notifier.ts";
export { useUpdateStatus } from "./status.ts";
