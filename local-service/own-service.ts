import { once } from "node:events";
import { cp, readFile } from "node:fs/promises";
import { connect } from "node:net";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { settingsFolder } from "../src/platform/os/app/folders.ts";
import { LocalService } from "./index.ts";

const ACCOUNTS = join(settingsFolder(), "ostrel-local-service", "accounts.json");

/** Starts the service of the person who runs this, on the port where they signed in last, or the next free one. */
export async function startOwnService(accountsFile = ACCOUNTS): Promise<LocalService> {
  // The file used to be in the project's folder, which others can share.
  const former = join(import.meta.dirname, "../build/local-service-accounts.json");
  await cp(former, accountsFile, { force: false }).catch(() => {});

  const service = new LocalService(accountsFile);
  const { kept } = service.accounts;
  while (!(await startOn(kept.port, service))) kept.port++;
  console.log(`[local-service] ${service.url}`);
  return service;
}

/** Returns false when another program has the port. */
async function startOn(port: number, service: LocalService): Promise<boolean> {
  // "localhost" is this address too, though the service doesn't listen on it.
  if (await answers(port, "::1")) return false;
  try {
    await service.start(port);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EADDRINUSE") return false;
    throw error;
  }
}

async function answers(port: number, host: string): Promise<boolean> {
  const socket = connect(port, host);
  try {
    await once(socket, "connect");
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}

// `node local-service/own-service.ts`; with `--update 9.9.9 <file>` it also offers that file as an update.
if (import.meta.main) {
  const { values, positionals } = parseArgs({
    options: { update: { type: "string" } },
    allowPositionals: true,
  });
  const service = await startOwnService();
  // An app that has started it hears the address, and takes it along however it ends.
  process.send?.(service.url);
  process.once("disconnect", () => process.exit());
  if (values.update && positionals[0])
    service.publish({ version: values.update, file: await readFile(positionals[0]) });
}
