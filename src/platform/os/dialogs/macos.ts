import { basename, dirname } from "node:path";
import { choice, type DialogProgram, type Run } from "./program.ts";

/** One script shows every dialog. Its argument is the question as JSON, so no text becomes part of the script. */
const SCRIPT = `
function run([question]) {
  const { dialog, title, folder, name, types, multiple, text, detail, look, buttons, cancel } = JSON.parse(question);
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  app.activate();
  const where = { ...(title && { withPrompt: title }), ...(folder && { defaultLocation: Path(folder) }) };
  const paths = (chosen) => [chosen].flat().map(String);
  try {
    if (dialog === "folder") return JSON.stringify(paths(app.chooseFolder({ ...where, multipleSelectionsAllowed: multiple })));
    if (dialog === "files") return JSON.stringify(paths(app.chooseFile({ ...where, ...(types && { ofType: types }), multipleSelectionsAllowed: multiple })));
    if (dialog === "save") return JSON.stringify(paths(app.chooseFileName({ ...where, ...(name && { defaultName: name }) })));
    if (buttons.length > 3) {
      const [label] = app.chooseFromList(buttons, { withTitle: text, withPrompt: detail || text }) || [];
      return JSON.stringify(label === undefined ? null : buttons.indexOf(label));
    }
    const { buttonReturned } = app.displayAlert(text, {
      message: detail, as: look, buttons: [...buttons].reverse(), defaultButton: buttons[0],
      ...(buttons.length > 1 && { cancelButton: buttons[cancel] }),
    });
    return JSON.stringify(buttons.indexOf(buttonReturned));
  } catch (error) {
    if (error.errorNumber === -128) return "null"; // cancelled
    throw error;
  }
}`;

export const macos: DialogProgram = {
  asksToReplace: async () => true,

  open({ title, kind, multiple = false, filters, defaultPath }, run) {
    const types = filters?.flatMap((filter) => filter.extensions);
    return ask(run, { dialog: kind, title, folder: defaultPath, types, multiple });
  },

  async save({ title, defaultPath }, run) {
    const place = defaultPath && { folder: dirname(defaultPath), name: basename(defaultPath) };
    const paths = await ask<string[] | null>(run, { dialog: "save", title, ...(place || {}) });
    return paths?.[0] ?? null;
  },

  async message({ kind, message, detail, buttons, cancel }, run) {
    const look = { info: "informational", question: "informational", warning: "warning", error: "critical" }[
      kind
    ];
    return (await ask<number | null>(run, { text: message, detail, look, buttons, cancel })) ?? cancel;
  },
};

async function ask<Answer>(run: Run, question: object): Promise<Answer> {
  const outcome = await run("osascript", ["-l", "JavaScript", "-e", SCRIPT, JSON.stringify(question)]);
  return JSON.parse(choice({ ...outcome, code: outcome.code === 0 ? 0 : null })!);
}
