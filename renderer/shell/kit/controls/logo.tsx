import logo from "./logo.svg";

export interface AppLogoProps {
  /** Of the tile, in pixels. */
  size?: number;
  /** The name beside the tile. */
  wordmark?: boolean;
}

export const AppLogo = ({ size = 28, wordmark }: AppLogoProps) => (
  <span className="inline-flex items-center gap-2.5">
    <img
      src={logo}
      width={size}
      height={size}
      alt={wordmark ? "" : "Ostrel"}
      draggable={false}
      className="shrink-0"
    />
    {wordmark && <span className="font-display text-[17px] font-bold text-ink">Ostrel</span>}
  </span>
);
