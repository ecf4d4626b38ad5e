import { createApi } from "../../../../src/shared/bridge/index.ts";

const api = createApi({
  platform: "linux",
  request: () => Promise.reject(new Error("The gallery has no process behind it.")),
  on: () => () => {},
  pathForFile: () => Promise.resolve(null),
});
Object.assign(window, { api });
