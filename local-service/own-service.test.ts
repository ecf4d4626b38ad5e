/*
 * Runs two services against each other: the stored port is taken by the first, so the second has
 * to move up. The accounts file keeps the old port until a key is issued, which saves the new one.
 */
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { expect, test } from "vitest";
import { Accounts } from "./accounts.ts";
import { startLocalService, type LocalService } from "./index.ts";
import { startOwnService } from "./own-service.ts";

const portOf = ({ url }: LocalService) => Number(new URL(url).port);

test("where another service has the port, one's own takes the next and stays there after a sign-in", async () => {
  using folder = fs.mkdtempDisposableSync(path.join(os.tmpdir(), "ostrel-service-"));
  const accountsFile = path.join(folder.path, "accounts.json");
  const storedPort = () => new Accounts(accountsFile).kept.port;
  // Disposal runs backwards, so both services close before the folder with the accounts file goes.
  await using other = await startLocalService();
  fs.writeFileSync(accountsFile, JSON.stringify({ port: portOf(other) }));

  await using own = await startOwnService(accountsFile);
  expect(portOf(own)).toBeGreaterThan(portOf(other));
  expect(storedPort()).toBe(portOf(other));
  own.accounts.issueKey("ann@example.com");
  expect(storedPort()).toBe(portOf(own));
});
