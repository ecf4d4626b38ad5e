import type { Scene } from "../../../../src/shared/workspace/storyboard.ts";
import { bringIntoView, Checkbox } from "../../../shell/kit/index.ts";
import { coverSection, sceneNumber, type SceneEdit, type Sections } from "../scenes.ts";

interface SectionsPanelProps {
  scene: Scene;
  /** All of the board, as stored. */
  scenes: Scene[];
  sections: Sections;
  onEdit: (edit: SceneEdit) => void;
}

/** Chooses what is said while the scene is on screen. */
export function SectionsPanel({ scene, scenes, sections, onEdit }: SectionsPanelProps) {
  if (sections.size === 0) {
    return (
      <p className="rounded-lg border border-dashed border-line-strong py-8 text-center text-muted">
        The script has no sections yet.
      </p>
    );
  }
  const first = scenes.find(({ id }) => id === scene.id)?.sectionIds[0];
  const placeOf = (section: string) => {
    const isCovered = scene.sectionIds.includes(section);
    const index = scenes.findIndex(({ id, sectionIds }) => id !== scene.id && sectionIds.includes(section));
    if (index < 0) return isCovered ? "In this scene" : "In no scene yet";
    return isCovered ? `Moves here from scene ${sceneNumber(index)}` : `In scene ${sceneNumber(index)}`;
  };
  return (
    <>
      <p className="text-sm text-muted">
        What is said while this scene is on screen. Each section of the script belongs to one scene.
      </p>
      <ul role="list" className="divide-y divide-line rounded-lg border border-line">
        {[...sections.values()].map(({ id, text }) => (
          <li key={id} ref={id === first ? bringIntoView : undefined} className="*:px-3.5 *:py-2.5">
            <Checkbox
              label={text || "Section without words"}
              checked={scene.sectionIds.includes(id)}
              onChange={(on) => onEdit((now) => coverSection(now, id, on, sections))}
            >
              <span className="line-clamp-3">
                {text || <span className="text-faint italic">No words yet.</span>}
              </span>
              <span className="block text-xs text-muted">{placeOf(id)}</span>
            </Checkbox>
          </li>
        ))}
      </ul>
    </>
  );
}
