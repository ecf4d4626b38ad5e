// `npm start`, `npm test` and the like: sets up what is missing, then runs the script of that name with the Node that
// the packages bring. Not every npm links that one where it would find it, and its own may be too old for TypeScript.
import { spawn } from "node:child_process";
import { fileURLToPath } from "node:url";
import { findNode } from "./setup.mjs";

const [name, ...args] = process.argv.slice(2);
const script = fileURLToPath(new URL(`${name}.ts`, import.meta.url));
const child = spawn(findNode(), [script, ...args], { stdio: "inherit" });

// The script ends in its own time. On Windows, Ctrl+C reaches it without this, and a signal would end it at once.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) {
  process.on(signal, () => process.platform === "win32" || child.kill(signal));
}
child.on("exit", (code) => (process.exitCode = code ?? 1));
