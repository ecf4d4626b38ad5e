import { execFileSync } from "node:child_process";
import fs from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { isPosix, keptMode } from "../../../tests/system.ts";
import type { Installation } from "./installation.ts";
import { availableLauncher, cliScriptPath, launcherScript, launchInfo, writeLauncher } from "./launcher.ts";
import { installToTerminal, terminalInstallStatus } from "./terminal.ts";
import { temporaryInstallation } from "./testing/installation.ts";

function addClient(installation: Installation): void {
  const script = cliScriptPath(installation);
  fs.mkdirSync(path.dirname(script), { recursive: true });
  fs.writeFileSync(
    script,
    "console.log(JSON.stringify([process.env.OSTREL_HOME, ...process.argv.slice(2)]))",
  );
}

test("without a client there is launch info, and no launcher", async () => {
  using installation = temporaryInstallation();
  expect([writeLauncher(installation), availableLauncher(installation)]).toEqual([null, null]);
  expect(fs.statSync(path.join(installation.userData, "agent-launch.json")).mode & 0o777).toBe(
    keptMode(0o600),
  );
  await expect(installToTerminal(installation)).rejects.toThrow(
    "The ostrel command isn't part of this build.",
  );
});

test.runIf(isPosix)("the terminal's link runs the client, and replaces only another link", async () => {
  using installation = temporaryInstallation("Ada's $HOME");
  addClient(installation);
  const location = path.join(installation.home, ".local/bin/ostrel");
  fs.mkdirSync(path.dirname(location), { recursive: true });
  fs.writeFileSync(location, "theirs");
  await expect(installToTerminal(installation)).rejects.toThrow("already exists and isn't Ostrel's.");

  fs.rmSync(location);
  fs.symlinkSync("nowhere", location);
  expect(terminalInstallStatus(installation).installed).toBe(false);
  const launcher = availableLauncher(installation)!;
  fs.utimesSync(launcher, 1, 1);
  const pathHint = 'export PATH="$HOME/.local/bin:$PATH"';
  expect(await installToTerminal(installation)).toEqual({
    installed: true,
    location,
    onPath: false,
    pathHint,
  });
  expect(fs.statSync(launcher).mtimeMs).toBe(1000);
  expect(JSON.parse(execFileSync(location, ["a b", ""]).toString())).toEqual([
    installation.userData,
    "a b",
    "",
  ]);

  expect(
    terminalInstallStatus({ ...installation, env: { PATH: `/bin:${path.dirname(location)}/` } }).onPath,
  ).toBe(true);
  fs.writeFileSync(path.join(installation.home, ".bashrc"), "# ~/.local/bin");
  expect(terminalInstallStatus(installation)).toMatchObject({ onPath: true, pathHint: null });
});

/** Every character of the folder's name means something to a shell of Windows. */
const onWindows = () =>
  temporaryInstallation("100%’; calc", { platform: "win32", executable: "C:\\50%\\node.exe" });

test("on Windows, no character of a folder's name is read as a command", () => {
  using installation = onWindows();
  const { root } = installation;
  addClient(installation);
  expect(launcherScript(installation).split("\r\n").slice(2)).toEqual([
    "setlocal",
    `set "OSTREL_HOME=${path.join(root, "100%%’; calc")}"`,
    `"C:\\50%%\\node.exe" "${cliScriptPath(installation)}" %*`,
    "",
  ]);
});

// The person's own search path is left alone: a shell script stands in for PowerShell.
test.runIf(isPosix)("on Windows, the launcher's folder reaches PowerShell as a value", async () => {
  using installation = onWindows();
  const { root, userData } = installation;
  addClient(installation);
  const standIn = `#!/bin/sh\nprintf '%s\\n' "$OSTREL_BIN" "$4" > "$0.log"`;
  fs.writeFileSync(path.join(root, "powershell.exe"), standIn, { mode: 0o755 });
  const { location } = await installToTerminal({ ...installation, env: { PATH: root } });
  const [folder, script] = fs.readFileSync(path.join(root, "powershell.exe.log"), "utf8").split("\n");
  expect([location, folder]).toEqual(Array(2).fill(path.join(userData, "bin")));
  expect(script).not.toContain("calc");
});

test.each<[Partial<Installation>, string[]]>([
  [
    { platform: "darwin", entry: "/src/index.ts" },
    ["/O.app/Contents/MacOS/O", "/src/index.ts", "--open-workspace"],
  ],
  [{ platform: "darwin" }, ["/usr/bin/open", "-a", "/O.app"]],
  [{ platform: "linux", env: { APPIMAGE: "/O.AppImage" } }, ["/O.AppImage", "--open-workspace"]],
  [{ platform: "win32", env: { APPIMAGE: "" } }, ["/O.app/Contents/MacOS/O", "--open-workspace"]],
])("the client starts %j by %j", (fields, expected) => {
  const { command, args } = launchInfo({ executable: "/O.app/Contents/MacOS/O", ...fields } as Installation);
  expect([command, ...args]).toEqual(expected);
});
