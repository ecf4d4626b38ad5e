import { mkdtempSync, readdirSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { AsyncEntry } from "@napi-rs/keyring";
import { expect, test, vi } from "vitest";
import { createSecureStore } from "./secure-store.ts";

vi.mock("@napi-rs/keyring", { spy: true });

test.runIf(process.platform === "linux")(
  "without a key store only development copies keep a key",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "desk-store-"));
    const said = vi.spyOn(console, "warn").mockImplementation(() => {});
    vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", `unix:path=${folder}/none`);
    try {
      const start = (packaged: boolean) => createSecureStore({ name: "Trial", packaged, path: () => folder });
      expect(await start(true).available()).toBe(false);
      await expect(start(true).encrypt("key")).rejects.toThrow("isn't available");

      const sealed = await start(false).encrypt("schlüssel");
      expect(statSync(join(folder, "secure-store.key")).mode & 0o777).toBe(0o600);
      expect(await start(false).decrypt(sealed)).toBe("schlüssel");
      sealed[sealed.length - 1]! ^= 1;
      await expect(start(false).decrypt(sealed)).rejects.toThrow();
      expect(said).toHaveBeenCalledTimes(1);
    } finally {
      vi.unstubAllEnvs();
      said.mockRestore();
      rmSync(folder, { recursive: true, force: true });
    }
  },
);

test("a locked key store is asked again, and its key not replaced", async () => {
  const folder = mkdtempSync(join(tmpdir(), "desk-store-"));
  const locked = Object.assign(new Error("unlock prompt was dismissed"), { code: "NoStorageAccess" });
  const getPassword = vi
    .fn()
    .mockRejectedValueOnce(locked)
    .mockResolvedValue(Buffer.alloc(32, 7).toString("base64"));
  vi.mocked(AsyncEntry).mockImplementation(function () {
    return { getPassword } as unknown as AsyncEntry;
  });
  try {
    const start = () => createSecureStore({ name: "Trial", packaged: false, path: () => folder });
    const store = start();
    await expect(store.encrypt("key")).rejects.toThrow("isn't available");
    expect(await start().decrypt(await store.encrypt("key"))).toBe("key");
    expect(readdirSync(folder)).toEqual([]);
  } finally {
    vi.mocked(AsyncEntry).mockRestore();
    rmSync(folder, { recursive: true, force: true });
  }
});
