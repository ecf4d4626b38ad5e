/*
 * Lets the person choose the shared components of a scene and describe one that doesn't exist yet.
 * The list comes from the scene passed in, while every change goes to the draft, so an addition or
 * removal shows once the caller passes a scene with that edit in it. The workspace's component
 * library supplies the menu's entries and the usage counts. A description stays in the draft until
 * it is handed to onAsk or cancelled.
 */
import { Box, Plus, Sparkles, X } from "lucide-react";
import { useRef } from "react";
import { plural } from "../../../../src/shared/base/plural.ts";
import type { Scene } from "../../../../src/shared/workspace/storyboard.ts";
import { api } from "../../../api.ts";
import {
  Button,
  FormField,
  IconButton,
  Menu,
  MenuItem,
  MenuSeparator,
  TextArea,
} from "../../../shell/kit/index.ts";
import { useWorkspaceQuery } from "../../../shell/workspace/index.ts";
import type { SceneDraft } from "./draft.ts";

/**
 * Turns a path into a short name: "components/LowerThird.tsx" becomes "LowerThird". A path without
 * a slash works too, since lastIndexOf gives -1 and the slice then starts at 0. Endings other than
 * .tsx and .jsx are kept.
 */
export const componentName = (path: string) => path.slice(path.lastIndexOf("/") + 1).replace(/\.[tj]sx$/, "");

interface ComponentsPanelProps {
  scene: Scene;
  draft: SceneDraft;
  /** Asks the assistant for a component of this description. */
  onAsk: (description: string) => void;
}

export function ComponentsPanel({ scene: { components }, draft, onAsk }: ComponentsPanelProps) {
  // Empty until the first answer arrives. The loading flag tells that state from a library that
  // really has nothing in it.
  const { data: library = [], loading } = useWorkspaceQuery(() => api.files.components(), []);
  // Leaves out what the scene already has, so a component can't be picked from the menu twice.
  const offered = library.filter(({ path }) => !components.includes(path));
  const box = useRef<HTMLTextAreaElement>(null);
  // Remembers, between choosing the menu's last entry and the menu's closing, that the text box
  // should get the focus. A ref is enough, because nothing on screen depends on it.
  const wantsBox = useRef(false);
  // Undefined while the panel is closed and empty while only blanks are typed; both keep the
  // assistant from being asked. The text box itself shows the untrimmed text, so spaces aren't
  // lost during typing.
  const description = draft.newComponent?.trim();

  // Takes the path out before putting it back, so planning it twice leaves one entry. From A and
  // B, planning A again gives B, A; with isPlanned false it gives just B. The edit works on the
  // scene it is given when applied, not on the one rendered here.
  const plan = (path: string, isPlanned: boolean) =>
    draft.edit((now) => ({
      ...now,
      components: [...now.components.filter((other) => other !== path), ...(isPlanned ? [path] : [])],
    }));
  // A component missing from the library counts as not built only once there is something to judge
  // by. During the first load the line stays blank, so built components don't briefly claim to be
  // missing.
  const usageOf = (path: string) => {
    const entry = library.find((built) => built.path === path);
    if (entry) return `${plural(entry.usages.length, "clip")} use it`;
    return loading && library.length === 0 ? "" : "Not built yet";
  };
  return (
    <>
      <div className="flex items-center justify-between gap-4">
        <p className="text-sm text-muted">
          Shared components this scene is built from. Props are set on the timeline.
        </p>
        <Menu
          align="end"
          width={260}
          trigger={<Button icon={<Plus />}>Add component</Button>}
          onClosed={() => {
            // The focus moves after the menu has closed, when the text box has been rendered. The
            // flag is then reset, so that closing the menu in another way later doesn't pull the
            // focus into the box.
            if (wantsBox.current) box.current?.focus();
            wantsBox.current = false;
          }}
        >
          <div className="max-h-64 overflow-y-auto">
            {offered.map(({ path, name }) => (
              <MenuItem key={path} icon={<Box />} onSelect={() => plan(path, true)}>
                {name}
              </MenuItem>
            ))}
          </div>
          {offered.length > 0 && <MenuSeparator />}
          <MenuItem
            icon={<Sparkles />}
            onSelect={() => {
              wantsBox.current = true;
              // Any defined value, even empty text, shows the panel, and undefined hides it.
              // Falling back to empty text only when there is none keeps a description already
              // begun.
              draft.update({ newComponent: draft.newComponent ?? "" });
            }}
          >
            Describe a new component…
          </MenuItem>
        </Menu>
      </div>
      {draft.newComponent !== undefined && (
        <div className="flex flex-col gap-3 rounded-lg border border-line bg-panel p-4">
          <FormField
            label="Describe a new component"
            hint="The assistant builds it and adds it to this scene. It plans it for now if components are still locked. Your edits are saved first."
          >
            <TextArea
              ref={box}
              rows={4}
              placeholder="For example: a lower third with the speaker's name and role that slides in from the left"
              value={draft.newComponent}
              onChange={(event) => draft.update({ newComponent: event.target.value })}
              onKeyDown={({ key, ctrlKey, metaKey }) =>
                key === "Enter" && (ctrlKey || metaKey) && description && onAsk(description)
              }
            />
          </FormField>
          <div className="flex justify-end gap-2">
            <Button variant="ghost" onClick={() => draft.update({ newComponent: undefined })}>
              Cancel
            </Button>
            <Button
              variant="solid"
              icon={<Sparkles />}
              disabled={!description}
              onClick={() => onAsk(description!)}
            >
              Ask the assistant
            </Button>
          </div>
        </div>
      )}
      {components.length === 0 ? (
        <p className="rounded-lg border border-dashed border-line-strong py-8 text-center text-muted">
          No components planned yet.
        </p>
      ) : (
        <ul role="list" className="divide-y divide-line rounded-lg border border-line">
          {components.map((path) => (
            <li key={path} className="flex items-center gap-3 py-2 pr-2 pl-3.5">
              <Box size={16} className="shrink-0 text-muted" />
              <div className="min-w-0 flex-1">
                <div className="truncate font-medium">{componentName(path)}</div>
                <div className="min-h-4 text-xs text-muted">{usageOf(path)}</div>
              </div>
              <IconButton
                label={`Remove ${componentName(path)}`}
                icon={<X />}
                onClick={() => plan(path, false)}
              />
            </li>
          ))}
        </ul>
      )}
    </>
  );
}
