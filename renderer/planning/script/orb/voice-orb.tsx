/*
 * Shows a voice's picture as a round image, with a play or pause mark over it on request. VoiceOrb
 * asks for the picture by colours and seed; it is painted once on a shared canvas, kept as a data
 * URL and scaled to the wanted size by the page.
 */
import { Pause, Play } from "lucide-react";
import type { Speaker } from "../../../../src/shared/workspace/script.ts";
import { classes } from "../../../shell/kit/index.ts";
import { colorsFor, ORB_SIZE, orbPixels, type ColourPair } from "./paint.ts";

export interface VoiceOrbProps {
  colors?: ColourPair;
  /**
   * Decides where the colour blobs lie. Without it the joined colours serve as the seed.
   */
  seed?: string;
  /** In pixels. */
  size?: number;
  /**
   * Chooses between the two marks, so it shows only together with `showPlay`.
   */
  playing?: boolean;
  /** Puts a play or pause mark over the picture. */
  showPlay?: boolean;
  className?: string;
}

export function VoiceOrb({
  colors = colorsFor(""),
  seed,
  size = 36,
  playing,
  showPlay,
  className,
}: VoiceOrbProps) {
  // At the default size, 36 * 0.34 rounds to 12, which is also the smallest disc.
  const disc = Math.max(12, Math.round(size * 0.34));
  const Mark = playing ? Pause : Play;
  return (
    <span
      style={{ width: size, height: size }}
      className={classes("relative grid shrink-0 place-items-center rounded-full", className)}
    >
      <img
        src={orbSrc({ colors, seed: seed || colors.join("") }) || undefined}
        alt=""
        draggable={false}
        className="absolute size-full rounded-full"
      />
      {showPlay && (
        <span
          data-mark=""
          style={{ width: disc, height: disc }}
          className="pointer-events-none relative grid place-items-center rounded-full bg-on-picture text-picture-shade"
        >
          <Mark size={Math.max(7, Math.round(disc * 0.42))} className="fill-current" />
        </span>
      )}
    </span>
  );
}

/**
 * The id is the seed, so a new name leaves the picture as it is.
 */
export const SpeakerOrb = ({
  speaker: { id, colors },
  ...look
}: { speaker: Pick<Speaker, "id" | "colors"> } & Pick<VoiceOrbProps, "size" | "className">) => (
  <VoiceOrb colors={colors ?? colorsFor(id)} seed={id} {...look} />
);

/**
 * Kept as long as the module lives. Size is not part of the key.
 */
const pictures = new Map<string, string>();

function orbSrc(orb: { colors: ColourPair; seed: string }): string {
  const key = [...orb.colors, orb.seed].join("|");
  if (!pictures.get(key)) pictures.set(key, paintOrb(orb));
  return pictures.get(key)!;
}

let canvas: HTMLCanvasElement | undefined;

function paintOrb(orb: { colors: ColourPair; seed: string }): string {
  // One canvas serves all pictures, as each painting overwrites every pixel.
  canvas ??= Object.assign(document.createElement("canvas"), { width: ORB_SIZE, height: ORB_SIZE });
  const context = canvas.getContext("2d", { willReadFrequently: true });
  context?.putImageData(new ImageData(orbPixels(orb), ORB_SIZE), 0, 0);
  return context ? canvas.toDataURL() : "";
}
