import { execFile, spawn, spawnSync, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { promisify } from "node:util";
import { isPosix } from "../../../../tests/system.ts";
import { afterEach, beforeEach, describe, expect, test } from "vitest";

let folder: string;
const started: ChildProcess[] = [];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "desk-app-"));
  // An app that tells in lines what happens to it.
  writeFileSync(
    join(folder, "app.ts"),
    `import { DeskApp } from ${JSON.stringify(import.meta.resolve("./app.ts"))};
    const tell = (what, value) => console.log(JSON.stringify([what, value]));
    const app = new DeskApp({ name: "Trial", entry: import.meta.filename, userData: ${JSON.stringify(join(folder, "data"))} }, async () => tell("windows closed"));
    const claim = app.takeSingleInstance();
    if (process.argv.includes("--tell-claim")) tell("claiming");
    if (!(await claim)) { tell("handed over"); process.exit(); }
    app.onSecondStart((start) => tell("start", start));
    app.onOpenUrl((url) => tell("url", url));
    // Its work at quitting lasts until the test closes its input.
    app.onQuit(async () => {
      tell("quitting");
      await process.stdin.toArray();
      tell("saved");
    });
    if (process.argv.includes("--with-child")) {
      const child = app.spawn("sh", ["-c", "sleep 1000 & echo $!; wait"], { stdio: ["ignore", "pipe", "ignore"] });
      child.stdout.once("data", (pid) => tell("children", [child.pid, Number(pid)]));
    }
    tell("running");
    process.on("message", () => app.quit());
    setInterval(() => {}, 1000);`,
  );
});

afterEach(() => {
  for (const child of started.splice(0)) child.kill("SIGKILL");
  rmSync(folder, { recursive: true, force: true });
});

function start(args: string[] = [], cwd = folder) {
  const child = spawn(process.execPath, [join(folder, "app.ts"), ...args], {
    cwd,
    stdio: ["pipe", "pipe", "inherit", "ipc"],
  });
  started.push(child);
  const lines: [string, unknown][] = [];
  const reader = createInterface(child.stdout!).on("line", (line) => lines.push(JSON.parse(line)));
  const told = async (what: string): Promise<unknown> => {
    for (;;) {
      const line = lines.find(([name]) => name === what);
      if (line) return line[1];
      await once(reader, "line");
    }
  };
  const firstLine = async () => {
    if (lines.length === 0) await once(reader, "line");
    return lines[0]![0];
  };
  return { child, input: child.stdin!, lines, told, firstLine, ended: once(child, "close") };
}

/** An ended program that nobody has collected yet doesn't count: a container's first process may never do that. */
const alive = (pid: number) =>
  /^[^Z]/.test(spawnSync("ps", ["-o", "stat=", "-p", String(pid)], { encoding: "utf8" }).stdout);

describe("single instance", () => {
  test("of several starts in the same instant one runs and hears of all the others", async () => {
    const starts = Array.from({ length: 6 }, (_, index) => start([`--number=${index}`]));
    const outcomes = await Promise.all(starts.map((one) => one.firstLine()));
    expect(outcomes.toSorted()).toEqual([...Array(5).fill("handed over"), "running"]);
    const first = starts[outcomes.indexOf("running")]!;
    await expect.poll(() => first.lines.filter(([what]) => what === "start")).toHaveLength(5);
  });

  test("a further start brings its arguments, its folder and its link", async () => {
    const first = start();
    await first.told("running");
    const elsewhere = join(folder, "some where");
    mkdirSync(elsewhere);
    const second = start(["--open-workspace", "my films", "trial://open/me"], elsewhere);
    await second.told("handed over");
    expect(await first.told("start")).toEqual({ args: ["--open-workspace", "my films"], cwd: elsewhere });
    expect(await first.told("url")).toBe("trial://open/me");
  });

  test("after a crash the next start runs", async () => {
    const first = start();
    await first.told("running");
    first.child.kill("SIGKILL");
    await first.ended;
    await start().told("running");
  });

  test("a start while the app quits waits and becomes the next one", async () => {
    const first = start();
    await first.told("running");
    first.child.send("quit");
    await first.told("quitting");
    const second = start(["--tell-claim"]);
    await second.told("claiming");
    first.input.end();
    await expect.poll(() => second.lines).toHaveLength(2);
    expect(second.lines[1]![0]).toBe("running");
    expect(await first.ended).toEqual([0, null]);
    expect(first.lines.some(([what]) => what === "start")).toBe(false);
  });
});

test.runIf(isPosix).each(["SIGTERM", "SIGINT"] as const)(
  "%s lets the app finish, then ends children and theirs",
  async (signal) => {
    const app = start(["--with-child"]);
    const children = (await app.told("children")) as number[];
    expect(children.every(alive)).toBe(true);
    app.child.kill(signal);
    await app.told("quitting");
    expect(children.every(alive)).toBe(true);
    app.input.end();
    expect(await app.ended).toEqual([0, null]);
    expect(app.lines.map(([what]) => what).slice(-2)).toEqual(["saved", "windows closed"]);
    expect(children.some(alive)).toBe(false);
    expect(readdirSync(join(folder, "data"))).toEqual(["instance.lock"]);
  },
);

test("only the build record beside the entry makes a packaged app", async () => {
  const ask = async () => {
    const script = `import { DeskApp } from ${JSON.stringify(import.meta.resolve("./app.ts"))};
      const app = new DeskApp({ name: "Trial", entry: ${JSON.stringify(join(folder, "app.ts"))} }, async () => {});
      console.log(JSON.stringify([app.packaged, app.version, app.path("userData"), app.serviceUrl]));`;
    const { stdout } = await promisify(execFile)(process.execPath, ["--input-type=module", "-e", script], {
      env: { ...process.env, NODE_ENV: "production", XDG_CONFIG_HOME: folder, APPDATA: folder },
    });
    return JSON.parse(stdout);
  };
  writeFileSync(join(folder, "package.json"), '{"version":"1.0.0"}');
  expect(await ask()).toEqual([false, "1.0.0", join(folder, "Trial (Dev)"), null]);
  writeFileSync(join(folder, "build-record.json"), '{"version":"1.0.1","serviceUrl":"https://a.example"}');
  expect(await ask()).toEqual([true, "1.0.1", join(folder, "Trial"), "https://a.example"]);
  expect(existsSync(join(folder, "Trial"))).toBe(false);
});
