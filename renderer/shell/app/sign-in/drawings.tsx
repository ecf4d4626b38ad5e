import type { ReactNode } from "react";

/** A four-pointed star, as in the logo. */
const Sparkle = ({ x, y, size }: { x: number; y: number; size: number }) => (
  <path
    transform={`translate(${x} ${y}) scale(${size})`}
    d="M0-1C.1-.3.3-.1 1 0 .3.1.1.3 0 1-.1.3-.3.1-1 0-.3-.1-.1-.3 0-1Z"
    className="fill-accent"
  />
);

const Dot = ({ x, y, r = 2.5 }: { x: number; y: number; r?: number }) => (
  <circle cx={x} cy={y} r={r} className="fill-accent-line" />
);

interface SceneProps {
  /** Of the ids inside: two drawings may stand on one page. */
  prefix: string;
  children: ReactNode;
}

const Scene = ({ prefix, children }: SceneProps) => (
  <svg viewBox="0 0 320 240" className="overflow-visible">
    <defs>
      <radialGradient id={`${prefix}-glow`}>
        <stop offset="0" stopColor="var(--accent)" stopOpacity="0.26" />
        <stop offset="0.6" stopColor="var(--accent)" stopOpacity="0.1" />
        <stop offset="1" stopColor="var(--accent)" stopOpacity="0" />
      </radialGradient>
      <linearGradient id={`${prefix}-berry`} x1="0" y1="0" x2="1" y2="1">
        <stop offset="0" stopColor="#d2588d" />
        <stop offset="1" stopColor="#8a2159" />
      </linearGradient>
      <linearGradient id={`${prefix}-plum`} x1="0" y1="0" x2="1" y2="1">
        <stop offset="0" stopColor="#5c1a40" />
        <stop offset="1" stopColor="#2a0c1e" />
      </linearGradient>
      <filter id={`${prefix}-shadow`} x="-20%" y="-20%" width="140%" height="150%">
        <feDropShadow dx="0" dy="8" stdDeviation="9" floodColor="#1a0612" floodOpacity="0.22" />
      </filter>
    </defs>
    <ellipse cx="160" cy="128" rx="168" ry="118" fill={`url(#${prefix}-glow)`} />
    {children}
  </svg>
);

const Badge = ({ prefix, x, y, children }: SceneProps & { x: number; y: number }) => (
  <g transform={`translate(${x} ${y})`} filter={`url(#${prefix}-shadow)`}>
    <circle r="20" className="fill-raised stroke-line" />
    {children}
  </g>
);

/** Lengths of the lines of a written page; 0 is the blank between two paragraphs. */
const LINES = [84, 70, 80, 0, 76, 86, 48];

/** A script and the clapperboard that waits for it. */
export function CreateAccountArt() {
  const prefix = "create-account";
  return (
    <Scene prefix={prefix}>
      <g transform="rotate(-8 128 108)" filter={`url(#${prefix}-shadow)`}>
        <rect x="68" y="26" width="122" height="156" rx="10" className="fill-raised stroke-line" />
        <rect x="86" y="44" width="54" height="9" rx="4.5" fill={`url(#${prefix}-berry)`} />
        {LINES.map((width, index) => (
          <rect
            key={index}
            x="86"
            y={68 + index * 13}
            width={width}
            height="5"
            rx="2.5"
            className="fill-press"
          />
        ))}
      </g>
      <g transform="rotate(6 206 164)">
        <g filter={`url(#${prefix}-shadow)`}>
          <g transform="rotate(-14 140 120)">
            <Slate prefix={prefix} y={98} />
          </g>
          <rect x="138" y="118" width="136" height="92" rx="9" fill={`url(#${prefix}-plum)`} />
          <Slate prefix={prefix} y={118} />
        </g>
        <circle cx="206" cy="174" r="21" fill={`url(#${prefix}-berry)`} />
        <path
          d="M200.5 164.4v19.2a1.5 1.5 0 0 0 2.3 1.3l15-9.6a1.5 1.5 0 0 0 0-2.6l-15-9.6a1.5 1.5 0 0 0-2.3 1.3Z"
          fill="#fff"
        />
      </g>
      <Badge prefix={prefix} x={256} y={62}>
        <path
          d="M0 9.2C-6.6 4.6-9.4 1-9.4-2.6A4.9 4.9 0 0 1-.1-4.6h.2A4.9 4.9 0 0 1 9.4-2.6C9.4 1 6.6 4.6 0 9.2Z"
          className="fill-accent"
        />
      </Badge>
      <Sparkle x={216} y={34} size={11} />
      <Sparkle x={38} y={74} size={8} />
      <Sparkle x={104} y={214} size={7} />
      <Dot x={50} y={170} />
      <Dot x={292} y={112} />
      <Dot x={236} y={18} r={2} />
    </Scene>
  );
}

/** The striped stick of a clapperboard. */
const Slate = ({ prefix, y }: { prefix: string; y: number }) => (
  <g>
    <clipPath id={`${prefix}-slate-${y}`}>
      <rect x="138" y={y} width="136" height="19" rx="5" />
    </clipPath>
    <g clipPath={`url(#${prefix}-slate-${y})`}>
      <rect x="138" y={y} width="136" height="19" fill="#fbeef4" />
      {[0, 1, 2, 3, 4].map((stripe) => (
        <path key={stripe} d={`M${146 + stripe * 30} ${y}h15l-10 19h-15Z`} fill="#3d1029" />
      ))}
    </g>
  </g>
);

const CODE_BOXES = [0, 1, 2, 3, 4, 5];

/** A letter with a code in it. */
export function CheckEmailArt() {
  const prefix = "check-email";
  return (
    <Scene prefix={prefix}>
      <g filter={`url(#${prefix}-shadow)`}>
        <rect x="68" y="106" width="184" height="112" rx="12" fill={`url(#${prefix}-berry)`} />
        <path d="M70 212 136 158M250 212 184 158" stroke="#fff" strokeOpacity="0.28" strokeWidth="2" />
        <path
          d="M70 111c2-3 5.5-5 10-5h160c4.5 0 8 2 10 5l-80 62a16 16 0 0 1-20 0Z"
          fill={`url(#${prefix}-plum)`}
        />
      </g>
      <g filter={`url(#${prefix}-shadow)`}>
        <path
          d="M84 30h152a12 12 0 0 1 12 12v38a12 12 0 0 1-12 12h-62l-14 14-14-14H84a12 12 0 0 1-12-12V42a12 12 0 0 1 12-12Z"
          className="fill-raised stroke-line"
        />
        {CODE_BOXES.map((index) => (
          <g key={index} transform={`translate(${86 + index * 25.5} 47)`}>
            <rect width="20" height="27" rx="5" className="fill-accent-soft stroke-accent-line" />
            <circle cx="10" cy="13.5" r="3" className="fill-accent" />
          </g>
        ))}
      </g>
      <Badge prefix={prefix} x={254} y={196}>
        <path
          d="m-8 .5 5.5 5.5L8-5.5"
          fill="none"
          strokeWidth="4"
          strokeLinecap="round"
          strokeLinejoin="round"
          className="stroke-success"
        />
      </Badge>
      <Sparkle x={44} y={62} size={10} />
      <Sparkle x={282} y={84} size={8} />
      <Sparkle x={48} y={196} size={7} />
      <Dot x={272} y={30} />
      <Dot x={36} y={128} />
      <Dot x={292} y={146} r={2} />
    </Scene>
  );
}
