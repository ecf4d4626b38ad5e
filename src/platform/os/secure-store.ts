import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { AsyncEntry } from "@napi-rs/keyring";
import type { App, SecureStore } from "../contract.ts";

const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

type StoreApp = Pick<App, "name" | "packaged" | "path">;

/**
 * Texts are sealed with a random key that stays in the system's key store. Sealed bytes are the nonce, the
 * authentication tag and the cipher text.
 */
export function createSecureStore(app: StoreApp): SecureStore {
  let known: Promise<Buffer> | undefined;
  const key = () =>
    (known ??= findKey(app).catch((error) => {
      known = undefined; // a locked key store may be unlocked by the next time
      throw new Error("Secure storage isn't available on this computer.", { cause: error });
    }));

  return {
    available: () =>
      key().then(
        () => true,
        () => false,
      ),
    async encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv("aes-256-gcm", await key(), nonce);
      const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), sealed]);
    },
    async decrypt(bytes) {
      const tagEnd = NONCE_BYTES + TAG_BYTES;
      const decipher = createDecipheriv("aes-256-gcm", await key(), bytes.subarray(0, NONCE_BYTES), {
        authTagLength: TAG_BYTES,
      });
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, tagEnd));
      return Buffer.concat([decipher.update(bytes.subarray(tagEnd)), decipher.final()]).toString("utf8");
    },
  };
}

async function findKey(app: StoreApp): Promise<Buffer> {
  const file = join(app.path("userData"), "secure-store.key");
  if (!app.packaged) {
    const kept = await readFile(file).catch(() => undefined);
    if (kept?.length === KEY_BYTES) return kept;
  }
  try {
    return await keyOfSystem(app);
  } catch (error) {
    if (app.packaged || error instanceof KeyLocked) throw error;
    const key = randomBytes(KEY_BYTES);
    await mkdir(app.path("userData"), { recursive: true, mode: 0o700 });
    await writeFile(file, key, { mode: 0o600 });
    console.warn(`This computer has no key store: this development copy keeps its key in ${file}.`);
    return key;
  }
}

/** The system has the key, in a store that is locked. Another key would leave what was sealed before unreadable. */
class KeyLocked extends Error {}

async function keyOfSystem(app: StoreApp): Promise<Buffer> {
  const account = app.packaged ? "secure-store" : "secure-store (Dev)";
  // Without a store named, Linux would fall back to one that forgets everything at the next restart.
  const entry = new AsyncEntry(app.name, account, { linux: { store: "secret-service" } });
  const password = await entry.getPassword().catch((error) => {
    throw error.code === "NoStorageAccess" ? new KeyLocked(error.message) : error;
  });
  const kept = Buffer.from(password ?? "", "base64");
  if (kept.length === KEY_BYTES) return kept;
  const key = randomBytes(KEY_BYTES);
  await entry.setPassword(key.toString("base64"));
  return key;
}
