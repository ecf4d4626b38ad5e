import { Check, Clock, Users } from "lucide-react";
import type { Voice } from "../../../../src/shared/voices.ts";
import { Button, classes, toast, useAudioPlayer, useAudioState } from "../../../shell/kit/index.ts";
import { colorsFor } from "../orb/paint.ts";
import { VoiceOrb } from "../orb/voice-orb.tsx";
import { formatCount, formatLibraryAge, languageName, titleCase, voiceFlag } from "./voice-facts.ts";

interface VoiceRowProps {
  voice: Voice;
  /** The address of its sample. */
  sample: string | undefined;
  current: boolean;
  added: boolean;
  busy: "use" | "add" | undefined;
  onUse: () => void;
  onAdd: () => void;
}

export function VoiceRow({ voice, sample, current, added, busy, onUse, onAdd }: VoiceRowProps) {
  const { voiceId: id, name, accent, usageCharacterCount1y: usage } = voice;
  const player = useAudioPlayer();
  const playing = useAudioState((state) => state.playing && state.item?.id === id);
  const toggle = () => {
    if (playing) player.stop();
    else player.play({ id, src: sample! }).catch(() => toast.error("Could not play this voice sample."));
  };
  const flag = voiceFlag(voice);
  const age = formatLibraryAge(voice.dateUnix);
  const moreLanguages = (voice.verifiedLanguages?.length ?? 0) - 1;
  return (
    <li
      aria-current={current || undefined}
      className={classes(
        "group flex items-center gap-3 rounded-lg px-2 py-2",
        current ? "bg-accent-soft" : "hover:bg-hover",
      )}
    >
      <button
        type="button"
        aria-label={sample ? `${playing ? "Pause" : "Play"} ${name}` : name}
        disabled={!sample}
        onClick={toggle}
        className="rounded-full"
      >
        <VoiceOrb
          colors={colorsFor(id)}
          seed={id}
          playing={playing}
          showPlay={!!sample}
          className={
            playing
              ? undefined
              : "*:data-mark:opacity-unhovered group-focus-within:*:data-mark:opacity-100 group-hover:*:data-mark:opacity-100"
          }
        />
      </button>
      <div className="min-w-0 flex-1">
        <div className="truncate text-base font-medium">{name}</div>
        <div className="flex gap-1.5 text-xs whitespace-nowrap text-muted">
          {flag && <span aria-hidden>{flag}</span>}
          <span className="truncate">
            {[languageName(voice.language), accent && titleCase(accent)].filter(Boolean).join(" · ")}
          </span>
          {moreLanguages > 0 && <span className="text-faint">+{moreLanguages}</span>}
        </div>
      </div>
      {/* Facts and buttons share one place. The buttons stay within the keyboard's reach while they aren't seen. */}
      <div className="grid items-center justify-items-end *:col-start-1 *:row-start-1 finger:flex finger:gap-3">
        <div
          className={classes(
            "flex items-center gap-3 text-xs text-muted tabular-nums group-focus-within:invisible group-hover:invisible [&_span]:flex [&_span]:items-center [&_span]:gap-1",
            busy && "invisible",
          )}
        >
          {age && (
            <span>
              <Clock size={12} />
              {age}
            </span>
          )}
          {usage !== undefined && (
            <span>
              <Users size={12} />
              {formatCount(usage)}
            </span>
          )}
          {current && <Check size={16} aria-label="Current voice" className="text-accent-ink" />}
        </div>
        <div
          className={classes(
            "relative flex gap-1.5 group-focus-within:opacity-100 group-hover:opacity-100",
            !busy && "opacity-unhovered",
          )}
        >
          <Button variant="solid" disabled={!!busy} busy={busy === "use"} onClick={onUse}>
            Use
          </Button>
          {voice.publicOwnerId && (
            <Button disabled={!!busy || added} busy={busy === "add"} onClick={onAdd}>
              {added ? "Added" : "Add"}
            </Button>
          )}
        </div>
      </div>
    </li>
  );
}
