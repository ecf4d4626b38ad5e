import { expect, it } from "vitest";
import { manualNarration, speakerMode } from "./script.ts";
import type { ScriptSection } from "./script.ts";

it.each([
  [{ kind: "manual", voiceId: "v" } as const, "manual"],
  [{ kind: "transcription" } as const, "transcription"],
  [{ voiceId: "v" }, "voice"],
  [{ voiceId: "" }, "unset"],
  [undefined, "unset"],
])("a speaker %j is %s", (speaker, mode) => expect(speakerMode(speaker)).toBe(mode));

it("tells which lines a person still has to record or master", () => {
  const take = { id: "t", scriptText: "", recordedAt: "" };
  const section = (id: string, more: Partial<ScriptSection> = {}) => ({
    id,
    speakerId: "me",
    text: "",
    ...more,
  });
  const script = {
    title: "",
    speakers: [{ id: "me", name: "Me", kind: "manual" as const }],
    sections: [
      section("open"),
      section("lost", { audio: "gone.mp3", take }),
      section("attached", { audio: "a.mp3" }),
      section("taken", { audio: "a.mp3", take }),
      section("mastered", { audio: "a.mp3", take: { ...take, masteredAt: "now" } }),
      section("nobody's", { speakerId: "who" }),
    ],
  };
  const { manual, recorded, unmastered } = manualNarration({ script, exists: (path) => path === "a.mp3" });
  expect(manual).toEqual(script.sections.slice(0, 5));
  expect(recorded).toEqual(script.sections.slice(2, 5));
  expect(unmastered).toEqual([script.sections[3]]);
});
