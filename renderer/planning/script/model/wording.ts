/*
 * Words the question that is put before a recast, from the script as it still is and the impact
 * reckoned for it. The title depends on whether the whole script is affected, the summary also on
 * how many sections really change.
 */
import { listNames } from "../../../../src/shared/base/lists.ts";
import { plural } from "../../../../src/shared/base/plural.ts";
import type { Script } from "../../../../src/shared/workspace/script.ts";
import type { Recast, RecastImpact } from "./recast.ts";
import { findSpeaker, speakerName } from "./speakers.ts";

/** What a recast is asked with. */
export function recastQuestion(
  script: Script,
  { fromIds, to }: Recast,
  { sections, changing }: RecastImpact,
) {
  const { name } = to;
  // Ids without a speaker are passed over, so the list can end up empty.
  const oldNames = fromIds.flatMap((id) => findSpeaker(script, id) ?? []).map(speakerName);
  const names = listNames(oldNames) || "this speaker";
  const whole = sections === script.sections.length;
  const them = changing === 1 ? "it" : "them";
  const isManual = to.kind === "manual";

  // No change is tested first, since it can also hold for the whole script. The count for the
  // whole script includes sections the new speaker reads already: 4 for Bob, though 3 change.
  const summary = () => {
    if (changing === 0) {
      return `${name} already reads ${sections === 1 ? "this section" : `these ${sections} sections`}. Nothing changes.`;
    }
    if (whole) {
      const records = isManual ? ` ${name} records ${them}.` : "";
      return `All ${plural(sections, "section")} will be read by ${name}, replacing ${names}.${records}`;
    }
    const before = `${names} ${oldNames.length === 1 ? "reads" : "read"} ${plural(changing, "section")}.`;
    return `${before} After this, ${name} ${isManual ? "records" : "reads"} ${them}.`;
  };
  return {
    whole,
    title: whole ? `Use ${name} for the whole script?` : `Replace ${names} with ${name}?`,
    summary: summary(),
  };
}
