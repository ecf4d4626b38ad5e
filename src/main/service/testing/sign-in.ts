import { appState } from "../../workspace/index.ts";
import { openService, verifyCode } from "../index.ts";

/** Signs this process in at the local service that `OSTREL_SERVICE_URL` names, with `folder` for the user's data. */
export async function signIn(
  service: { accounts: { sendCode(email: string): string } },
  folder: string,
): Promise<void> {
  appState.open(folder, () => {});
  const ignore = () => () => {};
  openService({
    app: {
      packaged: false,
      path: () => folder,
      handleLinks: async () => {},
      onOpenUrl: ignore,
      onSecondStart: ignore,
    },
    windows: { focused: () => undefined, all: () => [] },
    secureStore: {
      available: async () => true,
      encrypt: async (text) => Buffer.from(text),
      decrypt: async (bytes) => Buffer.from(bytes).toString(),
    },
    opener: { openUrl: async () => {} },
  });
  await verifyCode("ada@example.com", service.accounts.sendCode("ada@example.com"));
}
