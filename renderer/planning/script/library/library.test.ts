import { afterEach, expect, test, vi } from "vitest";
import type { VoicePage, VoiceQuery } from "../../../../src/shared/voices.ts";
import { formatCount, formatLibraryAge, previewSrc, voiceFlag } from "./voice-facts.ts";
import { VoiceLibrary } from "./voice-library.ts";

const asked = vi.hoisted(() => [] as ({ query: VoiceQuery } & PromiseWithResolvers<VoicePage>)[]);
vi.mock("../../../api.ts", async (original) => ({
  ...(await original()),
  api: {
    workspace: { onChanged() {} },
    voice: {
      browse: (query: VoiceQuery) =>
        asked[asked.push({ query, ...Promise.withResolvers<VoicePage>() }) - 1]!.promise,
    },
  },
}));
afterEach(() => void vi.useRealTimers());

test("the facts of a row", () => {
  expect([999, 1150, 1250, 999_999, 2_000_000].map(formatCount)).toEqual([
    "999",
    "1.2K",
    "1.3K",
    "1000K",
    "2M",
  ]);
  expect([10, 400, 600].map((days) => formatLibraryAge(1, days * 86_400_000))).toEqual(["10d", "1y", "2y"]);
  const voice = {
    voiceId: "v",
    name: "V",
    previewUrl: "own",
    verifiedLanguages: [{ language: "en", accent: "Indian", previewUrl: "indian" }],
  };
  expect([undefined, "indian", "irish"].map((accent) => previewSrc(voice, accent))).toEqual([
    "own",
    "indian",
    "own",
  ]);
  expect(
    [{ accent: "Scottish" }, { language: "FR" }, { language: "xx" }].map((facts) =>
      voiceFlag({ ...voice, ...facts }),
    ),
  ).toEqual(["🏴󠁧󠁢󠁳󠁣󠁴󠁿", "🇫🇷", undefined]);
});

test("a search waits for the last letter, only the newest answer counts, and the account pages by token", async () => {
  vi.useFakeTimers();
  const library = new VoiceLibrary();
  const answer = (index: number, ids: string[]) => {
    asked.at(index)!.resolve({
      voices: ids.map((id) => ({ voiceId: id, name: id })),
      hasMore: true,
      totalCount: 9,
      nextPageToken: "next",
    });
    return vi.advanceTimersByTimeAsync(0);
  };
  const listed = () => library.state.voices.map(({ name }) => name).join("");

  library.setFilters({ language: "en", accent: "british" });
  library.setFilters({ language: "fr" });
  for (const typed of ["w", "wa", "warm "]) {
    library.type(typed);
    await vi.advanceTimersByTimeAsync(249);
  }
  await vi.advanceTimersByTimeAsync(1);
  expect(asked.slice(2).map(({ query }) => query)).toEqual([
    { scope: "library", search: "warm", language: "fr", sort: "trending", page: 0, pageSize: 30 },
  ]);

  library.setScope("mine");
  await answer(-1, ["a", "b"]);
  await answer(-2, ["x"]);
  void library.browse(library.state.next);
  expect(asked.at(-1)!.query).toEqual({
    scope: "mine",
    search: "warm",
    language: "fr",
    page: 1,
    pageSize: 30,
    nextPageToken: "next",
  });
  await answer(-1, ["b", "c"]);
  expect(listed()).toBe("abc");

  const more = library.browse(library.state.next);
  asked.at(-1)!.reject(new Error("Busy."));
  await more;
  expect([listed(), library.state.error, library.state.next]).toEqual(["abc", "Busy.", undefined]);
});
