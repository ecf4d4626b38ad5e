/** Searches on a thread of its own, which can be ended: some patterns take years on one line. */
import fs from "node:fs";
import path from "node:path";
import { parentPort, workerData } from "node:worker_threads";
import { readSmallText } from "../../text-files.ts";
import type { Search, SearchMatch } from "./search.ts";

const MOST_LINE_CHARS = 240;

function* matchesOf({ root, files, pattern }: Search): Generator<SearchMatch> {
  for (const file of files) {
    // The folder is the workspace's own, and the walk enters no linked one, so only the file itself can be a link.
    if (fs.lstatSync(path.join(root, file), { throwIfNoEntry: false })?.isSymbolicLink()) continue;
    const lines = readSmallText(path.join(root, file))?.split("\n") ?? [];
    for (const [index, line] of lines.entries()) {
      if (pattern.test(line)) yield { path: file, line: index + 1, text: line.slice(0, MOST_LINE_CHARS) };
    }
  }
}

const search = workerData as Search;
parentPort!.postMessage(matchesOf(search).take(search.mostMatches).toArray());
