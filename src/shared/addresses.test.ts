import { expect, test } from "vitest";
import { atVersion, loadable, ownAddress, stageAddress } from "./addresses.ts";

const app = { host: "app-k3y.localhost" };
const stage = { host: "stage-7-k3y.localhost" };

test.each([
  [
    "qx-media://0a-1b/assets/a%20%23.png?v=2#t=1",
    app,
    "http://media-k3y.localhost/~qx-media/0a-1b/assets/a%20%23.png?v=2#t=1",
  ],
  ["qx-media://0a-1b/", stage, "http://stage-7-k3y.localhost/~qx-media/0a-1b/"],
  ["qx-render://T0ken/1.jpg", stage, "http://stage-7-k3y.localhost/~qx-render/T0ken/1.jpg"],
  ["qx-stage://app/matting.html?token=1", app, "http://stage-0-k3y.localhost/matting.html?token=1"],
  ["qx-stage://app/matting-io/1/next", stage, "http://stage-7-k3y.localhost/matting-io/1/next"],
])("%s has a loadable form on %o, and comes back from it", (own, page, expected) => {
  expect(loadable(own, page)).toBe(expected);
  expect(ownAddress(expected)).toBe(own);
  expect(ownAddress(atVersion(atVersion(expected, 2), 13))).toBe(own);
});

test("an address that a component has put into another one counts by itself", () => {
  const [folder, file] = ["components/", "assets/a.png"].map((path) =>
    loadable(`qx-media://1/${path}`, stage),
  );
  expect(ownAddress(folder! + file!)).toBe("qx-media://1/assets/a.png");
});

test("leaves alone what is no address of the app, and every address outside its pages", () => {
  for (const other of [
    "https://example.com/~qx-media/a",
    "data:,qx-media://",
    "assets/a.png",
    "http://app-k3y.localhost/index.html",
  ]) {
    expect(loadable(other, app)).toBe(other);
    expect(ownAddress(other)).toBe(other);
  }
  expect(loadable("qx-media://1/a.png", { host: "localhost:5173" })).toBe("qx-media://1/a.png");
  expect(loadable("qx-media://1/a.png")).toBe("qx-media://1/a.png");
});

test("a stage frame gets a host of its own", () => {
  expect(stageAddress(3, "/stage.html?x=1", app)).toBe("http://stage-3-k3y.localhost/stage.html?x=1");
});
