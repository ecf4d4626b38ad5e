import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { applicationsFolder } from "./folders.ts";
import { runProgram } from "../program.ts";

interface LinkHandler {
  scheme: string;
  /** The app's name, as the system shows it. */
  app: string;
  /** The program with its first arguments; the link is added as the last. */
  command: string[];
}

/** Makes the app this person's program for links of a scheme. On macOS the app's bundle says so itself. */
export async function registerLinks({ scheme, app, command }: LinkHandler): Promise<void> {
  if (process.platform === "linux") {
    const name = `${scheme}-links.desktop`;
    await mkdir(applicationsFolder(), { recursive: true });
    await writeFile(join(applicationsFolder(), name), desktopEntry({ scheme, app, command }));
    await runProgram("xdg-mime", ["default", name, `x-scheme-handler/${scheme}`]);
  }
  if (process.platform === "win32") {
    const key = `HKCU\\Software\\Classes\\${scheme}`;
    const open = [...command, "%1"].map((part) => `"${part}"`).join(" ");
    await runProgram("reg", ["add", key, "/ve", "/d", `URL:${app}`, "/f"]);
    await runProgram("reg", ["add", key, "/v", "URL Protocol", "/d", "", "/f"]);
    await runProgram("reg", ["add", `${key}\\shell\\open\\command`, "/ve", "/d", open, "/f"]);
  }
}

export function desktopEntry({ scheme, app, command }: LinkHandler): string {
  // Quoted once as a command's argument, then once more as a text of the file. Simple desktops read no quotes,
  // so a plain path stays as it is.
  const quoted = command.map((part) =>
    /^[\w/.+-]+$/.test(part) ? part : `"${part.replace(/["`$\\]/g, "\\$&").replaceAll("%", "%%")}"`,
  );
  return [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${app}`,
    `Exec=${quoted.join(" ").replaceAll("\\", "\\\\")} %u`,
    "NoDisplay=true",
    `MimeType=x-scheme-handler/${scheme};`,
    "",
  ].join("\n");
}
