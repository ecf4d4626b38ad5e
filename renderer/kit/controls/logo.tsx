export interface AppLogoProps {
  /** Of the tile, in pixels. */
  size?: number;
  /** The name beside the tile. */
  wordmark?: boolean;
}

/** A ring that opens towards a spark: something begun that somebody else can take further. */
export const AppLogo = ({ size = 28, wordmark }: AppLogoProps) => (
  <span className="inline-flex items-center gap-2.5">
    <span
      style={{ width: size, height: size, borderRadius: size * 0.24 }}
      className="grid shrink-0 place-items-center bg-linear-135 from-[#6b1a46] to-[#1a0612] ring-1 ring-line ring-inset"
    >
      <svg
        viewBox="0 0 32 32"
        width={size * 0.72}
        height={size * 0.72}
        fill="none"
        role="img"
        aria-label="Ostrel"
      >
        <path d="M20.6 6.9A10.4 10.4 0 1 0 26.2 19" stroke="#fff" strokeWidth="4.2" strokeLinecap="round" />
        <path
          d="M25.4 4.2c.5 3.4 1.6 4.5 5 5-3.4.5-4.5 1.6-5 5-.5-3.4-1.6-4.5-5-5 3.4-.5 4.5-1.6 5-5Z"
          fill="#fff"
        />
        <path d="M13.4 11.9v8.8l7-4.4z" fill="#fff" />
      </svg>
    </span>
    {wordmark && <span className="font-display text-[17px] font-bold text-ink">Ostrel</span>}
  </span>
);
