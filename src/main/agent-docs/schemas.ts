/**
 * JSON Schemas of a video's files, for outside editors and agents; the app's own checks don't use them. None restricts
 * additional properties, and their descriptions are instructions.
 */
import { DEFAULT_ELEVENLABS_VOICE } from "../../shared/voices.ts";
import { STORYBOARD_ASSET_KINDS, STORYBOARD_SOURCES } from "../../shared/workspace/storyboard.ts";

const DRAFT = "http://json-schema.org/draft-07/schema#";

const string = { type: "string" };
const number = { type: "number" };
const object = { type: "object" };
const nonEmpty = { type: "string", minLength: 1 };
const id = nonEmpty;
const positiveInteger = { type: "integer", exclusiveMinimum: 0 };

const arrayOf = (items: object) => ({ type: "array", items });
const record = (required: string[], properties: object) => ({ type: "object", required, properties });
const ref = (name: string) => ({ $ref: `#/definitions/${name}` });
const described = (schema: object, description: string) => ({ ...schema, description });
const generated = (schema: object, description: string) =>
  described(schema, `${description} Written by Ostrel; don't set it by hand.`);

const format = record(["id", "aspectRatio", "width", "height"], {
  id: { ...id, examples: ["16x9", "9x16", "1x1", "4x5"] },
  aspectRatio: { ...nonEmpty, examples: ["16:9"] },
  width: positiveInteger,
  height: positiveInteger,
});

const clipBase = {
  id: described(id, "Unique within the video. Keep it stable once other files refer to it."),
  title: nonEmpty,
  props: described(
    object,
    "Props passed to the component (JSON only). `_audio` and `_background` are the user's clean-up and background settings: keep them as they are.",
  ),
  durationInFrames: described(positiveInteger, "Length in frames (seconds × fps)."),
  gapBeforeFrames: described(
    { type: "integer", minimum: 0, default: 0 },
    "Empty frames on this track before the clip starts.",
  ),
};

const VIDEO_SCHEMA = {
  $schema: DRAFT,
  title: "Ostrel video.json (timeline)",
  ...record(["schemaVersion", "slug", "title", "formats", "tracks"], {
    schemaVersion: { const: 4 },
    slug: described(id, "Same as the folder name under videos/."),
    title: nonEmpty,
    description: string,
    fps: { ...number, exclusiveMinimum: 0, default: 30 },
    formats: described(
      { type: "array", minItems: 1, items: format },
      "Target formats. The first is the primary format.",
    ),
    assetsRoot: described(
      { ...string, default: "." },
      "Folder asset paths resolve from, relative to video.json. Normally ../..",
    ),
    tracks: { type: "array", minItems: 1, items: ref("track") },
  }),
  definitions: {
    track: record(["id", "clips"], {
      id,
      title: nonEmpty,
      description: described(nonEmpty, "What lives on this track."),
      clips: arrayOf(ref("clip")),
    }),
    clip: { oneOf: [ref("componentClip"), ref("sceneClip")] },
    componentClip: record(["id", "title", "type", "component", "durationInFrames"], {
      ...clipBase,
      type: { const: "component" },
      component: described(
        nonEmpty,
        "Path to the component file, relative to this video.json: ../../components/Name.tsx. The file must exist and default-export a component.",
      ),
    }),
    sceneClip: described(
      record(["id", "title", "type", "tracks", "durationInFrames"], {
        ...clipBase,
        type: { const: "scene" },
        tracks: arrayOf(ref("track")),
      }),
      "A group of tracks played together, like a nested timeline.",
    ),
  },
};

const speaker = record(["id", "name"], {
  id,
  name: string,
  kind: described(
    { enum: ["voice", "manual", "transcription"] },
    "voice: ElevenLabs narration (needs voiceId and voiceName). manual: a person records the line in Ostrel. transcription: the person in the user's own recording.",
  ),
  voiceId: described(
    string,
    `ElevenLabs voice id. Never invent one; the default narrator is ${DEFAULT_ELEVENLABS_VOICE.name}, ${DEFAULT_ELEVENLABS_VOICE.voiceId}.`,
  ),
  voiceName: string,
  colors: { ...arrayOf(string), minItems: 2, maxItems: 2 },
});

const section = record(["id", "speakerId", "text"], {
  id: described(id, "Stable id. The storyboard refers to it in sectionIds."),
  speakerId: string,
  text: described(string, "What is said. Written to be heard: short sentences, no symbols or file paths."),
  audio: generated(string, "Narration file."),
  durationSeconds: generated(number, "Narration length."),
  alignment: generated(string, "Character alignment file."),
  transcript: generated(
    arrayOf(record(["text", "start", "end"], { text: string, start: number, end: number })),
    "Word timings, in seconds from the start of this section's audio.",
  ),
  spoken: generated(string, "Names what the narration says, and in which voice."),
  recording: described(
    record(["path", "start", "end"], { path: string, start: number, end: number }),
    "Set when the words came from the user's own recording. The section is locked: don't change its text, speaker, audio or timing.",
  ),
  transcribed: described(object, "What the section was transcribed as. Keep it."),
  take: described(
    object,
    "Set when the user recorded this section in Ostrel. The section is locked: don't change its text, speaker or audio.",
  ),
});

const SCRIPT_SCHEMA = {
  $schema: DRAFT,
  title: "Ostrel script.json",
  ...record(["title", "speakers", "sections"], {
    title: string,
    speakers: arrayOf(speaker),
    sections: described(arrayOf(section), "One section per beat or speaker turn, in order."),
    recording: described(object, "The user's own recording the script was transcribed from. Keep it."),
  }),
};

const asset = record(["id", "kind", "title", "detail"], {
  id,
  kind: described(
    { enum: STORYBOARD_ASSET_KINDS },
    "image, generated-video, music and sound are generated with `ostrel media generate`. video is real footage to import. component is built in components/. reference is a file that already exists (path required).",
  ),
  title: string,
  detail: described(
    string,
    "What to make or how the file is used. End with a line starting `Use:` that says which layer it is and how it moves.",
  ),
  path: described(string, "Workspace path when the file exists. Never invent one."),
  sectionId: described(string, "Script section this is timed to."),
  prompt: generated(string, "Prompt last sent to the generator."),
  generatedAt: generated(string, "When the file was generated."),
  video: described(
    {
      ...object,
      properties: {
        model: string,
        resolution: string,
        duration: number,
        references: arrayOf(string),
        motionVideo: string,
        continuesFrom: string,
        similarTo: string,
        endOnNextFrame: { type: "boolean" },
      },
    },
    "AI video settings: model, resolution, duration, references, motionVideo, continuesFrom, similarTo, endOnNextFrame.",
  ),
  generation: generated(object, "What the last AI video generation used."),
  origin: { enum: ["brief", "added"] },
});

const scene = record(["id", "title", "sectionIds", "keyPoint", "visual", "onScreenText", "components"], {
  id,
  title: string,
  sectionIds: described(arrayOf(string), "Script section ids this scene covers, in order."),
  keyPoint: described(string, "The one idea this scene lands."),
  visual: described(string, "What the viewer sees."),
  onScreenText: described(string, "A short label. Doesn't repeat the narration."),
  components: described(
    arrayOf(string),
    "Workspace paths of the components planned for this scene, such as components/Name.tsx.",
  ),
  sources: described(
    arrayOf({ enum: STORYBOARD_SOURCES }),
    "How the beat is made. Omitted means a code-drawn component.",
  ),
  assets: arrayOf(asset),
  notes: string,
  image: generated(string, "Storyboard frame. Use `ostrel frames generate`."),
  imagePrompt: generated(string, "Prompt for the storyboard frame."),
  imagePlan: generated(string, "Tells for how long a changed prompt holds."),
});

const STORYBOARD_SCHEMA = {
  $schema: DRAFT,
  title: "Ostrel storyboard.json",
  ...record(["scenes"], {
    scenes: described(
      arrayOf(scene),
      "One scene per spoken beat and idea. Every script section belongs to exactly one scene, in order.",
    ),
    media: described(arrayOf(asset), "Media for the whole video, such as a music bed."),
    importedReferences: arrayOf(string),
    videoDefaults: { ...object, properties: { model: string, resolution: string } },
    backgrounds: described(object, "The user's background effects for footage. Keep them."),
  }),
};

export const FILE_SCHEMAS = Object.entries({
  video: VIDEO_SCHEMA,
  script: SCRIPT_SCHEMA,
  storyboard: STORYBOARD_SCHEMA,
}).map(([key, schema]) => ({ key, file: `${key}.schema.json`, fileMatch: `videos/*/${key}.json`, schema }));
