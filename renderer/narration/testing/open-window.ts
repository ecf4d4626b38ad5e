import type { NarrationSnapshot } from "../../../src/shared/narration/session.ts";
import { openPage, workspaceAnswers, type OpenPageOptions } from "../../testing/index.ts";
import { fakeDevices } from "./fake-devices.ts";
import { sound } from "./fixtures.ts";

/** Opens the narration window on fake devices, with a scripted process that stores the options. */
export async function openWindow(first: NarrationSnapshot, { answers, ...options }: OpenPageOptions = {}) {
  let current = first;
  const page = await openPage({
    hash: "narration&slug=trip",
    size: { width: 1280, height: 860 },
    switches: [...fakeDevices(), "--use-fake-ui-for-media-stream"],
    files: Object.fromEntries(
      first.steps.map((step) => [`${step.sectionId}.wav`, sound(step.durationSeconds ?? 1)]),
    ),
    answers: workspaceAnswers({
      "narration:snapshot": () => current,
      "narration:mediaAccess": () => "granted",
      "narration:setOptions": (_slug, patch) => {
        const { session } = current;
        current = { ...current, session: { ...session, options: { ...session.options, ...patch } } };
      },
      ...answers,
    }),
    ...options,
  });
  return Object.assign(page, {
    button: (name: string | RegExp) => page.getByRole("button", { name, exact: true }),
    menuItem: (name: string) => page.getByRole("menuitem", { name }),
    /** Resolves when the page shows a text. */
    shows: (text: string | RegExp) =>
      page.getByText(text, { exact: true }).filter({ visible: true }).first().waitFor(),
    /** The narration has changed elsewhere. */
    async change(next: NarrationSnapshot) {
      current = next;
      await page.bridge.push("narration:changed", { slug: "trip" });
      await page.bridge.settled();
    },
  });
}
