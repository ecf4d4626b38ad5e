/** Small components that together use all of what the engine gives, each with the frame at which it is shown. */
export const GALLERY: Record<string, { frame: number; source: string }> = {
  Text: {
    frame: 0,
    source: `import { AbsoluteFill } from "ostrel";
      const scripts = ["Café Ångström", "Łódź · Đà Nẵng", "Добрый день", "Καλημέρα"];
      export default () => (
        <AbsoluteFill style={{ background: "#fdf6ec", color: "#222", padding: 80, gap: 30, fontSize: 90 }}>
          {scripts.map((text, index) => <div key={text} style={{ fontWeight: 400 + 100 * index }}>{text}</div>)}
          <code style={{ fontFamily: "JetBrains Mono", fontSize: 70 }}>{"if (a != b) => {}"}</code>
          <b style={{ fontFamily: "Radio Canada Big", fontSize: 120 }}>Headline</b>
        </AbsoluteFill>
      );`,
  },
  Springs: {
    frame: 9,
    source: `import { AbsoluteFill, spring, useCurrentFrame, useVideoConfig } from "ostrel";
      const configs = [{}, { damping: 5 }, { mass: 3 }, { stiffness: 300 }, { damping: 4, overshootClamping: true }];
      export default () => {
        const frame = useCurrentFrame();
        const { fps, width } = useVideoConfig();
        return (
          <AbsoluteFill style={{ background: "#10243e", justifyContent: "space-evenly" }}>
            {configs.map((config, index) => {
              const x = spring({ frame: frame - index, fps, config, to: width * 0.7 });
              return <div key={index} style={{ width: 140, height: 140, borderRadius: 30, background: "#5cf", transform: \`translateX(\${x}px)\` }} />;
            })}
          </AbsoluteFill>
        );
      };`,
  },
  Steps: {
    frame: 26,
    source: `import { AbsoluteFill, Series, useCurrentFrame, useSequenceDuration } from "ostrel";
      function Step({ name, colour, top }: { name: string; colour: string; top: string }) {
        const passed = useCurrentFrame() / useSequenceDuration()!;
        return <>
          <div style={{ position: "absolute", top, height: "30%", width: \`\${100 * passed}%\`, background: colour }} />
          <div style={{ position: "absolute", top, left: 40, fontSize: 150, color: "#fff" }}>{name}</div>
        </>;
      }
      export default () => (
        <AbsoluteFill style={{ background: "#333" }}>
          <Series>
            <Series.Sequence durationInFrames={20}><Step name="Gone" colour="red" top="0%" /></Series.Sequence>
            <Series.Sequence durationInFrames={10}><Step name="Two" colour="#2a9d8f" top="20%" /></Series.Sequence>
            <Series.Sequence durationInFrames={20} offset={-8}><Step name="Three" colour="#e76f51" top="60%" /></Series.Sequence>
          </Series>
        </AbsoluteFill>
      );`,
  },
  Transition: {
    frame: 12,
    source: `import { AbsoluteFill, Easing, interpolate, Sequence, useCurrentFrame } from "ostrel";
      export default () => {
        const passed = interpolate(useCurrentFrame(), [5, 25], [0, 100], {
          extrapolateLeft: "clamp", extrapolateRight: "clamp", easing: Easing.bezier(0.42, 0, 0.58, 1),
        });
        return <>
          <AbsoluteFill style={{ background: "linear-gradient(#264653, #2a9d8f)" }} />
          <Sequence from={5} style={{ clipPath: \`circle(\${passed}% at 100% 100%)\` }}>
            <AbsoluteFill style={{ background: "linear-gradient(45deg, #f4a261, #e9c46a)" }} />
          </Sequence>
        </>;
      };`,
  },
  Images: {
    frame: 3,
    source: `import { AbsoluteFill } from "ostrel";
      import { Img, staticFile } from "ostrel/media";
      const photo = staticFile("assets/photo #1.png");
      export default () => (
        <AbsoluteFill style={{ background: \`url("\${photo}") 0 0 / 25%\`, alignItems: "center", justifyContent: "center" }}>
          <Img src={photo} alt="" style={{ width: "60%", borderRadius: 60, boxShadow: "0 30px 80px #000", rotate: "-6deg" }} />
        </AbsoluteFill>
      );`,
  },
  Footage: {
    frame: 20,
    source: `import { AbsoluteFill, Sequence } from "ostrel";
      import { staticFile, Video } from "ostrel/media";
      const film = staticFile("assets/film.mp4");
      export default () => <>
        <Video src={film} objectFit="fill" muted />
        <Sequence from={10} style={{ inset: "auto 5% 5% auto", width: "45%", height: "45%" }}>
          <Video src={film} startFrom={1} playbackRate={2} style={{ border: "12px solid #fff" }} />
        </Sequence>
      </>;`,
  },
  Sound: {
    frame: 15,
    source: `import { AbsoluteFill, interpolate, useCurrentFrame, useSequenceDuration } from "ostrel";
      import { Audio, buildVolumePerFrame, staticFile } from "ostrel/media";
      const volume = (frame: number) => interpolate(frame, [0, 10, 20, 30], [0, 1, 0.3, 1]);
      export default () => {
        const frame = useCurrentFrame();
        const factors = buildVolumePerFrame({ totalFrames: useSequenceDuration()!, startFromFrame: 5, durationInFrames: 30, volume });
        return (
          <AbsoluteFill style={{ background: "#1d1128", flexDirection: "row", alignItems: "center" }}>
            <Audio src={staticFile("assets/film.mp4")} startFromFrame={5} durationInFrames={30} volume={volume} />
            {factors.map((factor, at) => (
              <div key={at} style={{ flex: 1, margin: 4, height: \`\${90 * factor}%\`, background: at <= frame ? "#ff4d8d" : "#6b5b7b" }} />
            ))}
          </AbsoluteFill>
        );
      };`,
  },
  Drawing: {
    frame: 14,
    source: `import { interpolate, useCurrentFrame } from "ostrel";
      import { staticFile } from "ostrel/media";
      export default () => {
        const left = interpolate(useCurrentFrame(), [0, 20], [1, 0]);
        return (
          <svg viewBox="0 0 100 100" style={{ background: "#fff", width: "100%", height: "100%" }}>
            <defs>
              <linearGradient id="ink"><stop stopColor="#f08" /><stop offset="1" stopColor="#08f" /></linearGradient>
              <clipPath id="round"><circle cx="50" cy="50" r="20" /></clipPath>
            </defs>
            <image href={staticFile("assets/photo #1.png")} x="30" y="30" width="40" height="40" clipPath="url(#round)" />
            <circle cx="50" cy="50" r="35" fill="none" stroke="url(#ink)" strokeWidth="8" pathLength={1} strokeDasharray="1" strokeDashoffset={left} />
          </svg>
        );
      };`,
  },
  Effects: {
    frame: 8,
    source: `import { AbsoluteFill, useCurrentFrame } from "ostrel";
      export default () => (
        <AbsoluteFill style={{ background: "conic-gradient(#f94144, #f9c74f, #43aa8b, #577590, #f94144)", perspective: 1500 }}>
          <div style={{ position: "absolute", inset: "20%", background: "#fff", transform: \`rotateY(\${useCurrentFrame() * 5}deg)\`, mixBlendMode: "difference" }} />
          <div style={{ position: "absolute", inset: "60% 0 0", backdropFilter: "blur(40px) brightness(0.7)" }} />
          <div style={{ position: "absolute", left: "35%", top: "5%", fontSize: 200, filter: "drop-shadow(20px 20px 0 #000)", color: "#fff" }}>FX</div>
        </AbsoluteFill>
      );`,
  },
  OwnFont: {
    frame: 6,
    source: `import { AbsoluteFill, useCurrentFrame } from "ostrel";
      import { staticFile } from "ostrel/media";
      const face = \`@font-face { font-family: Own; src: url("\${staticFile("assets/own.woff2")}") }\`;
      export default () => (
        <AbsoluteFill style={{ background: "#ffd166", alignItems: "center", justifyContent: "center", fontSize: 260 }}>
          <style>{face}</style>
          <span style={{ fontFamily: "Own, serif" }}>Own {useCurrentFrame()}</span>
        </AbsoluteFill>
      );`,
  },
  Late: {
    frame: 30,
    source: `import { useEffect, useState } from "react";
      import { AbsoluteFill, continueRender, delayRender } from "ostrel";
      export default () => {
        const [text, setText] = useState("Too early");
        const [handle] = useState(() => delayRender("a calculation"));
        useEffect(() => {
          const timer = setTimeout(() => { setText("Waited for"); continueRender(handle); }, 50);
          return () => clearTimeout(timer);
        }, [handle]);
        return <AbsoluteFill style={{ background: "#06d6a0", justifyContent: "center", textAlign: "center", fontSize: 180 }}>{text}</AbsoluteFill>;
      };`,
  },
  Broken: {
    frame: 2,
    source: `export default function Broken({ list }: { list?: string[] }) {
        return <ul>{list!.map((item) => <li key={item}>{item}</li>)}</ul>;
      }`,
  },
};
