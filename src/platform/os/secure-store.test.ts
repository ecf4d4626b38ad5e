import { mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createSecureStore } from "./secure-store.ts";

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
