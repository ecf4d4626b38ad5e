import { spawnSync } from "node:child_process";
import { fileURLToPath } from "node:url";

// `npm run check`: the types, the lint rules and the formatting. `npm run format` mends what it can of the last two.
const fix = process.argv.includes("--fix");

const run = (script: string, ...args: string[]) =>
  spawnSync(process.execPath, [`node_modules/${script}`, ...args], {
    cwd: fileURLToPath(new URL("..", import.meta.url)),
    stdio: "inherit",
  }).status === 0;

const isSound = [
  fix || run("typescript/bin/tsc", "--noEmit"),
  run("oxlint/bin/oxlint", ...(fix ? ["--fix"] : [])),
  run("prettier/bin/prettier.cjs", fix ? "--write" : "--check", "--log-level=warn", "."),
].every(Boolean);
process.exitCode = isSound ? 0 : 1;
