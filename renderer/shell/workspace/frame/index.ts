export { WorkspaceShell } from "./workspace-shell.tsx";
