import "../src/main/bootstrap.ts";
import { fileURLToPath } from "node:url";
import { launch, prepareDesktop } from "../src/main/launch.ts";
import type { Desktop } from "../src/platform/contract.ts";

// The app as `npm start` runs it: with a local service, unless another one is named. The service starts when this is
// certain to be the person's only running app, so it never meets another one of theirs on its port.
const desktop = await prepareDesktop({ entry: import.meta.filename });
const [url] = await Promise.all([
  process.env.OSTREL_SERVICE_URL || startService(desktop),
  import("../src/main/app.ts"), // Loads meanwhile.
]);
process.env.OSTREL_SERVICE_URL = url;
await launch(desktop);

/** Returns the service's address. It never does when Ctrl+C comes before: then the app doesn't go on to open. */
function startService({ app }: Desktop): Promise<string> {
  const script = fileURLToPath(new URL("../local-service/own-service.ts", import.meta.url));
  const service = app.spawn(process.execPath, [script], { stdio: ["ignore", "inherit", "inherit", "ipc"] });
  let isEnding = false;
  app.onQuit(() => void (isEnding = true));
  return new Promise((resolve, reject) => {
    service.once("message", (address) => isEnding || resolve(String(address)));
    service.once("exit", () => isEnding || reject(new Error("The local service doesn't start.")));
  });
}
