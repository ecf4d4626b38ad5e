import { parentPort } from "node:worker_threads";
import { errorText } from "../../../shared/base/errors.ts";
import { runDiffJob, type DiffJob } from "./diff.ts";

parentPort!.on("message", ({ id, job }: { id: number; job: DiffJob }) => {
  try {
    parentPort!.postMessage({ id, result: runDiffJob(job) });
  } catch (error) {
    parentPort!.postMessage({ id, error: errorText(error) });
  }
});
