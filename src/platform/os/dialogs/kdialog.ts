import type { FileFilter } from "../../contract.ts";
import type { Outcome } from "../program.ts";
import { choice, type DialogProgram } from "./program.ts";

export const kdialog: DialogProgram = {
  asksToReplace: async () => true,

  async open({ title, kind, multiple, filters, defaultPath = "." }, run) {
    const args = title ? ["--title", title] : [];
    if (kind === "folder") args.push("--getexistingdirectory", defaultPath);
    else {
      if (multiple) args.push("--multiple", "--separate-output");
      args.push("--getopenfilename", defaultPath, patterns(filters));
    }
    return choice(await run("kdialog", args))?.split("\n") ?? null;
  },

  async save({ title, filters, defaultPath = "." }, run) {
    const args = title ? ["--title", title] : [];
    return choice(await run("kdialog", [...args, "--getsavefilename", defaultPath, patterns(filters)]));
  },

  async message({ kind, message, detail, buttons, cancel }, run) {
    const text = `<qt><b>${asText(message)}</b>${detail ? `<br><br>${asText(detail)}` : ""}</qt>`;
    const others = buttons.filter((_, index) => index !== cancel);
    if (others.length === 0) {
      const box = { info: "--msgbox", question: "--msgbox", warning: "--sorry", error: "--error" }[kind];
      pressed(await run("kdialog", ["--title", "Ostrel", box, text, "--ok-label", buttons[cancel]!]));
      return cancel;
    }
    if (others.length > 2) {
      const rows = others.flatMap((label) => [String(buttons.indexOf(label)), label]);
      return Number(choice(await run("kdialog", ["--title", "Ostrel", "--menu", text, ...rows])) ?? cancel);
    }
    const labels = ["--yes-label", others[0]!, "--no-label", others[1] ?? buttons[cancel]!];
    if (others.length === 2) labels.push("--cancel-label", buttons[cancel]!);
    const box = (kind === "warning" ? "--warning" : "--") + (others.length === 2 ? "yesnocancel" : "yesno");
    const chosen = others[pressed(await run("kdialog", ["--title", "Ostrel", box, text, ...labels]))];
    return chosen === undefined ? cancel : buttons.indexOf(chosen);
  },
};

/** The number of the button in a message. Closing it counts as the third, however many there are. */
function pressed({ code, errors }: Outcome): number {
  if (code === null || code > 2) throw new Error(`The dialog couldn't be shown. ${errors.trim()}`.trim());
  return code;
}

const patterns = (filters: FileFilter[] = []) =>
  filters
    .map(
      ({ name, extensions }) =>
        `${name.replace(/[()|]/g, " ")} (${extensions.map((it) => `*.${it}`).join(" ")})`,
    )
    .join("|") || "*";

const asText = (text: string) =>
  text
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;")
    .replaceAll("\n", "<br>")
    .replaceAll("\\", "&#92;");
