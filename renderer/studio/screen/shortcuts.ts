import { useEffect, useEffectEvent } from "react";
import { isTyping } from "../../shell/kit/index.ts";

/** Frames that an arrow moves the playhead with Shift. */
const LONG_STEP = 10;

export interface StudioCommands {
  save: () => void;
  undo: () => void;
  redo: () => void;
  duplicate: () => void;
  remove: () => void;
  togglePlay: () => void;
  leave: () => void;
  step: (frames: number) => void;
}

/** The keys of the Video tab, wherever the keyboard is on the page. */
export function useStudioShortcuts(commands: StudioCommands): void {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const mod = event.metaKey || event.ctrlKey;
    const key = event.key.toLowerCase();
    if (mod && key === "s") {
      event.preventDefault();
      return commands.save();
    }
    if (isTyping(event)) return;
    const frames = event.shiftKey ? LONG_STEP : 1;
    const run = mod
      ? { z: event.shiftKey ? commands.redo : commands.undo, y: commands.redo, d: commands.duplicate }[key]
      : { " ": () => event.repeat || commands.togglePlay() }[key];
    if (run) {
      event.preventDefault();
      run();
    } else if (key === "delete" || key === "backspace") commands.remove();
    else if (key === "escape") commands.leave();
    else if (key === "arrowleft") commands.step(-frames);
    else if (key === "arrowright") commands.step(frames);
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => onKeyDown(event);
    addEventListener("keydown", listen);
    return () => removeEventListener("keydown", listen);
  }, []);
}
