import {
  Children,
  isValidElement,
  useState,
  type CSSProperties,
  type ReactElement,
  type ReactNode,
} from "react";
import { FrameOffsetProvider, useAbsoluteFrame, useCurrentFrame, useSequenceDuration } from "./frame.tsx";
import { Seeded } from "./random.tsx";

const FILL: CSSProperties = { position: "absolute", inset: 0, width: "100%", height: "100%" };
const FILL_COLUMN: CSSProperties = { ...FILL, display: "flex", flexDirection: "column" };

export interface AbsoluteFillProps {
  style?: CSSProperties | undefined;
  className?: string | undefined;
  children?: ReactNode;
}

/** A block over the whole parent that lays its children out in a column. */
export function AbsoluteFill({ style, className, children }: AbsoluteFillProps) {
  return (
    <div className={className} style={style ? { ...FILL_COLUMN, ...style } : FILL_COLUMN}>
      {children}
    </div>
  );
}

export interface SequenceProps {
  /** The parent's frame at which the children start. */
  from?: number | undefined;
  /** The children are taken away after this many frames; without it, or after Infinity, they stay as long as the parent. */
  durationInFrames?: number | undefined;
  /** "none" puts the children into the parent directly, without a block of their own. */
  layout?: "absolute-fill" | "none" | undefined;
  style?: CSSProperties | undefined;
  className?: string | undefined;
  /** A label for the reader of the code. */
  name?: string | undefined;
  children?: ReactNode;
}

/** Shows its children from a frame on, and starts their frames at 0 there. */
export function Sequence({
  from = 0,
  durationInFrames,
  layout = "absolute-fill",
  style,
  className,
  children,
}: SequenceProps) {
  const absoluteFrame = useAbsoluteFrame();
  const frame = useCurrentFrame() - from;
  const parentDuration = useSequenceDuration();
  // Drawn with the parent, and so the same wherever the children begin.
  const [seed] = useState(() => String(Math.random()));
  // A start that is no number never comes: so it is after a member of a Series that has no length.
  if (!(frame >= 0) || (durationInFrames !== undefined && frame >= durationInFrames)) return null;

  const inherited = parentDuration === undefined ? undefined : Math.max(0, parentDuration - from);
  const hasEnd = durationInFrames !== undefined && durationInFrames !== Infinity;
  const content = <Seeded seed={seed}>{children}</Seeded>;
  return (
    <FrameOffsetProvider
      absoluteFrame={absoluteFrame}
      localFrame={frame}
      sequenceDurationInFrames={hasEnd ? durationInFrames : inherited}
    >
      {layout === "none" ? (
        content
      ) : (
        <div className={className} style={style ? { ...FILL, ...style } : FILL}>
          {content}
        </div>
      )}
    </FrameOffsetProvider>
  );
}

export interface SeriesSequenceProps extends Omit<SequenceProps, "from" | "durationInFrames"> {
  durationInFrames: number;
  /** Frames between the end of the member before and this one; a negative number lets them overlap. */
  offset?: number | undefined;
}

/** Its props are read by the Series around it. */
function SeriesSequence(_props: SeriesSequenceProps): null {
  return null;
}

/** Shows its `Series.Sequence` members one after another. */
export function Series({ children }: { children?: ReactNode }) {
  let cursor = 0;
  return Children.toArray(children)
    .filter((child) => isValidElement(child))
    .map((child) => {
      if (child.type !== SeriesSequence) throw new Error("Series children must be Series.Sequence elements");
      const { offset = 0, ...member } = (child as ReactElement<SeriesSequenceProps>).props;
      const from = cursor + offset;
      cursor = from + member.durationInFrames;
      return <Sequence key={child.key} {...member} from={from} />;
    });
}
Series.Sequence = SeriesSequence;
