import { setTimeout as wait } from "node:timers/promises";
import { startOstrel } from "./harness/index.ts";

/** Starts the app several times on one home, and prints the marks that it sets itself: the first start, then the fastest. */
export async function run(): Promise<void> {
  await using app = await startOstrel();
  const tables: string[] = [];
  for (let start = 0; start < 6; start += 1) {
    if (start > 0) await app.start();
    while (!app.output.includes("first-render")) await wait(20);
    await app.quit();
    tables.push(app.output.slice(app.output.indexOf("[startup]")).trim());
    app.output = "";
  }
  const [first, ...later] = tables;
  const end = (table: string) => Number(/first-render +(\d+) ms/.exec(table)![1]);
  const fastest = later.toSorted((a, b) => end(a) - end(b))[0];
  console.log(`The first start on a computer\n${first}\nLater starts (aim: 1500 ms)\n${fastest}`);
}
