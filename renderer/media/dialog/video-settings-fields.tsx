import { Film, FolderOpen, Images, Info, Plus, X } from "lucide-react";
import type { ReactNode } from "react";
import type { VideoSettings } from "../../../src/shared/media/video-models.ts";
import { nameOf } from "../../../src/shared/workspace/files.ts";
import type { MediaPlace } from "../../../src/shared/workspace/storyboard.ts";
import type { api } from "../../api.ts";
import {
  Button,
  Checkbox,
  FilePicture,
  IconButton,
  Menu,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  useBusyAction,
} from "../../shell/kit/index.ts";
import {
  addReferences,
  chooseModel,
  IMAGE,
  mergeSettings,
  videoFields,
  type ClipPlace,
} from "../model/video-settings.ts";
import { VideoModelPicker } from "./model-picker.tsx";
import { OptionalSelect } from "./optional-select.tsx";

const END_FRAME = "End on the next scene's storyboard frame";

interface VideoSettingsFieldsProps extends ClipPlace {
  value: VideoSettings;
  /** Takes a change, not a value: a file dialog answers when the settings may be others. */
  onChange: (change: (now: VideoSettings) => VideoSettings) => void;
  pickFiles: typeof api.media.pickVideoInputs;
}

export function VideoSettingsFields({ value, onChange, pickFiles, ...place }: VideoSettingsFieldsProps) {
  const { model, fallback, references, ...fields } = videoFields(place, value);
  const set = (change: VideoSettings) => onChange((now) => mergeSettings(now, change));
  const chosen = value.references ?? [];
  return (
    <div className="flex flex-col gap-3.5 rounded-lg border border-line bg-panel p-3.5">
      <Field label="Model">
        <VideoModelPicker
          value={value.model ?? null}
          inherit={{ label: "Video default", modelId: fallback.id }}
          onChange={(id) => onChange((now) => chooseModel(now, id, fallback))}
        />
        <OptionalSelect
          label="Resolution"
          none={`Auto (${fields.autoResolution})`}
          options={model.resolutions.map(({ id }) => ({ value: id, label: id }))}
          value={value.resolution}
          onChange={(resolution) => set({ resolution })}
          className="w-32"
        />
        {fields.lengths && (
          <OptionalSelect
            label="Length"
            none="Length: auto"
            options={fields.lengths.map((seconds) => ({ value: seconds, label: `${seconds} seconds` }))}
            value={value.duration}
            onChange={(duration) => set({ duration })}
            className="w-32"
          />
        )}
      </Field>

      {references && (
        <Field label={references.label}>
          {chosen.map((path) => (
            <FileChip
              key={path}
              path={path}
              onRemove={() => set({ references: chosen.filter((other) => other !== path) })}
            />
          ))}
          {chosen.length < references.limit && (
            <AddFile
              label={references.addLabel}
              offered={references.offered}
              browse={() => pickFiles(references.takesClips ? "any" : "image", references.limit > 1)}
              onAdd={(paths) => onChange((now) => addReferences(now, paths, references.limit))}
            />
          )}
          {references.note && <p className="w-full text-xs text-muted">{references.note}</p>}
        </Field>
      )}

      {fields.motionClips && (
        <Field label="Motion clip (3–30 seconds, one continuous shot)">
          {value.motionVideo ? (
            <FileChip path={value.motionVideo} onRemove={() => set({ motionVideo: undefined })} />
          ) : (
            <AddFile
              label="Choose motion clip"
              offered={fields.motionClips}
              browse={() => pickFiles("video", false)}
              onAdd={([motionVideo]) => set({ motionVideo })}
            />
          )}
        </Field>
      )}

      {fields.similarTo && (
        <div className="grid auto-cols-fr grid-flow-col gap-2">
          {fields.continuesFrom && (
            <ClipSelect
              label="Continues from"
              clips={fields.continuesFrom}
              value={value.continuesFrom}
              onChange={(continuesFrom) => set({ continuesFrom })}
            />
          )}
          <ClipSelect
            label="Matches the look of"
            clips={fields.similarTo}
            value={value.similarTo}
            onChange={(similarTo) => set({ similarTo })}
          />
        </div>
      )}

      {fields.hasEndFrame && (
        <Checkbox
          label={END_FRAME}
          checked={!!value.endOnNextFrame}
          onChange={(checked) => set({ endOnNextFrame: checked || undefined })}
        >
          {END_FRAME}
        </Checkbox>
      )}

      <p className="flex gap-1.5 text-xs text-muted">
        <Info size={14} className="mt-px shrink-0" />
        {fields.sentence}
      </p>
    </div>
  );
}

/** Controls that have names of their own, under one label. */
export const Field = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="flex min-w-0 flex-col gap-1.5">
    <span className="text-sm font-medium">{label}</span>
    <div className="flex flex-wrap gap-2">{children}</div>
  </div>
);

interface ClipSelectProps {
  label: string;
  clips: MediaPlace[];
  value: string | undefined;
  onChange: (id: string | undefined) => void;
}

function ClipSelect({ clips, ...select }: ClipSelectProps) {
  const options = clips.map(({ asset, sceneNumber }) => ({
    value: asset.id,
    label: (sceneNumber ? `Scene ${sceneNumber}: ` : "") + (asset.title || "Untitled clip"),
  }));
  // The assistant or another program may have taken the linked clip away.
  if (select.value && !options.some(({ value }) => value === select.value))
    options.push({ value: select.value, label: "A clip that is gone" });
  return (
    <Field label={select.label}>
      <OptionalSelect {...select} none="None" options={options} className="w-full" />
    </Field>
  );
}

const FileMark = ({ path, icon }: { path: string; icon: ReactNode }) => (
  <span className="grid size-6 shrink-0 place-items-center text-muted">
    {IMAGE.test(path) ? (
      <FilePicture path={path} fallback={icon} className="size-6 rounded-xs object-cover" />
    ) : (
      icon
    )}
  </span>
);

const FileChip = ({ path, onRemove }: { path: string; onRemove: () => void }) => (
  <span className="flex h-8 max-w-48 items-center gap-1.5 rounded-md border border-line-strong bg-raised px-0.75 text-xs">
    <FileMark path={path} icon={<Film size={14} />} />
    <span className="truncate">{nameOf(path)}</span>
    <IconButton
      size="sm"
      label={`Remove ${nameOf(path)}`}
      icon={<X />}
      onClick={onRemove}
      className="text-muted"
    />
  </span>
);

interface AddFileProps {
  label: string;
  offered: string[];
  /** Imports files that the user chooses, and returns their paths. */
  browse: () => Promise<string[]>;
  /** Gets at least one path. */
  onAdd: (paths: string[]) => void;
}

function AddFile({ label, offered, browse, onAdd }: AddFileProps) {
  const { onClick: choose, ...importing } = useBusyAction(async () => {
    const paths = await browse();
    if (paths.length > 0) onAdd(paths);
  });
  return (
    <Menu
      width={260}
      trigger={
        <Button icon={<Plus />} {...importing}>
          {label}
        </Button>
      }
    >
      <MenuItem icon={<FolderOpen className="mx-1" />} onSelect={choose}>
        Choose a file…
      </MenuItem>
      {offered.length > 0 && (
        <>
          <MenuSeparator />
          <MenuLabel>From this video's media</MenuLabel>
        </>
      )}
      {offered.map((path) => (
        <MenuItem key={path} icon={<FileMark path={path} icon={<Images />} />} onSelect={() => onAdd([path])}>
          {nameOf(path)}
        </MenuItem>
      ))}
    </Menu>
  );
}
