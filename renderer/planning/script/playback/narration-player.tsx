/*
 * Plays one narration beside its transcript and, where the take has one, its camera video. The
 * word timings are read first, and as long as there are none no audio player is mounted, so
 * nothing sounds. After that the transcript, the scrubbing bar and the video take time and state
 * from the one AudioPlayerProvider around them instead of passing them to each other. The sound is
 * the clock: the muted video is only moved to follow it.
 */
import { Fragment, memo, useEffect, useRef, useState } from "react";
import { wordsFromAlignment, type WordTiming } from "../../../../src/shared/transcript.ts";
import { api } from "../../../api.ts";
import { useFileSource } from "../../../file-source.ts";
import {
  AudioPlayButton,
  AudioPlayerProvider,
  useAudioPlayer,
  useAudioState,
  useAudioTime,
  type AudioItem,
} from "../../../shell/kit/index.ts";
import { formatPlayTime, ProgressBar, useAutoplay } from "./controls.tsx";

/** Moving a video is costly, so it may be this many seconds off the sound. */
const DRIFT_SECONDS = 0.15;

interface NarrationPlayerProps {
  item: AudioItem;
  /** Workspace path of the timing file. */
  alignmentPath: string;
  /** The take's camera video. */
  videoSrc?: string;
}

/** Plays a narration with its words, the one being spoken marked. */
export function NarrationPlayer({ item, alignmentPath, videoSrc }: NarrationPlayerProps) {
  const words = useWords(alignmentPath);
  if (!words) {
    return (
      <p className="flex min-h-8 items-center text-sm text-muted">
        {words === undefined
          ? "Loading transcript…"
          : "This narration has no word timings yet. Generate it again to sync the transcript."}
      </p>
    );
  }
  return (
    <AudioPlayerProvider>
      <div className="flex gap-4 pt-1 pb-2.5">
        {videoSrc && <NarrationVideo src={videoSrc} />}
        <Transcript words={words} />
      </div>
      <Scrubbing item={item} />
    </AudioPlayerProvider>
  );
}

/** Undefined until the file has been read, null when it has no timings. Follows the file. */
function useWords(path: string): WordTiming[] | null | undefined {
  const [words, setWords] = useState<WordTiming[] | null>();
  const version = useFileSource(path);
  useEffect(() => {
    // Reads can finish out of order, so one overtaken by a new path, a new version or unmounting
    // must not set its words. The words found before stay on show until the newer read is through.
    let isNewest = true;
    void api.files
      .read(path)
      .then((text) => {
        // A failed read, broken JSON or a missing list of characters all end in the catch below as
        // null, which is shown as having no word timings.
        const alignment = JSON.parse(text);
        const characters = alignment.characters.map(String);
        return characters.length > 0 ? wordsFromAlignment({ ...alignment, characters }) : null;
      })
      .catch(() => null)
      .then((found) => isNewest && setWords(found));
    return () => {
      isNewest = false;
    };
  }, [path, version]);
  return words;
}

function Scrubbing({ item }: { item: AudioItem }) {
  useAutoplay(item);
  const time = useAudioTime();
  const duration = useAudioState((state) => state.duration ?? 0);
  return (
    <div className="flex items-center gap-3 font-mono text-2xs text-muted">
      <AudioPlayButton item={item} subject="audio" />
      {formatPlayTime(time)}
      <ProgressBar step={0.05} />
      {formatPlayTime(duration - time)}
    </div>
  );
}

/**
 * Renders at each change of the time but hands on only a count and a flag, so the memoised Words
 * are drawn again only when a word begins or ends.
 */
function Transcript({ words }: { words: WordTiming[] }) {
  const time = useAudioTime();
  // Word timings may run past the sound's length, so being within 0.01 s of the end marks every
  // word as spoken. While the length is unknown, Infinity keeps this false.
  const hasEnded = time >= useAudioState((state) => state.duration ?? Infinity) - 0.01;
  // With words ending at 0.4, 0.9 and 1.5, a time of 0.9 gives index 2, since a word is over at
  // the moment it ends. In a pause this is the coming word, not yet marked as current.
  const next = hasEnded ? -1 : words.findIndex(({ end }) => end > time);
  return (
    <Words
      words={words}
      spoken={next < 0 ? words.length : next}
      isSpeaking={next >= 0 && words[next]!.start <= time}
    />
  );
}

/** `spoken` counts the words that are over; `isSpeaking` tells whether the next one has begun. */
const Words = memo(function Words({
  words,
  spoken,
  isSpeaking,
}: {
  words: WordTiming[];
  spoken: number;
  isSpeaking: boolean;
}) {
  const box = useRef<HTMLParagraphElement>(null);
  // Fragments add no elements and the spaces are text nodes, so children holds one span for each
  // word, in order. Once all are spoken the index is past the end and nothing scrolls.
  useEffect(() => void box.current!.children[spoken]?.scrollIntoView({ block: "nearest" }), [spoken]);
  return (
    <p ref={box} className="max-h-24 flex-1 overflow-y-auto px-0.5 text-md leading-6">
      {words.map(({ text }, index) => (
        <Fragment key={index}>
          <span
            data-state={index < spoken ? "spoken" : index === spoken && isSpeaking ? "current" : "unspoken"}
            className="-mx-0.5 rounded-xs px-0.5 data-[state=current]:bg-accent data-[state=current]:text-on-accent data-[state=unspoken]:text-faint"
          >
            {text}
          </span>{" "}
        </Fragment>
      ))}
    </p>
  );
});

function NarrationVideo({ src }: { src: string }) {
  const player = useAudioPlayer();
  const playing = useAudioState((state) => state.playing);
  const video = useRef<HTMLVideoElement>(null);
  // A new source starts out paused, so src has to run this again as well. A rejected play(), such
  // as one cut short by pause(), is ignored.
  useEffect(() => {
    if (playing) video.current!.play().catch(() => {});
    else video.current!.pause();
  }, [playing, src]);
  useEffect(() => {
    const element = video.current!;
    // Subscribing directly spares a render at each step of the time. With the sound at 3.0 s, a
    // video at 2.9 is left alone and one at 2.8 is moved.
    return player.position.subscribe(() => {
      const time = player.position.state;
      if (Math.abs(element.currentTime - time) > DRIFT_SECONDS) element.currentTime = time;
    });
  }, [player]);
  return (
    <video
      ref={video}
      src={src}
      muted
      playsInline
      preload="auto"
      className="h-24 shrink-0 rounded-md bg-sunken"
    />
  );
}
