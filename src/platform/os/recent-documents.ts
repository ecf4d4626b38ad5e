import type { RecentDocuments } from "../contract.ts";
import { runProgram } from "./program.ts";

/** Newest last: each one that is added goes to the top of the system's list. */
const ADD = `
Add-Type -Namespace Desk -Name Shell -MemberDefinition '[DllImport("shell32.dll", CharSet = CharSet.Unicode)] public static extern void SHAddToRecentDocs(uint kind, string path);'
foreach ($path in ($env:DESK_PATHS | ConvertFrom-Json)) { [Desk.Shell]::SHAddToRecentDocs(3, $path) }`;

/** Windows keeps one list for all programs, macOS only one for programs that are bundles, Linux none by folder. */
export function createRecentDocuments(): RecentDocuments {
  return {
    set(paths) {
      if (process.platform !== "win32" || paths.length === 0) return;
      runProgram("powershell", ["-NoProfile", "-Command", ADD], {
        env: { DESK_PATHS: JSON.stringify(paths) },
      }).catch((error) => console.error("[desktop] recent documents", error));
    },
  };
}
