/*
 * Shows who reads a section and offers the ways to change that: back to the recording, to a
 * speaker the script already has, to a library voice or to a manual speaker. A listed speaker is
 * assigned straight from the menu, while the last two open a dialog whose answer goes to
 * actions.choose. The component changes no section itself. An action may ask first, so the label
 * changes only when a new speaker arrives through the props.
 */
import { AudioLines, Captions, Check, ChevronDown, Mic } from "lucide-react";
import { useState } from "react";
import { speakerMode, type ScriptSection, type Speaker } from "../../../../src/shared/workspace/script.ts";
import { Badge, Button, MenuItem, MenuSeparator } from "../../../shell/kit/index.ts";
import { VoiceLibraryDialog } from "../library/voice-library-dialog.tsx";
import { speakerLabel } from "../model/speakers.ts";
import { SpeakerOrb } from "../orb/voice-orb.tsx";
import { HintedItem } from "../voices/hinted-item.tsx";
import { ManualSpeakerDialog } from "../voices/manual-speaker-dialog.tsx";
import { RowMenu } from "./row-menu.tsx";
import type { SectionActions } from "./section-actions.ts";

interface SpeakerControlProps {
  section: ScriptSection;
  /**
   * Has to be the very object from speakers and not a copy, since the check mark in the menu
   * compares by identity.
   */
  speaker: Speaker | undefined;
  speakers: Speaker[];
  actions: SectionActions;
}

const chosen = <Check aria-label="Chosen" className="text-accent-ink" />;

/** Chooses who reads one section. */
export function SpeakerControl({ section, speaker, speakers, actions }: SpeakerControlProps) {
  // Undefined until the first opening: a long script doesn't carry two dialogs for each row.
  const [dialog, setDialog] = useState<"voice" | "manual" | "closed">();
  // Held here and not in the dialog, so that openManual can fill it in before the dialog shows.
  const [name, setName] = useState("");
  // Also asked when there is no speaker. The uses of speaker! below rely on the answer then being
  // neither "manual" nor "voice".
  const mode = speakerMode(speaker);
  // Transcription has its own item at the top of the menu, because going back to it restores the
  // words and timing too and not just the speaker.
  const readers = speakers.filter((other) => speakerMode(other) !== "transcription");
  // Not undefined again: once opened, the dialogs stay mounted and closing changes only their open
  // prop.
  const close = () => setDialog("closed");
  // Offers the name of the present manual speaker, and a blank field when coming from any other.
  // Setting it at each opening also drops a name that was typed and then abandoned.
  const openManual = () => {
    setName(mode === "manual" ? speaker!.name : "");
    setDialog("manual");
  };
  // The dialogs stand beside the menu and not inside it, so they outlast its closing, and also the
  // row leaving sight, when RowMenu draws only the trigger.
  return (
    <>
      <RowMenu
        width={280}
        trigger={
          <Button size="sm" variant="ghost" className="max-w-full text-sm!">
            <span className="truncate">{speaker ? speakerLabel(speaker) : "Choose speaker"}</span>
            {mode === "manual" && <Badge>Manual</Badge>}
            {mode === "transcription" && (
              <Badge>
                <Captions />
                Transcription
              </Badge>
            )}
            <ChevronDown className="text-muted" />
          </Button>
        }
      >
        {(section.recording || section.transcribed) && (
          <>
            <HintedItem
              icon={<Captions />}
              hint="Your recording's words and timing"
              disabled={!!section.recording}
              end={section.recording && chosen}
              onSelect={() => actions.returnToRecording(section)}
            >
              Transcription
            </HintedItem>
            <MenuSeparator />
          </>
        )}
        {readers.map((reader) => (
          <MenuItem
            key={reader.id}
            icon={<SpeakerOrb speaker={reader} size={16} />}
            end={
              <span className="flex items-center gap-1.5">
                {reader === speaker && chosen}
                {speakerMode(reader) === "manual" ? "Manual" : "Voice"}
              </span>
            }
            onSelect={() => actions.assign(section, reader)}
          >
            {speakerLabel(reader)}
          </MenuItem>
        ))}
        {readers.length > 0 && <MenuSeparator />}
        <HintedItem
          icon={<AudioLines />}
          hint="Generate the audio with ElevenLabs"
          onSelect={() => setDialog("voice")}
        >
          Use a voice
        </HintedItem>
        <HintedItem icon={<Mic />} hint="A person records this audio" onSelect={openManual}>
          Manual speaker
        </HintedItem>
      </RowMenu>
      {dialog && (
        <>
          <VoiceLibraryDialog
            open={dialog === "voice"}
            onClose={close}
            value={mode === "voice" ? speaker!.voiceId : undefined}
            onValueChange={(voice) => actions.choose(section, { kind: "voice", ...voice })}
          />
          <ManualSpeakerDialog
            scope="section"
            open={dialog === "manual"}
            onClose={close}
            name={name}
            onNameChange={setName}
            onSubmit={(choice) => actions.choose(section, choice)}
          />
        </>
      )}
    </>
  );
}
