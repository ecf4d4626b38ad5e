/*
 * Shows who reads the script and leads a change of speaker through its steps. A pick in a menu
 * records whose sections are to move and opens the voice library or the manual speaker dialog. The
 * choice made there becomes the pending recast, which ConfirmRecast puts to the person. Only their
 * confirmation calls onRecast; cancelling at any step leaves the script as it was.
 */
import { AudioLines, ChevronDown, Lock, Mic } from "lucide-react";
import { useState } from "react";
import { plural } from "../../../../src/shared/base/plural.ts";
import { speakerMode, type Script, type SpeakerMode } from "../../../../src/shared/workspace/script.ts";
import { Button, Menu, Popover, useToolbarDensity } from "../../../shell/kit/index.ts";
import { VoiceLibraryDialog } from "../library/voice-library-dialog.tsx";
import { scriptCast, type CastMember, type Recast } from "../model/recast.ts";
import { speakerName, type SpeakerChoice } from "../model/speakers.ts";
import { SpeakerOrb } from "../orb/voice-orb.tsx";
import { ConfirmRecast } from "./confirm-recast.tsx";
import { HintedItem } from "./hinted-item.tsx";
import { ManualSpeakerDialog } from "./manual-speaker-dialog.tsx";

/**
 * These kinds double as the names of the dialogs: a picked kind is stored in the open state as it
 * is.
 */
type Kind = SpeakerChoice["kind"];

interface ScriptVoicesControlProps {
  script: Script;
  disabled: boolean;
  /**
   * The second argument lists the sections to narrate at once, and is empty when none are.
   */
  onRecast: (recast: Recast, narrate: string[]) => void;
}

/** The script's cast, and the way to give one speaker's sections, or everybody's, to another. */
export function ScriptVoicesControl({ script, disabled, onRecast }: ScriptVoicesControlProps) {
  const density = useToolbarDensity();
  // One value decides between the popover and the two dialogs, so no two of them are open
  // together. When the popover reports that it closed, only "cast" is cleared; otherwise that
  // report could shut the dialog that has just taken its place.
  const [open, setOpen] = useState<"cast" | Kind | null>(null);
  // The speakers to be replaced, held from the pick in the menu until a dialog delivers the new
  // speaker.
  const [fromIds, setFromIds] = useState<string[]>([]);
  // Kept here and not cleared on closing, so the manual speaker dialog opens again with the last
  // name typed.
  const [name, setName] = useState("");
  const [pending, setPending] = useState<Recast | null>(null);
  const cast = scriptCast(script);
  // Stands below the hooks, which must run on every render, and guarantees a first member for the
  // label.
  if (cast.length === 0) return null;

  const label = cast.length === 1 ? speakerName(cast[0]!.speaker) : `${cast.length} voices`;
  // Speakers in transcription mode can't be replaced. They are left out of the change to one
  // voice, and their rows show a lock instead of a menu.
  const recastable = cast.filter(({ speaker }) => speakerMode(speaker) !== "transcription");
  // Compared with the script's total to decide on the word "all". With 12 sections, 2 of them
  // transcribed, the line offers 10 sections; with none transcribed it offers all 12.
  const sections = recastable.reduce((sum, member) => sum + member.sections, 0);
  // The first call fixes whose sections move, one member's or those of everyone who can be recast.
  // The second takes the kind from the menu. Setting open to that kind closes the popover and
  // opens the dialog in one step.
  const replace = (members: CastMember[]) => (kind: Kind) => {
    setFromIds(members.map(({ speaker }) => speaker.id));
    setOpen(kind);
  };
  // Leaves fromIds alone, because the handlers of a choice still need it: ManualSpeakerDialog
  // closes before it submits.
  const close = () => setOpen(null);
  return (
    <>
      <Popover
        flush
        label="Voices in this script"
        align="end"
        width={360}
        open={open === "cast"}
        onOpenChange={(wanted) => setOpen((now) => (wanted ? "cast" : now === "cast" ? null : now))}
        trigger={
          <Button aria-label={`Voices: ${label}`} disabled={disabled} className="pr-2 pl-1.5">
            <span className="flex -space-x-1.5">
              {cast.slice(0, 3).map(({ speaker }) => (
                <SpeakerOrb key={speaker.id} speaker={speaker} size={20} className="ring-2 ring-raised" />
              ))}
            </span>
            {density === "full" && <span className="max-w-36 truncate">{label}</span>}
            <ChevronDown className="text-muted" />
          </Button>
        }
      >
        <div className="px-3.5 pt-3 pb-2">
          <h2 className="font-medium">Voices in this script</h2>
          <p className="text-xs text-muted">Change a voice and every section it reads changes with it.</p>
        </div>
        <ul role="list" className="pb-2">
          {cast.map((member) => (
            <Member key={member.speaker.id} member={member} onPick={replace([member])} />
          ))}
        </ul>
        {recastable.length > 1 && (
          <div className="flex items-center justify-between gap-3 border-t border-line px-3.5 py-2.5 text-xs text-muted">
            {`Put ${sections === script.sections.length ? "all " : ""}${plural(sections, "section")} on one voice`}
            <ChangeMenu label="Use one voice" onPick={replace(recastable)} />
          </div>
        )}
      </Popover>
      <VoiceLibraryDialog
        open={open === "voice"}
        onClose={close}
        onValueChange={(voice) => setPending({ fromIds, to: { kind: "voice", ...voice } })}
      />
      <ManualSpeakerDialog
        scope="recast"
        open={open === "manual"}
        onClose={close}
        name={name}
        onNameChange={setName}
        onSubmit={(to) => setPending({ fromIds, to })}
      />
      <ConfirmRecast
        script={script}
        pending={pending}
        onCancel={() => setPending(null)}
        onConfirm={(narrate) => {
          // Handed over before pending is cleared, and clearing it is what closes the question.
          if (pending) onRecast(pending, narrate);
          setPending(null);
        }}
      />
    </>
  );
}

/**
 * A mode without an entry gives undefined, which the row drops when it joins its facts.
 */
const PREFIXES: Partial<Record<SpeakerMode, string>> = { manual: "Manual", transcription: "Your recording" };

function Member({
  member: { speaker, sections, narrated },
  onPick,
}: {
  member: CastMember;
  onPick: (kind: Kind) => void;
}) {
  const mode = speakerMode(speaker);
  // Missing parts are filtered out before joining. A manual speaker with 4 sections and nothing
  // narrated reads "Manual · 4 sections"; with 2 narrated, "2 narrated" follows.
  const facts = [PREFIXES[mode], plural(sections, "section"), narrated > 0 && `${narrated} narrated`];
  return (
    <li className="flex items-center gap-2.5 px-3.5 py-1.5">
      <SpeakerOrb speaker={speaker} size={28} />
      <div className="min-w-0 flex-1">
        <div className="truncate font-medium">{speakerName(speaker)}</div>
        <div className="truncate text-xs text-muted">{facts.filter(Boolean).join(" · ")}</div>
      </div>
      {mode === "transcription" ? (
        <span className="flex items-center gap-1 text-xs text-muted">
          <Lock size={12} />
          Locked
        </span>
      ) : (
        <ChangeMenu label="Change" onPick={onPick} />
      )}
    </li>
  );
}

/**
 * Offers the two ways to replace a speaker and reports only the kind. Whose sections are meant is
 * already bound into onPick by the caller, so the same menu serves a single row and the whole
 * cast.
 */
const ChangeMenu = ({ label, onPick }: { label: string; onPick: (kind: Kind) => void }) => (
  <Menu
    align="end"
    trigger={
      <Button size="sm">
        {label}
        <ChevronDown className="text-muted" />
      </Button>
    }
  >
    <HintedItem
      icon={<AudioLines />}
      hint="Generate the audio with ElevenLabs"
      onSelect={() => onPick("voice")}
    >
      Choose a voice
    </HintedItem>
    <HintedItem icon={<Mic />} hint="A person records these sections" onSelect={() => onPick("manual")}>
      Manual speaker
    </HintedItem>
  </Menu>
);
