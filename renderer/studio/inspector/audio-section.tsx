import { Ellipsis } from "lucide-react";
import { Fragment, useState } from "react";
import {
  CLIP_AUDIO_DEFAULT_DIALS,
  CLIP_AUDIO_DIALS,
  CLIP_AUDIO_GROUPS,
  CLIP_AUDIO_NEUTRAL,
  CLIP_AUDIO_PROP,
  isDialNeutral,
  isNeutral,
  readClipAudio,
  type ClipAudioKey,
  type ClipAudioSettings,
} from "../../../src/shared/clip-audio.ts";
import {
  Button,
  IconButton,
  InspectorSection,
  Knob,
  KnobGrid,
  Menu,
  MenuCheck,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  SectionNote,
} from "../../shell/kit/index.ts";
import type { InspectorProps } from "../inputs.ts";
import { inheritedClipAudio, type Props } from "./clip-effects.ts";
import { recall, remember } from "../../local-storage.ts";
import { useRestingEdit } from "./resting-edit.ts";

/** The dials that the person wants to see, on every clip. */
const DIALS_KEY = "studio.audio.dials";

function readChosen(): readonly ClipAudioKey[] {
  const stored = recall(DIALS_KEY);
  if (!Array.isArray(stored)) return CLIP_AUDIO_DEFAULT_DIALS;
  return CLIP_AUDIO_DIALS.map(({ key }) => key).filter((key) => stored.includes(key));
}

export interface AudioSectionProps extends Pick<InspectorProps, "ancestors" | "onSettle"> {
  /** The clip's own. */
  props: Props;
  /** Changes what the clip stores, from what that is by then. */
  onChange: (change: (stored: unknown) => ClipAudioSettings | null) => void;
}

/** The clip's audio dials. They always show what is heard: without dials of its own, those of a scene around it. */
export function AudioSection({ props, ancestors, onSettle, onChange }: AudioSectionProps) {
  const isStored = Object.hasOwn(props, CLIP_AUDIO_PROP);
  const around = inheritedClipAudio(ancestors);
  const inherited = isStored ? null : around;
  const settingsOf = (stored: unknown) => readClipAudio(stored) ?? inherited?.settings ?? CLIP_AUDIO_NEUTRAL;

  const edit = useRestingEdit<ClipAudioSettings>(
    (dials) =>
      onChange((stored) => {
        const settings = { ...settingsOf(stored), ...dials };
        // Without dials of its own the clip has those around it, so there neutral ones are kept.
        return isNeutral(settings) && !around ? null : settings;
      }),
    onSettle,
  );
  const settings = { ...settingsOf(props[CLIP_AUDIO_PROP]), ...edit.changes };

  const [chosen, setChosen] = useState(readChosen);
  const choose = (keys: readonly ClipAudioKey[]) => {
    setChosen(keys);
    remember(DIALS_KEY, keys);
  };
  const isInUse = (key: ClipAudioKey) => !isDialNeutral(key, settings[key]);
  const shown = CLIP_AUDIO_DIALS.filter(({ key }) => chosen.includes(key) || isInUse(key));
  return (
    <InspectorSection
      id="audio"
      title="Audio"
      hint="Applies to every sound in this clip. Play it with loop on to hear each change; export renders the same sound. Double-click a dial to reset it."
      actions={
        <>
          <Button
            variant="ghost"
            size="sm"
            disabled={!isStored && !edit.changes}
            onClick={() => {
              edit.settle();
              onChange(() => null);
            }}
          >
            Reset
          </Button>
          <Menu
            align="end"
            width={224}
            trigger={
              <IconButton
                label="Choose audio controls"
                tooltip="Choose which controls to show"
                size="sm"
                icon={<Ellipsis />}
              />
            }
          >
            {CLIP_AUDIO_GROUPS.map((group) => (
              <Fragment key={group.id}>
                <MenuLabel>{group.label}</MenuLabel>
                {CLIP_AUDIO_DIALS.filter((dial) => dial.group === group.id).map(({ key, label, help }) => (
                  <MenuCheck
                    key={key}
                    stay
                    checked={chosen.includes(key) || isInUse(key)}
                    disabled={isInUse(key)}
                    end={isInUse(key) ? "In use" : undefined}
                    tooltip={isInUse(key) ? "In use on this clip. Turn it off to hide it." : help}
                    onChange={(show) =>
                      choose(show ? [...chosen, key] : chosen.filter((other) => other !== key))
                    }
                  >
                    {label}
                  </MenuCheck>
                ))}
                <MenuSeparator />
              </Fragment>
            ))}
            <MenuItem onSelect={() => choose(CLIP_AUDIO_DEFAULT_DIALS)}>Show the default controls</MenuItem>
          </Menu>
        </>
      }
    >
      {shown.length === 0 ? (
        <SectionNote>No controls shown. Choose some from the ⋯ menu.</SectionNote>
      ) : (
        <KnobGrid>
          {shown.map(({ key, group: _group, ...dial }) => (
            <Knob
              key={key}
              {...dial}
              value={settings[key]}
              defaultValue={CLIP_AUDIO_NEUTRAL[key]}
              onChange={(value) => edit.change({ [key]: value })}
            />
          ))}
        </KnobGrid>
      )}
      {inherited && (
        <SectionNote>
          Using the audio settings from "{inherited.from}". Change a dial to give this clip its own.
        </SectionNote>
      )}
    </InspectorSection>
  );
}
