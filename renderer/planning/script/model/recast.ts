/** Giving all sections of some speakers to another, and what narration survives that. */
import { releaseTake } from "../../../../src/shared/narration/recorded-sections.ts";
import {
  asNarrated,
  speakerMode,
  type Script,
  type ScriptSection,
  type Speaker,
  withoutAudio,
} from "../../../../src/shared/workspace/script.ts";
import {
  findSpeaker,
  sameVoice,
  speakerFor,
  withoutUnusedSpeakers,
  withSpeaker,
  type NewSpeaker,
  type SpeakerChoice,
} from "./speakers.ts";

export interface Recast {
  /** The speakers that are replaced. */
  fromIds: string[];
  to: SpeakerChoice;
}

export interface CastMember {
  speaker: Speaker;
  /** How many sections it reads, and how many of them have audio. */
  sections: number;
  narrated: number;
}

/** The speakers that read anything, in the order of their first sections. */
export function scriptCast(script: Script): CastMember[] {
  return [...Map.groupBy(asNarrated(script).sections, ({ speakerId }) => speakerId)].flatMap(
    ([id, sections]) => {
      const speaker = findSpeaker(script, id);
      return speaker
        ? { speaker, sections: sections.length, narrated: sections.filter(({ audio }) => audio).length }
        : [];
    },
  );
}

/** What a person has recorded stays when it passes to another manual speaker, as by a new name. */
const keepsNarration = (previous: Speaker | undefined, to: SpeakerChoice) =>
  sameVoice(previous, to) || (speakerMode(previous) === "manual" && to.kind === "manual");

const withoutNarration = (section: ScriptSection) =>
  section.take ? releaseTake(section) : withoutAudio(section);

export interface RecastImpact {
  /** Sections of the replaced speakers, and of these the ones whose voice really changes. */
  sections: number;
  changing: number;
  /** Generated narrations that are removed, and takes that are no longer used. */
  narrated: number;
  recorded: number;
  /** Ids of the changing sections that have words. */
  speakable: string[];
}

export function recastImpact({ script, fromIds, to }: { script: Script } & Recast): RecastImpact {
  const speakerOf = ({ speakerId }: ScriptSection) => findSpeaker(script, speakerId);
  const affected = script.sections.filter(({ speakerId }) => fromIds.includes(speakerId));
  const changing = affected.filter((section) => !sameVoice(speakerOf(section), to));
  const losing = changing.filter((section) => section.audio && !keepsNarration(speakerOf(section), to));
  const recorded = losing.filter(({ take }) => take).length;
  return {
    sections: affected.length,
    changing: changing.length,
    narrated: losing.length - recorded,
    recorded,
    speakable: changing.filter(({ text }) => text.trim()).map(({ id }) => id),
  };
}

/** A single replaced speaker is rewritten in place, so it keeps its picture. */
export function recastScript({
  script,
  fromIds,
  to,
  newSpeaker,
}: { script: Script; newSpeaker: NewSpeaker } & Recast): Script {
  const single = fromIds.length === 1 ? findSpeaker(script, fromIds[0]) : undefined;
  const target =
    script.speakers.find((speaker) => sameVoice(speaker, to)) ?? speakerFor(to, single ?? newSpeaker);
  const sections = script.sections.map((section) => {
    if (!fromIds.includes(section.speakerId)) return section;
    const keeps = keepsNarration(findSpeaker(script, section.speakerId), to);
    return { ...(keeps ? section : withoutNarration(section)), speakerId: target.id };
  });
  return withoutUnusedSpeakers({ ...withSpeaker(script, target), sections });
}
