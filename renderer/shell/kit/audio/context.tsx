import { Pause, Play } from "lucide-react";
import { createContext, use, useEffect, useState, useSyncExternalStore, type ReactNode } from "react";
import { useStore } from "../../../store.ts";
import { IconButton, type IconButtonProps } from "../controls/button.tsx";
import { classes } from "../dom/classes.ts";
import { toast } from "../overlays/toast.tsx";
import { AudioPlayer, type AudioItem, type AudioState } from "./audio-player.ts";

const Current = createContext<AudioPlayer | null>(null);

/** Gives what it holds one player, which falls silent when they go. */
export function AudioPlayerProvider({ children }: { children: ReactNode }) {
  const [player] = useState(() => new AudioPlayer());
  useEffect(() => () => player.stop(), [player]);
  return <Current value={player}>{children}</Current>;
}

/** The player, to tell it what to do. It never causes a redraw. */
export function useAudioPlayer(): AudioPlayer {
  const player = use(Current);
  if (!player) throw new Error("useAudioPlayer must be used inside AudioPlayerProvider");
  return player;
}

/** One fact of the player, such as whether an item is the loaded one. Redraws only when that changes. */
export function useAudioState<Fact>(select: (state: AudioState) => Fact): Fact {
  const player = useAudioPlayer();
  return useSyncExternalStore(player.subscribe, () => select(player.state));
}

/** The position in seconds. Redraws with every display frame while the player plays. */
export const useAudioTime = (): number => useStore(useAudioPlayer().position);

export const reportUnplayable = () => void toast.error("Could not play this audio.");

interface AudioPlayButtonProps extends Pick<IconButtonProps, "size" | "variant" | "className"> {
  /** Without one, the button is for whatever is loaded. */
  item?: AudioItem;
  /** Follows "Play" and "Pause" in the accessible name. */
  subject?: string;
}

/** Plays and pauses one item. Its click doesn't reach the card or row that it stands in. */
export function AudioPlayButton({ item, subject, className, ...look }: AudioPlayButtonProps) {
  const player = useAudioPlayer();
  const status = useAudioState(({ item: loaded, playing, loading }) => {
    if (!loaded || (item && item.id !== loaded.id)) return item ? "paused" : "empty";
    return loading ? "loading" : playing ? "playing" : "paused";
  });
  const playing = status === "playing" || status === "loading";
  return (
    <IconButton
      variant="solid"
      toggles
      {...look}
      label={[playing ? "Pause" : "Play", subject].filter(Boolean).join(" ")}
      tooltip=""
      icon={playing ? <Pause className="fill-current" /> : <Play className="translate-x-px fill-current" />}
      busy={status === "loading"}
      disabled={status === "empty"}
      onClick={(event) => {
        event.stopPropagation();
        if (playing) player.pause();
        else player.play(item).catch(reportUnplayable);
      }}
      className={classes("rounded-full!", className)}
    />
  );
}
