import type { ChainedCommands, Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import {
  Bold,
  Heading2,
  Heading3,
  Italic,
  List,
  ListOrdered,
  TextQuote,
  type LucideIcon,
} from "lucide-react";
import { IconButton, MenuCheck, MenuLabel } from "../../../shell/kit/index.ts";

interface Format {
  label: string;
  icon: LucideIcon;
  /** The node or mark that it stands for. */
  active: [name: string, attrs?: object];
  toggle: (chain: ChainedCommands) => ChainedCommands;
}

const FORMATS: Format[] = [
  {
    label: "Heading",
    icon: Heading2,
    active: ["heading", { level: 2 }],
    toggle: (chain) => chain.toggleHeading({ level: 2 }),
  },
  {
    label: "Subheading",
    icon: Heading3,
    active: ["heading", { level: 3 }],
    toggle: (chain) => chain.toggleHeading({ level: 3 }),
  },
  { label: "Bold", icon: Bold, active: ["bold"], toggle: (chain) => chain.toggleBold() },
  { label: "Italic", icon: Italic, active: ["italic"], toggle: (chain) => chain.toggleItalic() },
  { label: "Bulleted list", icon: List, active: ["bulletList"], toggle: (chain) => chain.toggleBulletList() },
  {
    label: "Numbered list",
    icon: ListOrdered,
    active: ["orderedList"],
    toggle: (chain) => chain.toggleOrderedList(),
  },
  { label: "Quote", icon: TextQuote, active: ["blockquote"], toggle: (chain) => chain.toggleBlockquote() },
];

function useFormats(editor: Editor) {
  const pressed = useEditorState({
    editor,
    selector: () => FORMATS.map(({ active }) => editor.isActive(...active)),
  });
  return FORMATS.map(({ label, icon: Icon, toggle }, index) => ({
    label,
    icon: <Icon />,
    pressed: pressed[index]!,
    run: () => void toggle(editor.chain().focus()).run(),
  }));
}

export function FormatButtons({ editor }: { editor: Editor }) {
  return (
    <div className="flex gap-0.5">
      {useFormats(editor).map(({ run, ...button }) => (
        <IconButton
          key={button.label}
          {...button}
          onMouseDown={(event) => event.preventDefault()}
          onClick={run}
        />
      ))}
    </div>
  );
}

export function FormatMenu({ editor }: { editor: Editor }) {
  return (
    <>
      <MenuLabel>Format</MenuLabel>
      {useFormats(editor).map(({ label, icon, pressed, run }) => (
        <MenuCheck key={label} icon={icon} checked={pressed} onChange={run}>
          {label}
        </MenuCheck>
      ))}
    </>
  );
}
