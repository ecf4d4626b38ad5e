import { Headphones, Square, Volume2 } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import { recallText, rememberText } from "../../local-storage.ts";
import { classes, IconButton, ToggleField, Tooltip } from "../../shell/kit/index.ts";
import { useStore } from "../../store.ts";
import { cardClass } from "../layout.tsx";
import type { Narration } from "../narration.ts";
import { deviceLabel, DeviceSelect } from "./devices.tsx";
import { ReadAloud, scriptParagraphs } from "./read-aloud.ts";

const KEEP_READING_KEY = "narration.readAloud.continue";

interface ScriptPanelProps {
  narration: Narration;
  text: string;
  outputs: readonly MediaDeviceInfo[];
  outputId: string | undefined;
}

/** The text to read, and the system's voice to hear it from first. */
export function ScriptPanel({ narration, text, outputs, outputId }: ScriptPanelProps) {
  const paragraphs = useMemo(() => scriptParagraphs(text), [text]);
  const [continuous, setContinuous] = useState(() => recallText(KEEP_READING_KEY) === "1");
  const [voice] = useState(() => new ReadAloud(narration.context));
  useEffect(() => voice.open(), [voice]);
  useEffect(
    () => voice.configure({ paragraphs, continuous, outputId }),
    [voice, paragraphs, continuous, outputId],
  );
  const { available, playing, loading } = useStore(voice);
  const isSpeaker = /speaker/i.test(deviceLabel(outputs, outputId) ?? "");
  const keepReading = (on: boolean) => {
    setContinuous(on);
    rememberText(KEEP_READING_KEY, on ? "1" : "0");
  };
  return (
    <section aria-label="Script" className={cardClass}>
      <div className="flex items-baseline gap-2.5 px-5 pt-3 pb-2">
        <h3 className="font-semibold">Script</h3>
        <p className="text-sm text-muted">Read it naturally. It doesn't need to be word for word.</p>
      </div>
      {available && (
        <div className="flex items-center gap-2.5 border-y border-line bg-panel px-5 py-1.5 text-xs text-muted">
          <span className="flex shrink-0 items-center gap-1.5">
            <Headphones size={14} />
            Read aloud through
          </span>
          <div className="w-44 shrink-0">
            <DeviceSelect
              label="Read aloud through"
              icon={Volume2}
              placeholder="System output"
              devices={outputs}
              value={outputId}
              onChange={(outputId) => narration.setOptions({ outputId })}
            />
          </div>
          <span className={classes("flex-1", isSpeaker && "text-warning-ink")}>
            {isSpeaker
              ? "The mic may hear speakers. Headphones work best."
              : "Use headphones so the mic doesn't hear it."}
          </span>
          {paragraphs.length > 1 && (
            <Tooltip content="After a paragraph is read to you, carry on with the next one">
              <label className="flex shrink-0 items-center gap-2">
                <ToggleField
                  label="Keep reading"
                  showState={false}
                  checked={continuous}
                  onChange={keepReading}
                />
                Keep reading
              </label>
            </Tooltip>
          )}
        </div>
      )}
      <div className="p-2">
        {paragraphs.map((paragraph, index) => {
          const isRead = playing === index;
          return (
            <div
              key={index}
              onPointerEnter={() => voice.prepare(index)}
              className={classes(
                "group flex items-start gap-4 rounded-md px-3 py-2",
                isRead && "bg-accent-soft",
              )}
            >
              <p className="min-w-0 flex-1 text-lg/8 wrap-break-word whitespace-pre-line select-text">
                {paragraph}
              </p>
              {available && (
                <IconButton
                  label={isRead ? "Stop reading" : "Read this paragraph to me"}
                  tooltip={isRead ? "Stop reading" : "Hear it read to you first"}
                  variant="outline"
                  icon={isRead ? <Square className="scale-75 fill-current" /> : <Volume2 />}
                  busy={isRead && loading}
                  onClick={() => (isRead ? voice.stop() : void voice.play(index))}
                  className={classes(
                    "rounded-full!",
                    !isRead && "opacity-unhovered group-hover:opacity-100 focus-visible:opacity-100",
                  )}
                />
              )}
            </div>
          );
        })}
        {paragraphs.length === 0 && (
          <p className="px-3 py-8 text-center text-muted">This section has no words yet.</p>
        )}
      </div>
    </section>
  );
}
