import fs from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { SystemVoice, type Command } from "./read-aloud.ts";

const TEXT = `-v "Grüße", $(rm)\n世界`;

/** A computer that has these programs. They note their commands, and copy the text into the WAV file. */
function computer(platform: NodeJS.Platform, programs: string[]) {
  const commands: Command[] = [];
  const run = async (command: Command) => {
    commands.push(command);
    if (!programs.includes(command.program)) throw new Error("ENOENT");
    const files = [...command.args, ...Object.values(command.env ?? {})];
    const [text, wav] = [".txt", ".wav"].map((ending) => files.find((file) => file.endsWith(ending)));
    if (text && wav) fs.copyFileSync(text, wav);
  };
  return { commands, voice: new SystemVoice({ platform, exists: (file) => programs.includes(file), run }) };
}

const [text, wav] = [expect.stringMatching(/\.txt$/), expect.stringMatching(/\.wav$/)];

test.each<[NodeJS.Platform, Command]>([
  [
    "darwin",
    {
      program: "/usr/bin/say",
      args: ["-o", wav, "--file-format=WAVE", "--data-format=LEI16@24000", "-f", text],
    },
  ],
  ["linux", { program: "espeak", args: ["-w", wav, "-f", text] }],
  [
    "win32",
    {
      program: "powershell.exe",
      args: [
        "-NoProfile",
        "-NonInteractive",
        "-Command",
        expect.stringMatching(/\$env:QX_WAV.*\$env:QX_TEXT/),
      ],
      env: { QX_TEXT: text, QX_WAV: wav },
    },
  ],
])("on %s the text reaches the voice in a file, in a folder that goes again", async (platform, command) => {
  const { commands, voice } = computer(platform, [command.program]);
  expect(String(await voice.readAloud(` ${TEXT}\n`))).toBe(TEXT);
  const { args, env } = commands.at(-1)!;
  expect(commands.at(-1)).toEqual(command);
  expect(fs.existsSync(path.dirname(env?.QX_TEXT ?? args.at(-1)!))).toBe(false);
});

test.each([
  ["darwin", 0],
  ["linux", 2],
] as const)("a missing voice is looked for once on %s", async (platform, probes) => {
  const { commands, voice } = computer(platform, []);
  expect(await Promise.all([voice.readAloudAvailable(), voice.readAloudAvailable()])).toEqual([false, false]);
  await expect(voice.readAloud("Hello")).rejects.toThrow(
    "This computer has no text-to-speech voice Ostrel can use.",
  );
  expect(commands).toHaveLength(probes);
});

test("the real voice speaks up to 20,000 characters, counted before trimming", async () => {
  const voice = new SystemVoice();
  const speech = Buffer.from(await voice.readAloud("Hello there".padEnd(20_000)));
  expect(speech.toString("latin1", 8, 12)).toBe("WAVE");
  expect(speech.length).toBeGreaterThan(20_000);
  await expect(voice.readAloud("Hi".padEnd(20_001))).rejects.toThrow("That's too much text to read aloud.");
  await expect(voice.readAloud(7)).rejects.toThrow("That's too much text to read aloud.");
  await expect(voice.readAloud("  ")).rejects.toThrow("Nothing to read.");
});
