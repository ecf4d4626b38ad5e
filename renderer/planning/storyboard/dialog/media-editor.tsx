/*
 * Edits how a scene is made and which media it needs, without keeping any state. Every change
 * leaves as a function from scene to scene, passed to onEdit, and comes back through the scene
 * prop. Ways of making go through switchSource; media items are grouped by kind, and each change
 * to them goes through editAssets, which finds an item by its id.
 */
import { Code, Film, Image, Plus, Sparkles, X } from "lucide-react";
import type { ScriptSection } from "../../../../src/shared/workspace/script.ts";
import {
  newMediaItemId,
  type MediaItem,
  type MediaItemKind,
  type Scene,
} from "../../../../src/shared/workspace/storyboard.ts";
import { Button, FormField, IconButton, Input, Select, TextArea } from "../../../shell/kit/index.ts";
import { sceneSources, switchSource, type SceneEdit, type Sections } from "../scenes.ts";

/**
 * Drives the buttons here and the chips in the details panel. The ids must match those that
 * sceneSources returns, and as const keeps them as literal types so that they can be compared and
 * passed to switchSource.
 */
export const SOURCES = [
  { id: "component", icon: Code, label: "Component", hint: "Drawn in code" },
  { id: "image", icon: Image, label: "Still", hint: "A generated image used in a component" },
  { id: "footage", icon: Film, label: "Footage", hint: "Real video" },
  { id: "generated-video", icon: Sparkles, label: "AI video", hint: "Generated video" },
] as const;

/**
 * Sets the order of the groups on screen. An item shows up only under the group of its kind, so a
 * kind without an entry here would have its items hidden.
 */
const GROUPS: { kind: MediaItemKind; title: string; empty: string }[] = [
  { kind: "image", title: "Images", empty: "Stills to generate, including pictures a component will show." },
  { kind: "video", title: "Video", empty: "Real footage to film or import." },
  { kind: "generated-video", title: "AI video", empty: "Generated video clips." },
  { kind: "music", title: "Music", empty: "A track under this scene." },
  { kind: "sound", title: "Sound effects", empty: "Whooshes, clicks, and other sounds timed to this beat." },
  { kind: "component", title: "Components", empty: "Code-drawn pieces, including ones that already exist." },
  {
    kind: "reference",
    title: "Existing assets",
    empty: "Files already in the workspace, such as a reference or a logo.",
  },
];

interface SceneMediaEditorProps {
  scene: Scene;
  sections: Sections;
  /**
   * Takes a function, not a finished scene. It should give the same result when run again, since
   * applyEdits replays a list of such edits over a scene.
   */
  onEdit: (edit: SceneEdit) => void;
}

/** How a scene is made, and the media planned for it. Each edit touches one field of one item. */
export function SceneMediaEditor({ scene, sections, onEdit }: SceneMediaEditorProps) {
  // Wraps a change to the list of media as an edit of the whole scene. It reads the assets of the
  // scene it is applied to, so it builds on edits made before it and doesn't overwrite them with
  // the rendered list.
  const editAssets = (edit: (assets: MediaItem[]) => MediaItem[]) =>
    onEdit((now) => {
      const assets = edit(now.assets ?? []);
      // Removing the last item leaves undefined instead of an empty list, so the scene looks like
      // one that has no media planned.
      return { ...now, assets: assets.length > 0 ? assets : undefined };
    });
  const add = (kind: MediaItemKind) => {
    // Made outside the edit on purpose. Were the id created inside, each replay would give the
    // item a new one, and later changes that look for the old id would miss it.
    const item = { id: newMediaItemId(), kind, title: "", detail: "" };
    editAssets((assets) => [...assets, item]);
  };
  // Follows the order of the scene's own ids and skips any that the script's sections don't
  // contain.
  const lines = scene.sectionIds.flatMap((id) => sections.get(id) ?? []);
  return (
    <>
      <section className="flex flex-col gap-2">
        <h3 className="text-sm font-medium">How this beat is made</h3>
        <div className="grid grid-cols-2 gap-2">
          {SOURCES.map(({ id, icon: Icon, label, hint }) => {
            // The click passes on the state wanted, not a request to flip. Replaying the edit on a
            // scene that already has that state therefore still asks for the same outcome.
            const pressed = sceneSources(scene).includes(id);
            return (
              <button
                key={id}
                type="button"
                aria-pressed={pressed}
                onClick={() => onEdit((now) => switchSource(now, id, !pressed))}
                className="flex items-center gap-3 rounded-lg border border-line-strong px-3 py-2 text-left transition-colors hover:border-faint aria-pressed:border-accent aria-pressed:bg-accent-soft"
              >
                <Icon size={18} className={pressed ? "shrink-0 text-accent-ink" : "shrink-0 text-muted"} />
                <span className="text-sm font-medium">
                  {label} <span className="block text-xs font-normal text-muted">{hint}</span>
                </span>
              </button>
            );
          })}
        </div>
      </section>
      {GROUPS.map(({ kind, title, empty }) => {
        // A filtered copy, so an item's place here says nothing about its place in the full list.
        // That is why changes and removals go by id.
        const items = scene.assets?.filter((item) => item.kind === kind) ?? [];
        return (
          <section key={kind} aria-label={title} className="flex flex-col gap-1.5 border-t border-line pt-3">
            <div className="flex items-center justify-between">
              <h3 className="text-sm font-medium">{title}</h3>
              <Button size="sm" icon={<Plus />} onClick={() => add(kind)}>
                Add
              </Button>
            </div>
            {items.length === 0 && <p className="-mt-1 text-sm text-muted">{empty}</p>}
            {items.map((item) => (
              <AssetFields
                key={item.id}
                item={item}
                lines={lines}
                onChange={(patch) =>
                  editAssets((assets) =>
                    assets.map((one) => (one.id === item.id ? { ...one, ...patch } : one)),
                  )
                }
                onRemove={() => editAssets((assets) => assets.filter(({ id }) => id !== item.id))}
              />
            ))}
          </section>
        );
      })}
    </>
  );
}

interface AssetFieldsProps {
  item: MediaItem;
  /** The sections of the script that the scene covers. */
  lines: ScriptSection[];
  /**
   * The patch is spread over the item, so a key given as undefined clears that field: blanking the
   * file path sends an undefined path. Fields left out of the patch stay as they are.
   */
  onChange: (patch: Partial<MediaItem>) => void;
  onRemove: () => void;
}

/**
 * Place 0 stands for no section and the scene's sections follow from 1. With three sections, an
 * item tied to the second shows place 2, and choosing place 0 clears the tie. An id that isn't
 * among the sections gives -1, which Math.max raises to 0, so the item reads as not tied to a
 * line; the stored id stays until another choice is made.
 */
function AssetFields({ item, lines, onChange, onRemove }: AssetFieldsProps) {
  // A choice is known by its place: the list can't take an empty value.
  const choices = [undefined, ...lines];
  return (
    <div className="mt-1 flex flex-col gap-2.5 rounded-lg border border-line bg-panel p-3">
      <div className="flex items-center gap-1.5">
        <Input
          aria-label="Name"
          placeholder="Name"
          value={item.title}
          onChange={(event) => onChange({ title: event.target.value })}
        />
        <IconButton label="Remove asset" icon={<X />} onClick={onRemove} />
      </div>
      <TextArea
        rows={2}
        aria-label="What to make"
        placeholder="What to make, or how an existing file is used."
        value={item.detail}
        onChange={(event) => onChange({ detail: event.target.value })}
      />
      <div className="flex gap-2.5 *:min-w-0 *:first:flex-1">
        <FormField label="Existing file">
          <Input
            mono
            placeholder="assets/… or components/…"
            value={item.path ?? ""}
            onChange={({ target: { value } }) => onChange({ path: value.trim() ? value : undefined })}
            className="text-xs!"
          />
        </FormField>
        {lines.length > 0 && (
          <FormField label="Script section">
            <Select
              label="Script section"
              value={String(
                Math.max(
                  0,
                  choices.findIndex((line) => line?.id === item.sectionId),
                ),
              )}
              options={choices.map((line, place) => ({
                value: String(place),
                label: line ? line.text || "Section without words" : "Not tied to a line",
              }))}
              onChange={(place) => onChange({ sectionId: choices[Number(place)]?.id })}
              className="h-9! w-44"
            />
          </FormField>
        )}
      </div>
    </div>
  );
}
