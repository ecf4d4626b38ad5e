import { useLayoutEffect, useRef, useState, type ReactNode } from "react";
import { clamp } from "../../../../src/shared/base/numbers.ts";
import { recallText, rememberText } from "../../../local-storage.ts";
import { RowResizer } from "../../row-resizer.tsx";
import { ComponentPreview, type ComponentPreviewProps } from "../../preview/component-preview.tsx";

const PREVIEW_HEIGHT_KEY = "ostrel.components.preview-height";

// Pixels.
const PREVIEW_MIN = 180;
const EDITOR_MIN = 160;
/** Of the height that there is. */
const PREVIEW_DEFAULT_SHARE = 0.45;

function previewHeights(splitHeight: number, stored: number | null) {
  const largest = Math.max(PREVIEW_MIN, splitHeight - EDITOR_MIN);
  const defaultHeight = Math.round(splitHeight * PREVIEW_DEFAULT_SHARE);
  const fit = (height: number) => clamp(height, PREVIEW_MIN, largest);
  return { largest, defaultHeight, fit, height: fit(stored ?? defaultHeight) };
}

function readPreviewHeight(): number | null {
  const stored = Number(recallText(PREVIEW_HEIGHT_KEY));
  return Number.isFinite(stored) && stored > 0 ? stored : null;
}

/** The preview above what it is a preview of. */
export function PreviewSplit({
  preview,
  children,
}: {
  preview: ComponentPreviewProps | null;
  children: ReactNode;
}) {
  const box = useRef<HTMLDivElement>(null);
  const [splitHeight, setSplitHeight] = useState(0);
  const [stored, setStored] = useState(readPreviewHeight);
  useLayoutEffect(() => {
    const measure = () => setSplitHeight(box.current!.clientHeight);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(box.current!);
    return () => observer.disconnect();
  }, []);

  const { largest, defaultHeight, fit, height } = previewHeights(splitHeight, stored);
  const resize = (wanted: number, done: boolean) => {
    setStored(fit(wanted));
    if (done) rememberText(PREVIEW_HEIGHT_KEY, String(Math.round(fit(wanted))));
  };
  return (
    <div ref={box} className="flex min-h-0 flex-1 flex-col">
      {preview && (
        <>
          <div style={{ height }} className="shrink-0">
            <ComponentPreview {...preview} />
          </div>
          <RowResizer
            label="Resize preview"
            height={height}
            min={PREVIEW_MIN}
            max={largest}
            defaultHeight={defaultHeight}
            grows="down"
            onResize={resize}
          />
        </>
      )}
      {children}
    </div>
  );
}
