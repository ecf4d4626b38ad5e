import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { expect, test } from "vitest";
import { alignmentFromWords, alignmentPathFor } from "../../shared/transcript.ts";
import { spokenKey } from "../../shared/workspace/script.ts";
import { Workspace } from "../workspace/index.ts";
import { outdatedNarration } from "./outdated-narration.ts";

const NEW = { audio: "assets/audio/demo-a-2.mp3", text: "Low tide comes at seven." };

test.each([
  ["the section has a new sound", [NEW], "still has the earlier “Low tide comes at six.”"],
  ["the section has no sound yet", [{ audio: undefined }], "still has the earlier “Low tide comes at six.”"],
  [
    "the section has other words",
    [{ text: "Low tide comes at seven.", spoken: spokenKey("Low tide comes at six.", undefined) }],
    "still has the earlier “Low tide comes at six.”",
  ],
  ["the section has gone", [], "still has the earlier “Low tide comes at six.”"],
  ["a section has been added", [{}, NEW], "lacks “Low tide comes at seven.”"],
  ["the added section isn't narrated yet", [{}, { audio: undefined }], undefined],
  ["the film is silent", [NEW], undefined, "assets/audio/music.mp3"],
])(
  "tells what of the narration a film lacks when %s",
  (_, sections, message, film = "assets/audio/demo-a.mp3") => {
    const root = fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-film-"));
    using cleanUp = new DisposableStack();
    const workspace = cleanUp.adopt(Workspace.init(root), (opened) => {
      opened.close();
      fs.rmSync(root, { recursive: true });
    });
    const { slug } = workspace.createVideo({ title: "Demo", description: "A test" });
    const before = { speakerId: "ada", text: "Low tide comes at six.", audio: "assets/audio/demo-a.mp3" };
    workspace.saveScript(slug, {
      title: "Demo",
      speakers: [],
      sections: sections.map((section, index) => ({ id: `s${index}`, ...before, ...section })),
    });
    for (const { audio, text } of [before, NEW]) {
      const words = text.split(" ").map((word, index) => ({ text: word, start: index, end: index + 1 }));
      workspace.writeText(alignmentPathFor({ audio }), JSON.stringify(alignmentFromWords(words)));
    }
    // The film plays the sound through a component of its own.
    workspace.writeText("videos/demo/video.json", `["../../components/Voice.tsx"]`);
    workspace.writeText("components/Voice.tsx", `<Audio src={staticFile("${film}")} />`);
    expect(outdatedNarration(workspace, slug)?.message).toBe(message && `The film ${message}`);
  },
);
