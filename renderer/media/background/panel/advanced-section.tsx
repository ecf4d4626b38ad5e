import { Camera, ImagePlus, Layers, RotateCcw } from "lucide-react";
import { memo, useCallback, useState } from "react";
import {
  BACKGROUND_DEFAULTS,
  DEFAULT_MATTING_MODEL,
  type BackgroundEffect,
} from "../../../../src/shared/background.ts";
import type { MattingModelInfo } from "../../../../src/shared/media/background-jobs.ts";
import { fileName } from "../../../../src/shared/workspace/files.ts";
import { api } from "../../../api.ts";
import {
  Button,
  InspectorRow,
  InspectorSection,
  SegmentedField,
  SliderField,
  ToggleField,
} from "../../../shell/kit/index.ts";
import { Caption, ErrorText, formatPercent, Hint, useAttempt, type PanelProps } from "./parts.tsx";
import { Thumbnail } from "./thumbnail.tsx";

type Group = "edges" | "look" | "matte";

/** Changes members of one group of settings; a member without a value is removed. */
type Adjust = <Name extends Group>(group: Name, members: NonNullable<BackgroundEffect[Name]>) => void;

const PERCENT = { min: 0, max: 100, step: 1, format: formatPercent };

const SLIDERS = {
  feather: {
    group: "edges",
    row: "Softness",
    hint: "Softens the edge around you. Raise it slightly if edges look cut out.",
    label: "Edge softness",
    range: { min: 0, max: 8, step: 0.5, format: (value: number) => `${value.toFixed(1)} px` },
  },
  tighten: {
    group: "edges",
    row: "Tightness",
    hint: "Pulls the edge in to drop leftover bits of room, or lets more through to keep fine hair.",
    label: "Edge tightness",
    range: { min: -10, max: 10, step: 1, format: (value: number) => `${value > 0 ? "+" : ""}${value}` },
  },
  stability: {
    group: "matte",
    row: "Hold steady",
    hint: "Keeps still edges from shimmering between frames. Moving hands and hair are never held back. Changing this processes the footage again.",
    label: "Hold edges steady",
    range: { ...PERCENT, step: 5 },
  },
  depth: {
    group: "look",
    row: "Depth",
    hint: "Softens the background like a camera's depth of field. A little looks most natural.",
    label: "Depth of field",
    range: PERCENT,
  },
  matchLight: {
    group: "look",
    row: "Match light",
    hint: "Nudges the background's brightness and colour towards your original room, so you look lit by it. You are never recoloured.",
    label: "Match lighting",
    range: PERCENT,
  },
  lightWrap: {
    group: "look",
    row: "Light wrap",
    hint: "Lets a little of the background's light spill over your edges, as a real camera sees it.",
    label: "Light wrap",
    range: PERCENT,
  },
} as const;

type SliderName = keyof typeof SLIDERS;

/** The edge around the presenter, the look of the background, and how the presenter is found. */
export function AdvancedSection({
  slug,
  src,
  effect,
  onChange,
  time,
  models,
}: PanelProps & { models: MattingModelInfo[] }) {
  const { mode, edges, look, matte } = effect;
  const adjust = useCallback<Adjust>(
    (group, members) =>
      onChange(
        (draft) => {
          const kept = Object.entries({ ...draft[group], ...members }).filter(
            ([, value]) => value !== undefined,
          );
          return { ...draft, [group]: Object.fromEntries(kept) };
        },
        { coalesce: true },
      ),
    [onChange],
  );
  // Kept here, since a closed section drops its content.
  const plates = usePlateRequests({ slug, src, time }, (plate) => adjust("matte", { plate }));

  const values = { ...BACKGROUND_DEFAULTS, ...edges, ...look, ...matte };
  const slider = (name: SliderName) => <SliderRow name={name} value={values[name]} adjust={adjust} />;
  const modelId = matte?.model ?? DEFAULT_MATTING_MODEL;
  const model = models.find(({ id }) => id === modelId);
  return (
    <InspectorSection
      id="background-advanced"
      title="Advanced"
      hint="Fine control over the edge around you and how you sit in the new background. The defaults suit most recordings."
      defaultOpen={false}
      actions={
        <Button
          variant="ghost"
          size="sm"
          icon={<RotateCcw />}
          disabled={!edges && !look && !matte}
          onClick={() => onChange(({ edges: _edges, look: _look, matte: _matte, ...draft }) => draft)}
        >
          Defaults
        </Button>
      }
    >
      <Caption>Edges</Caption>
      {slider("feather")}
      {slider("tighten")}
      <InspectorRow
        label="Clean edges"
        hint="Removes the old room's colour from hair and edges, so there's no halo."
      >
        <ToggleField
          label="Clean edges"
          checked={values.cleanColour}
          onChange={(cleanColour) => adjust("edges", { cleanColour })}
        />
      </InspectorRow>
      {slider("stability")}
      <div className="mt-2">
        <Caption>Look</Caption>
        {mode !== "blur" && slider("depth")}
        {mode !== "blur" && slider("matchLight")}
        {slider("lightWrap")}
      </div>
      {models.length > 1 && (
        <div className="mt-2">
          <Caption>Finding you</Caption>
          <div className="flex flex-col gap-2">
            <ModelField models={models} value={modelId} adjust={adjust} />
            {model && <Hint>{model.summary}</Hint>}
            {model?.needsPlate && <PlateFields plate={matte?.plate} {...plates} />}
          </div>
        </div>
      )}
    </InspectorSection>
  );
}

/** Memoised: of all these rows, a drag redraws one. */
const SliderRow = memo(function SliderRow({
  name,
  value,
  adjust,
}: {
  name: SliderName;
  value: number;
  adjust: Adjust;
}) {
  const { group, row, hint, label, range } = SLIDERS[name];
  return (
    <InspectorRow label={row} hint={hint}>
      <SliderField
        {...range}
        label={label}
        value={value}
        onChange={(moved) => adjust(group, { [name]: moved })}
      />
    </InspectorRow>
  );
});

const ModelField = memo(function ModelField({
  models,
  value,
  adjust,
}: {
  models: MattingModelInfo[];
  value: string;
  adjust: Adjust;
}) {
  return (
    <SegmentedField
      label="How to find you"
      options={models.map(({ id, name, summary }) => ({ value: id, label: name, title: summary }))}
      value={value}
      onChange={(id) => adjust("matte", { model: id === DEFAULT_MATTING_MODEL ? undefined : id })}
    />
  );
});

/** The three ways to a picture of the empty room. */
function usePlateRequests(
  { slug, src, time }: Pick<PanelProps, "slug" | "src" | "time">,
  onPlate: (path: string) => void,
) {
  const { error, attempt } = useAttempt();
  const [rebuilding, setRebuilding] = useState(false);
  const saveFrame = () => attempt(async () => onPlate(await api.background.saveFrame(slug, src, time)));
  const pickPhoto = () =>
    attempt(async () => {
      const path = await api.background.pickImage();
      if (path) onPlate(path);
    });
  const rebuild = async () => {
    setRebuilding(true);
    await attempt(async () => {
      const { plate, coverage } = await api.background.buildPlate(slug, src);
      if (plate) return onPlate(plate);
      throw new Error(
        `Only ${Math.floor(coverage * 100)}% of the room is ever uncovered in this footage, so it can't be rebuilt reliably. Pause on a frame where you're out of shot, or choose a photo of the empty room.`,
      );
    });
    setRebuilding(false);
  };
  return { error, rebuilding, saveFrame, pickPhoto, rebuild };
}

type PlateFieldsProps = ReturnType<typeof usePlateRequests> & { plate: string | undefined };

const PlateFields = ({ plate, error, rebuilding, saveFrame, pickPhoto, rebuild }: PlateFieldsProps) => (
  <>
    <div className="flex items-center gap-3">
      <Thumbnail path={plate} className="w-24" />
      {plate ? (
        <p className="truncate text-xs font-medium">{fileName(plate)}</p>
      ) : (
        <Hint>A photo of the room with nobody in it, from the same camera position.</Hint>
      )}
    </div>
    <div className="grid grid-cols-2 gap-1.5">
      <Button
        size="sm"
        icon={<Camera />}
        tooltip="Pause on a moment where you're out of shot first"
        onClick={saveFrame}
      >
        This frame
      </Button>
      <Button size="sm" icon={<ImagePlus />} onClick={pickPhoto}>
        Photo…
      </Button>
      <Button
        size="sm"
        icon={<Layers />}
        tooltip="Rebuild the empty room from moments when you weren't covering each part of it. Works when you move around or step out of shot."
        busy={rebuilding}
        disabled={rebuilding}
        onClick={rebuild}
        className="col-span-2"
      >
        Rebuild from the footage
      </Button>
    </div>
    {!plate && (
      <p className="text-2xs text-warning-ink">Choose the empty-room photo, or switch back to Portrait.</p>
    )}
    <ErrorText>{error}</ErrorText>
  </>
);
