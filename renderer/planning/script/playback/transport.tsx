/*
 * Plays one section at a time, choosing the way by whether the section has timed words. One that
 * has them gets NarrationPlayer, which brings an audio provider of its own; other sections, and
 * the idle bar with its hint, use the player found around this bar. Controls, the clock and the
 * progress bar read their state from that player, so only the item to play is handed down.
 */
import { Gauge } from "lucide-react";
import { memo, useEffect } from "react";
import type { ScriptSection } from "../../../../src/shared/workspace/script.ts";
import { useFileSource } from "../../../file-source.ts";
import {
  AudioPlayButton,
  Button,
  Menu,
  MenuChoice,
  useAudioPlayer,
  useAudioState,
  useAudioTime,
  type AudioItem,
} from "../../../shell/kit/index.ts";
import { formatPlayTime, ProgressBar, useAutoplay } from "./controls.tsx";
import { NarrationPlayer } from "./narration-player.tsx";
import { hasWords, soundPath, takeUrl } from "./sources.ts";

const SPEEDS = [0.25, 0.5, 0.75, 1, 1.25, 1.5, 1.75, 2];
const speedLabel = (speed: number) => (speed === 1 ? "Normal" : `${speed}x`);

interface TransportProps {
  section: ScriptSection | undefined;
  /** Whether any section can be played. */
  hasSound: boolean;
}

/** The bar at the tab's bottom. It starts to play its section whenever it is mounted. */
export const Transport = memo(function Transport({ section, hasSound }: TransportProps) {
  const player = useAudioPlayer();
  // False without a section and for one with words, which sounds through a player of its own. The
  // outer player must then be stopped, or its last sound would go on beneath the new one.
  const usesPlayer = !!section && !hasWords(section);
  useEffect(() => {
    if (!usesPlayer) player.stop();
  }, [player, usesPlayer]);
  const hint = hasSound ? "Play a section to hear it" : "Generate narration to preview audio";
  return (
    <section aria-label="Playback" className="shrink-0 border-t border-line bg-panel px-4 py-2.5">
      {section ? <SectionSound section={section} /> : <Controls hint={hint} />}
    </section>
  );
});

function SectionSound({ section }: { section: ScriptSection }) {
  // The section must have a recording or audio, as there is no path to follow otherwise. Sections
  // of one recording share its file, and the slice tells which part to play.
  const item = {
    id: section.id,
    src: takeUrl(useFileSource(soundPath(section)!), section),
    slice: section.recording,
  };
  // Hooks have to run at each render, so this is called even without a video; the result is passed
  // on only when the take has one.
  const video = takeUrl(useFileSource(section.take?.video ?? ""), section);
  if (!hasWords(section)) return <PlainSound item={item} />;
  return (
    <NarrationPlayer item={item} alignmentPath={section.alignment!} videoSrc={section.take?.video && video} />
  );
}

/**
 * A component of its own because useAutoplay is a hook: Controls may have no item and couldn't
 * call it conditionally.
 */
function PlainSound({ item }: { item: AudioItem }) {
  useAutoplay(item);
  return <Controls item={item} />;
}

function Controls({ item, hint }: { item?: AudioItem; hint?: string }) {
  const player = useAudioPlayer();
  // The menu compares and returns strings, so 1.25 goes in as "1.25" and is turned back into a
  // number for the player.
  const speed = useAudioState((state) => state.speed);
  return (
    <div className="flex items-center gap-3">
      <AudioPlayButton item={item} />
      <Clock />
      <ProgressBar step={0.25} />
      {hint && <span className="truncate text-xs text-muted">{hint}</span>}
      <Menu
        align="end"
        side="top"
        trigger={
          <Button variant="ghost" size="sm" aria-label="Playback speed" icon={<Gauge />}>
            {speed}x
          </Button>
        }
      >
        <MenuChoice
          label="Playback speed"
          value={String(speed)}
          options={SPEEDS.map((one) => ({ value: String(one), label: speedLabel(one) }))}
          onChange={(chosen) => player.setSpeed(Number(chosen))}
        />
      </Menu>
    </div>
  );
}

function Clock() {
  // An unknown length shows as dashes, so that it isn't mistaken for a sound of no length.
  const duration = useAudioState((state) => state.duration);
  return (
    <span className="font-mono text-2xs whitespace-nowrap">
      {formatPlayTime(useAudioTime(), { padded: true })}
      <span className="text-muted">
        {" "}
        / {duration === undefined ? "--:--" : formatPlayTime(duration, { padded: true })}
      </span>
    </span>
  );
}
