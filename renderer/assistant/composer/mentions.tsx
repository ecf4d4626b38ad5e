import { AudioLines, Boxes, Clapperboard, File, Image, X } from "lucide-react";
import {
  imageMediaType,
  REFERENCE_KIND_LABELS,
  type ChatReference,
} from "../../../src/shared/assistant/attachments.ts";
import { FilePicture } from "../../shell/kit/index.ts";

const KIND_ICONS = {
  media: Image,
  narration: AudioLines,
  scene: Clapperboard,
  component: Boxes,
  asset: File,
};

function MentionChip({ reference, onRemove }: { reference: ChatReference; onRemove?: () => void }) {
  const { label, path } = reference;
  const kind = Object.hasOwn(KIND_ICONS, reference.kind) ? reference.kind : "asset";
  const Icon = KIND_ICONS[kind];
  const icon = <Icon size={13} className="shrink-0" />;
  return (
    <li
      title={path ? `${REFERENCE_KIND_LABELS[kind]} · ${path}` : REFERENCE_KIND_LABELS[kind]}
      className="flex h-6 max-w-full items-center gap-1.5 rounded-sm bg-accent-soft px-1.5 text-xs font-medium text-accent-ink"
    >
      {path && (imageMediaType(path) || path.endsWith(".svg")) ? (
        <FilePicture path={path} fallback={icon} className="size-4 shrink-0 rounded-xs object-cover" />
      ) : (
        icon
      )}
      <span className="truncate">{label}</span>
      {onRemove && (
        <button
          type="button"
          data-once
          aria-label={`Remove ${label}`}
          onClick={onRemove}
          className="-mr-0.5 grid size-4 shrink-0 place-items-center rounded-xs hover:bg-accent-soft"
        >
          <X size={12} />
        </button>
      )}
    </li>
  );
}

interface ReferenceTrayProps {
  references: ChatReference[];
  onRemove: (index: number) => void;
}

export const ReferenceTray = ({ references, onRemove }: ReferenceTrayProps) =>
  references.length > 0 && (
    <ul aria-label="Mentioned items" className="flex max-h-24 flex-wrap gap-1 overflow-y-auto px-2 pt-2">
      {references.map((reference, index) => (
        <MentionChip key={index} reference={reference} onRemove={() => onRemove(index)} />
      ))}
    </ul>
  );

export const MessageReferences = ({ references }: { references: ChatReference[] }) =>
  references.length > 0 && (
    <ul className="flex max-w-full flex-wrap justify-end gap-1">
      {references.map((reference, index) => (
        <MentionChip key={index} reference={reference} />
      ))}
    </ul>
  );
