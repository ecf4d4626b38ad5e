import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";

/** Returns a file of a built page by its path in the site. */
export type BuiltPage = (path: string) => string | Uint8Array | undefined;

/** `npm test` builds these once, before any test runs. */
const built =
  (folder: string): BuiltPage =>
  (path) => {
    const file = join(import.meta.dirname, "../../build", folder, path);
    return path && existsSync(file) ? readFileSync(file) : undefined;
  };

export const builtStage = built("stage");

/** The app's page, or one that shows a single fixture. */
export function builtPage(fixture?: string): BuiltPage {
  if (!fixture) return built("pages");
  const fixtures = built("fixtures");
  if (!fixtures(`${fixture}.js`)) throw new Error(`${fixture} wasn't built. Is it named *.fixture.tsx?`);
  const html = `<!doctype html><html lang="en"><head><meta charset="utf-8"><link rel="icon" href="data:,">
<title>Fixture</title><link rel="stylesheet" href="./style.css"></head>
<body><div id="root"></div><script type="module" src="./${fixture}.js"></script></body></html>`;
  return (path) => (path === "index.html" ? html : fixtures(path));
}
