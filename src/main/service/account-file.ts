import { mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { desktop } from "./desktop.ts";

/** A sign-in as it is stored. */
export interface Account {
  /** What the service issued; every signed-in request carries it. */
  key: string;
  email: string;
  /** The service that issued the key. No other ever gets it. */
  serviceUrl: string;
  /** The service's view, once it has answered. */
  needsTerms?: boolean;
  /** The version that the service asks for. */
  termsVersion?: string;
}

const file = () => path.join(desktop().app.path("userData"), "account.json");

/** Null when there is none, and when it can't be read or unsealed. */
export async function readAccountFile(): Promise<Account | null> {
  try {
    const { cipher } = JSON.parse(await readFile(file(), "utf8"));
    return JSON.parse(await desktop().secureStore.decrypt(Buffer.from(cipher, "base64")));
  } catch {
    return null;
  }
}

/** Null deletes the file. */
export async function writeAccountFile(account: Account | null): Promise<void> {
  if (!account) return rm(file(), { force: true });
  const { secureStore } = desktop();
  if (!(await secureStore.available()))
    throw new Error("Secure storage isn't available on this computer, so Ostrel can't keep you signed in.");
  const cipher = Buffer.from(await secureStore.encrypt(JSON.stringify(account))).toString("base64");
  await mkdir(path.dirname(file()), { recursive: true });
  await writeFile(`${file()}.tmp`, JSON.stringify({ cipher }), { mode: 0o600 });
  await rename(`${file()}.tmp`, file());
}
