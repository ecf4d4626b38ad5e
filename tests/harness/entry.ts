/**
 * Starts the app for a test: the same app, on a desktop whose person and surroundings the test plays. Both talk
 * over the channel that Node opens between a process and the one that started it.
 */
import "../../src/main/bootstrap.ts";
import { launch, prepareDesktop } from "../../src/main/launch.ts";
import type { MenuItem } from "../../src/platform/contract.ts";
import { errorText } from "../../src/shared/base/errors.ts";
import type { AppControls, AskedDialog, FromApp, StartOptions, ToApp } from "./messages.ts";

const { pages, switches = [] }: StartOptions = JSON.parse(process.env.OSTREL_TEST ?? "{}");
const tell = (message: FromApp) => process.send?.(message);

const answers: ((answer: unknown) => void)[] = [];

const desktop = await prepareDesktop({
  entry: import.meta.filename,
  ...(pages && { pages }),
  tests: {
    headless: true,
    browserSwitches: ["--screen-info={1600x1000}", ...switches],
    openedOutside: (outside) => tell({ outside }),
    answerDialog(kind, asked) {
      const { parent: _window, ...options } = asked as AskedDialog["options"];
      return new Promise((resolve) => tell({ dialog: { kind, options }, id: answers.push(resolve) - 1 }));
    },
  },
});

if (process.platform === "win32") {
  // Windows keeps both for the person who runs the tests, whatever home the app has.
  desktop.app.handleLinks = async () => {};
  desktop.recentDocuments.set = () => {};
}

desktop.windows.onOpened(() => tell("window opened"));

let template: MenuItem[] = [];
const setMenu = desktop.menu.set.bind(desktop.menu);
desktop.menu.set = (items) => setMenu((template = items));

function itemsAt(path: string[]): MenuItem[] {
  return path.reduce((items, label) => items.find((item) => item.label === label)?.submenu ?? [], template);
}

const controls: AppControls = {
  menu: (path) =>
    itemsAt(path).flatMap(({ label, detail, enabled = true }) => (label ? [{ label, detail, enabled }] : [])),
  chooseMenuItem: (path) => desktop.menu.choose(path),
  windowCount: () => desktop.windows.all().length,
};

process.on("message", (message: ToApp) => {
  if (message === "quit") return void desktop.app.quit();
  if ("answer" in message) return answers[message.id]!(message.answer);
  const { call, id, path } = message;
  try {
    tell({ id, result: controls[call](path) });
  } catch (error) {
    tell({ id, result: undefined, error: errorText(error) });
  }
});
// The test has gone, and with it everybody who could use this app.
process.on("disconnect", () => void desktop.app.quit());

await launch(desktop);
