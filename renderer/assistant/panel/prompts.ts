import {
  Boxes,
  Clapperboard,
  ClipboardList,
  Eye,
  FileText,
  Gauge,
  Hammer,
  Image,
  Images,
  LayoutPanelTop,
  ListChecks,
  Music,
  Palette,
  Smartphone,
  Timer,
  Type,
  Zap,
  type LucideIcon,
} from "lucide-react";
import { api } from "../../api.ts";
import type { EditorTab } from "../../shell/workspace/index.ts";

/** A ready-made prompt. It goes into the composer, never straight to the assistant. */
export interface LibraryPrompt {
  id: string;
  label: string;
  /** Where the command menu suggests it. */
  tab: EditorTab;
  prompt: string;
  icon: LucideIcon;
}

/** What an empty conversation offers. */
export const QUICK_ACTIONS: readonly (LibraryPrompt & { colour: string })[] = [
  {
    id: "write-script",
    label: "Write a script",
    tab: "script",
    prompt: "Write the script from the brief. Keep it within the target length, one section per spoken beat.",
    icon: FileText,
    colour: "text-accent-ink",
  },
  {
    id: "create-storyboard",
    label: "Create a storyboard",
    tab: "storyboard",
    prompt: "Create the storyboard from the script: one scene per beat, with a frame for each.",
    icon: LayoutPanelTop,
    colour: "text-warning-ink",
  },
  {
    id: "generate-scene",
    label: "Generate a scene",
    tab: "video",
    prompt: "Build the next storyboard scene as a component and place it on the timeline.",
    icon: Clapperboard,
    colour: "text-success-ink",
  },
  {
    id: "different-style",
    label: "Try a different style",
    tab: "brief",
    prompt: "Suggest a different visual style for this video and show me a concept still for it.",
    icon: Palette,
    colour: "text-danger-ink",
  },
];

export const PROMPT_LIBRARY: readonly LibraryPrompt[] = [
  ...QUICK_ACTIONS,
  {
    id: "brief-help",
    label: "Help me write the brief",
    tab: "brief",
    prompt: "Help me write the brief. Ask me what you need to know first.",
    icon: ClipboardList,
  },
  {
    id: "brief-review",
    label: "What's missing from the brief?",
    tab: "brief",
    prompt: "Review the brief and tell me what's missing before I approve it.",
    icon: ListChecks,
  },
  {
    id: "brief-concept",
    label: "Generate a concept still",
    tab: "brief",
    prompt: "Generate a concept still that shows the look described in the brief.",
    icon: Image,
  },
  {
    id: "script-hook",
    label: "Make the hook punchier",
    tab: "script",
    prompt: "Rewrite the opening line of the script so the hook lands in the first three seconds.",
    icon: Zap,
  },
  {
    id: "script-length",
    label: "Fit the target length",
    tab: "script",
    prompt: "Check the script's length against the target and trim or expand it to fit.",
    icon: Timer,
  },
  {
    id: "storyboard-pacing",
    label: "Tighten the pacing",
    tab: "storyboard",
    prompt: "Review the storyboard's pacing and suggest where to split or merge scenes.",
    icon: Gauge,
  },
  {
    id: "storyboard-components",
    label: "Plan shared components",
    tab: "storyboard",
    prompt: "Which shared components does this storyboard need? List them before building anything.",
    icon: Boxes,
  },
  {
    id: "media-missing",
    label: "Make the missing media",
    tab: "media",
    prompt: "Generate narration and every media item that's still missing.",
    icon: Images,
  },
  {
    id: "media-music",
    label: "Add a music bed",
    tab: "media",
    prompt: "Add a music bed that suits the brief's tone, ducked under the narration.",
    icon: Music,
  },
  {
    id: "video-build",
    label: "Build the scenes",
    tab: "video",
    prompt: "Build every scene from the storyboard and place them on the timeline in order.",
    icon: Hammer,
  },
  {
    id: "video-vertical",
    label: "Check the 9:16 layout",
    tab: "video",
    prompt: "Check every scene in the 9:16 format and fix anything that crops or overlaps.",
    icon: Smartphone,
  },
  {
    id: "video-critic",
    label: "Run a critic pass",
    tab: "video",
    prompt: "Watch the whole video as a critic: list the weakest moments and fix the top three.",
    icon: Eye,
  },
  {
    id: "components-title",
    label: "Create a title card",
    tab: "components",
    prompt: "Create a reusable title card component with a title and subtitle prop.",
    icon: Type,
  },
];

const modKey = (platform: string) => (platform === "darwin" ? "⌘" : "Ctrl");

/** The shortcut that opens the command menu. */
export const menuKeys = () => [modKey(api.platform), "K"];
