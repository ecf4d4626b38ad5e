/**
 * Tests of pages: the built page in the real browser, with a scripted process behind it.
 *
 *     const page = await openPage({ answers: workspaceAnswers({ "videos:list": () => [] }) });
 *     await page.getByRole("button", { name: "New video…" }).click();
 *     page.bridge.push("workspace:changed", change);
 *     expect(page.bridge.requests("videos:create")).toEqual([[{ title: "Launch" }]]);
 */
export { appAnswers, workspaceAnswers } from "./answers.ts";
export type { Answers } from "./bridge.ts";
export { account, updates, video, workflow, workspace } from "./fixtures.ts";
export { openPage, type OpenPageOptions, type TestPage } from "./page.ts";
export { touch } from "./touch.ts";
