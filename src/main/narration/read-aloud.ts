/** Reading a text with the operating system's own voice: no account, no network. */
import { once } from "node:events";
import fs from "node:fs";
import path from "node:path";
import { temporaryFolder } from "../../platform/index.ts";
import { lastLines, startProgram } from "../render/ffmpeg/index.ts";

/** Counted before trimming. */
const MAX_CHARACTERS = 20_000;
const LIMIT_MS = 60_000;
const SAY = "/usr/bin/say";

/** The paths are in the environment, where PowerShell can't take them for code. */
const WINDOWS_SCRIPT = [
  "Add-Type -AssemblyName System.Speech",
  "$voice = New-Object System.Speech.Synthesis.SpeechSynthesizer",
  "$voice.SetOutputToWaveFile($env:QX_WAV)",
  "$voice.Speak([System.IO.File]::ReadAllText($env:QX_TEXT))",
  "$voice.Dispose()",
].join("; ");

export interface Command {
  program: string;
  args: string[];
  /** Added to the app's environment. */
  env?: Record<string, string>;
}

/** Returns the command that speaks a UTF-8 text file into a WAV file. */
type Engine = (text: string, wav: string) => Command;

/** What a voice needs of the computer. */
export interface System {
  platform: NodeJS.Platform;
  exists(file: string): boolean;
  /** Rejects unless the program ends cleanly. */
  run(command: Command): Promise<void>;
}

export class SystemVoice {
  readonly #system: System;
  /** Looked for once, also when there is none. */
  #engine: Promise<Engine | null> | undefined;

  constructor(system: System = { platform: process.platform, exists: fs.existsSync, run }) {
    this.#system = system;
  }

  async readAloudAvailable(): Promise<boolean> {
    return (await this.#findEngine()) !== null;
  }

  /** Returns the bytes of a WAV file. */
  async readAloud(text: unknown): Promise<Uint8Array> {
    if (typeof text !== "string" || text.length > MAX_CHARACTERS) {
      throw new Error("That's too much text to read aloud.");
    }
    const engine = await this.#findEngine();
    if (!engine) throw new Error("This computer has no text-to-speech voice Ostrel can use.");
    if (text.trim() === "") throw new Error("Nothing to read.");

    await using folder = temporaryFolder("read-aloud");
    const [textFile, wav] = [path.join(folder.path, "text.txt"), path.join(folder.path, "speech.wav")];
    await fs.promises.writeFile(textFile, text.trim());
    await this.#system.run(engine(textFile, wav));
    return await fs.promises.readFile(wav);
  }

  #findEngine(): Promise<Engine | null> {
    return (this.#engine ??= findEngine(this.#system));
  }
}

const say: Engine = (text, wav) => ({
  program: SAY,
  args: ["-o", wav, "--file-format=WAVE", "--data-format=LEI16@24000", "-f", text],
});

const powerShell: Engine = (text, wav) => ({
  program: "powershell.exe",
  args: ["-NoProfile", "-NonInteractive", "-Command", WINDOWS_SCRIPT],
  env: { QX_TEXT: text, QX_WAV: wav },
});

async function findEngine(system: System): Promise<Engine | null> {
  if (system.platform === "darwin") return system.exists(SAY) ? say : null;
  if (system.platform === "win32") return powerShell;
  for (const program of ["espeak-ng", "espeak"]) {
    try {
      await system.run({ program, args: ["--version"] });
      return (text, wav) => ({ program, args: ["-w", wav, "-f", text] });
    } catch {
      // Not installed.
    }
  }
  return null;
}

async function run({ program, args, env }: Command): Promise<void> {
  const child = startProgram(program, args, {
    stdio: ["ignore", "ignore", "pipe"],
    env: { ...process.env, ...env },
  });
  let report = "";
  child.stderr!.setEncoding("utf8").on("data", (text: string) => (report += text));
  const limit = setTimeout(() => child.kill("SIGKILL"), LIMIT_MS);
  const [code] = await once(child, "close").finally(() => clearTimeout(limit));
  if (code === 0) return;
  if (child.killed) throw new Error("The computer's voice took too long. Try a shorter text.");
  throw new Error(`The computer's voice failed: ${lastLines(report, 2) || `exit code ${code}`}`);
}
