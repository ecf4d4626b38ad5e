/** The documents, schemas, types and editor settings that outside coding agents find in a workspace. */
export {
  agentSetupStatus,
  refreshAgentAccessIfStale,
  refreshCliPath,
  setupAgentAccess,
  type SetupOptions,
} from "./setup.ts";
export { quoteShell } from "./texts/index.ts";
