import { expect, test, vi } from "vitest";
import { MAX_PASTED_BYTES } from "../../../src/shared/workspace/files.ts";

const files = { pathForFile: vi.fn(), importAssetPaths: vi.fn(), importAssetData: vi.fn() };
vi.stubGlobal("window", { api: { files } });
const { dropKind, fileNameForPaste, importDroppedMedia } = await import("./dropped-media.ts");

test.each([
  ["clip.MOV", "media"],
  [".mp3", "media"],
  ["notes.md", "reference"],
  ["film", null],
  ["film.", null],
  ["film.exe", null],
])("%j is dropped as %s", (name, kind) => {
  expect(dropKind(name)).toBe(kind);
});

test("data from the clipboard is named by its type", () => {
  const names = [
    { name: "", type: "image/png" },
    { name: "", type: "video/quicktime" },
    { name: "notes", type: "text/plain" },
    { name: "", type: "" },
  ].map(fileNameForPaste);
  expect(names).toEqual(["pasted.png", "pasted.mp4", "notes", "asset"]);
});

test("a file on disk is copied there, pasted bytes are sent up to a limit", async () => {
  const entry = { path: "assets/images/a.png" };
  files.pathForFile.mockResolvedValueOnce("/home/ada/a.png").mockResolvedValueOnce("/home/ada/a.pdf");
  files.importAssetPaths.mockResolvedValueOnce([entry]).mockResolvedValueOnce([]);
  expect(await importDroppedMedia(new File([], "a.png"))).toBe(entry);
  await expect(importDroppedMedia(new File([], "a.pdf"))).rejects.toThrow("Drop a photo, image, audio");

  files.pathForFile.mockResolvedValue(null);
  files.importAssetData.mockResolvedValue(entry);
  expect(await importDroppedMedia(new File([new Uint8Array([1, 2])], "", { type: "image/png" }))).toBe(entry);
  expect(files.importAssetData.mock.lastCall).toEqual(["pasted.png", new Uint8Array([1, 2])]);
  const large = { name: "", type: "video/mp4", size: MAX_PASTED_BYTES + 1 } as File; // has no bytes to read
  await expect(importDroppedMedia(large)).rejects.toThrow("That file is too large to paste.");
});
