import { describe, expect, it } from "vitest";
import { componentFileFor, findMedia, patchMedia } from "./storyboard.ts";
import type { MediaItem, Scene, Storyboard } from "./storyboard.ts";

describe("the component file of a media item", () => {
  const componentPaths = ["components/Title.tsx", "components/TitleCard.tsx", "components/LowerThird.tsx"];
  const item = (title: string, more: Partial<MediaItem> = {}): MediaItem => ({
    id: "1",
    kind: "component",
    title,
    detail: "",
    ...more,
  });
  const cases: [string, MediaItem, string | null][] = [
    ["its path", item("x", { path: "videos/a/Chart.jsx" }), "videos/a/Chart.jsx"],
    ["the longest name in its title", item("Title card, animated"), "components/TitleCard.tsx"],
    ["a name whatever its case, blanks and signs", item("lower-THIRD"), "components/LowerThird.tsx"],
    [
      "a name in its detail when the title has no letters",
      item("…", { detail: "A lower third" }),
      componentPaths[2]!,
    ],
    ["nothing when no name fits", item("Chart", { detail: "like the title card" }), null],
    ["nothing for other kinds", item("Title", { kind: "image" }), null],
  ];
  it.each(cases)("is %s", (_, asset, path) => {
    expect(componentFileFor({ asset, scene: null, componentPaths })).toBe(path);
  });

  it("is looked for among the scene's own first, if they still exist", () => {
    const find = (components: string[]) =>
      componentFileFor({ asset: item("Title card"), scene: { components }, componentPaths });
    expect(find(["components/Title.tsx"])).toBe("components/Title.tsx");
    expect(find(["gone/TitleCardTitle.tsx"])).toBe("components/TitleCard.tsx");
  });
});

it("patches every item of an id and leaves the board it was given", () => {
  const item: MediaItem = { id: "m", kind: "music", title: "Bed", detail: "" };
  const scene = { id: "s", assets: [item] } as unknown as Scene;
  const board: Storyboard = {
    media: [{ ...item, id: "other" }],
    scenes: [{ ...scene, assets: undefined }, scene],
  };
  const patched = patchMedia(board, "m", { path: "a.mp3" });
  expect(findMedia(patched, "m")).toMatchObject({ asset: { path: "a.mp3", title: "Bed" }, sceneNumber: 2 });
  expect(findMedia(patched, "other")).toEqual({ asset: board.media![0], scene: null, sceneNumber: null });
  expect(findMedia(board, "m")?.asset).toBe(item);
});
