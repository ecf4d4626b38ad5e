import { StageArt } from "../../../shell/kit/index.ts";

/** A picture that grows out of its clips. */
export const TimelineArt = () => (
  <StageArt>
    <defs>
      <linearGradient id="video-sky" x1="0" y1="0" x2="0.4" y2="1">
        <stop offset="0" stopColor="#3a1030" />
        <stop offset="0.6" stopColor="#a12f69" />
        <stop offset="1" stopColor="#f0a06b" />
      </linearGradient>
      <clipPath id="video-frame">
        <rect x="52" y="26" width="296" height="166" rx="10" />
      </clipPath>
      <filter id="video-shadow" x="-20%" y="-20%" width="140%" height="150%">
        <feDropShadow dx="0" dy="10" stdDeviation="12" floodColor="#1a0612" floodOpacity="0.26" />
      </filter>
    </defs>

    <g filter="url(#video-shadow)">
      <rect x="52" y="26" width="296" height="166" rx="10" fill="url(#video-sky)" />
    </g>
    <g clipPath="url(#video-frame)">
      <circle cx="276" cy="98" r="24" fill="#ffd9a8" />
      <path d="M40 168 118 104l52 44 42-30 74 62 74-40v60H40Z" fill="#6d1d4a" />
      <path d="M40 192c48-34 92-30 138-12s104 6 182-22v50H40Z" fill="#3a0f29" />
    </g>
    <g className="fill-on-picture">
      <circle cx="200" cy="109" r="21" opacity="0.92" />
      <path d="m194 99 16 10-16 10Z" fill="#8a2159" />
    </g>

    <g filter="url(#video-shadow)">
      <rect x="24" y="216" width="352" height="92" rx="12" className="fill-raised stroke-line" />
    </g>
    <g fill="#c24479">
      <rect x="38" y="232" width="92" height="26" rx="5" />
      <rect x="134" y="232" width="128" height="26" rx="5" opacity="0.72" />
      <rect x="266" y="232" width="70" height="26" rx="5" opacity="0.48" />
    </g>
    <g className="stroke-faint" strokeWidth="3" strokeLinecap="round">
      {WAVE.map((height, index) => (
        <path key={index} d={`M${42 + index * 7.2} ${280 - height}v${2 * height}`} />
      ))}
    </g>
    <g className="fill-accent">
      <rect x="199" y="214" width="2" height="92" rx="1" />
      <circle cx="200" cy="214" r="5.5" />
    </g>
  </StageArt>
);

/** Half the heights of the bars under the clips. */
const WAVE = Array.from(
  { length: 44 },
  (_, bar) => 2 + 9 * Math.abs(Math.sin(bar * 0.9) * Math.sin(bar * 0.17)),
);
