import { expect, test } from "vitest";
import type { PendingReview } from "../../../src/shared/assistant/reviews.ts";
import type { Script } from "../../../src/shared/workspace/script.ts";
import { openPage, workspace, workspaceAnswers, type Answers } from "../../testing/index.ts";

const SCRIPT = "videos/trip/script.json";
const review = (path: string) => ({ path }) as PendingReview;

/** The page of `workspace.fixture.tsx` over a script that it can read and write. */
async function openWorkspacePage(answers: Answers = {}, { clock = false } = {}) {
  let script: Script = { title: "Trip", speakers: [], sections: [] };
  const page = await openPage({
    module: "shell/workspace/workspace.fixture.tsx",
    clock,
    answers: workspaceAnswers({
      "files:assets": () => [],
      "videos:getScript": () => script,
      "videos:saveScript": (_slug, saved) => ({ written: true, stored: (script = saved) }),
      ...answers,
    }),
  });
  const change = (...paths: string[]) => page.bridge.push("workspace:changed", { paths, source: "outside" });
  const saved = () => page.bridge.requests("videos:saveScript").map(([, { title }]) => title);
  return {
    page,
    change,
    saved,
    title: page.getByLabel("Title"),
    write: (title: string) => void (script = { ...script, title }),
  };
}

test("two changes in one drawing are both heard", async () => {
  const { page } = await openWorkspacePage();
  await page.evaluate(() => {
    window.changes = [];
    for (const path of ["a.png", "b.png"]) {
      window.scriptedPush("workspace:changed", { paths: [path], source: "outside" });
    }
  });
  expect(await page.evaluate(() => window.changes)).toEqual([["a.png"], ["b.png"]]);
});

test("only the newest answers count", async () => {
  const { page, change } = await openWorkspacePage();
  const reviews = page.bridge.hold("reviews:list");
  const files = page.bridge.hold("files:assets");
  await change("components/a.tsx");
  const older = [await reviews(), await files()] as const;
  await change(); // may be anything
  const newer = [await reviews(), await files()] as const;
  await page.getByText("Reviews: …").waitFor();

  newer[0].answer([review("new")]);
  newer[1].fail("The folder is gone.");
  await page.getByText("Reviews: new", { exact: true }).waitFor();
  await page.getByText("Files: The folder is gone.", { exact: true }).waitFor();
  older[0].answer([review("old")]);
  older[1].answer([]);
  await change("assets/b.png"); // has no reviews
  await files();
  expect(await page.getByText("Reviews: new", { exact: true }).isVisible()).toBe(true);
  await page.getByText("Files: …The folder is gone.", { exact: true }).waitFor();
});

test("what is edited is saved when its screen goes away, and when the process asks", async () => {
  const { page, saved, title } = await openWorkspacePage({}, { clock: true });
  await title.fill("Left");
  await page.getByRole("button", { name: "Script" }).click();
  await expect.poll(saved).toEqual(["Left"]);
  await page.getByRole("button", { name: "Script" }).click();
  await expect.poll(() => title.inputValue()).toBe("Left");

  await title.fill("Asked");
  const ask = () =>
    page.evaluate(() => {
      const saves: Promise<unknown>[] = [];
      dispatchEvent(new CustomEvent("ostrel:save-now", { detail: saves }));
      return Promise.all(saves).then(() => saves.length);
    });
  expect(await ask()).toBe(1);
  expect(saved()).toEqual(["Left", "Asked"]);
  expect(await ask()).toBe(0);

  await title.fill("Too late");
  await page.bridge.push("workspace:opened", workspace("Other"));
  await page.getByRole("button", { name: "Script" }).click();
  await page.clock.runFor(5000);
  await page.bridge.settled();
  expect(saved()).toHaveLength(2);
});

test("a save that fails says so and keeps the text; a change from outside is taken over", async () => {
  let isFull = true;
  const { page, change, title, write } = await openWorkspacePage({
    "videos:saveScript": (_slug, stored) => {
      if (isFull) throw new Error("The disk is full.");
      return { written: true, stored };
    },
  });
  await title.fill("Kept");
  await page.getByText("The disk is full.").waitFor();
  expect(await title.inputValue()).toBe("Kept");
  isFull = false;
  await page.getByRole("button", { name: "Try again" }).click();
  await page.getByText("The disk is full.").waitFor({ state: "detached" });

  write("Theirs");
  await change(SCRIPT);
  await expect.poll(() => title.inputValue()).toBe("Theirs");
});
