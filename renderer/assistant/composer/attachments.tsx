import { File, FileHeadphone, FileImage, FilePlay, X } from "lucide-react";
import { formatBytes, type ChatAttachment } from "../../../src/shared/assistant/attachments.ts";
import { classes, FilePicture, previewKindFor, Spinner, type PreviewRequest } from "../../shell/kit/index.ts";
import type { PendingAttachment } from "./draft.ts";

const isPicture = ({ kind }: ChatAttachment) => kind === "image" || kind === "svg";

function Thumb({ attachment, size }: { attachment: ChatAttachment; size: "sm" | "md" }) {
  const { kind, path } = attachment;
  const Icon =
    kind === "audio" ? FileHeadphone : kind === "video" ? FilePlay : isPicture(attachment) ? FileImage : File;
  const icon = <Icon size={size === "sm" ? 16 : 20} strokeWidth={1.75} />;
  return (
    <span
      className={classes(
        "flex shrink-0 items-center justify-center overflow-hidden rounded-sm bg-sunken text-muted",
        size === "sm" ? "size-8" : "size-11",
      )}
    >
      {isPicture(attachment) && path ? (
        <FilePicture
          path={path}
          fallback={icon}
          className={classes("size-full", kind === "svg" ? "object-contain" : "object-cover")}
        />
      ) : (
        icon
      )}
    </span>
  );
}

interface AttachmentTrayProps {
  attachments: PendingAttachment[];
  onRemove: (id: string) => void;
}

export const AttachmentTray = ({ attachments, onRemove }: AttachmentTrayProps) =>
  attachments.length > 0 && (
    <ul aria-label="Attached files" className="flex max-h-28 flex-wrap gap-1.5 overflow-y-auto px-2 pt-2">
      {attachments.map((attachment) => {
        const { id, name, kind, size, saving } = attachment;
        return (
          <li
            key={id}
            className="group relative flex max-w-44 items-center gap-2 rounded-md border border-line bg-panel p-1 pr-2.5"
          >
            <span className="relative flex">
              <Thumb attachment={attachment} size="sm" />
              {saving && (
                <span className="absolute inset-0 grid place-items-center rounded-sm bg-picture-shade text-on-picture">
                  <Spinner size={14} />
                </span>
              )}
            </span>
            <span className="min-w-0">
              <span className="block truncate text-xs font-medium">{name}</span>
              <span className="block text-2xs text-muted">
                {saving ? "Saving…" : formatBytes(size) || kind}
              </span>
            </span>
            <button
              type="button"
              data-once
              aria-label={`Remove ${name}`}
              onClick={() => onRemove(id)}
              className="absolute -top-1.5 -right-1.5 grid size-4.5 place-items-center rounded-full bg-tip text-on-tip opacity-unhovered transition-opacity group-hover:opacity-100 focus-visible:opacity-100"
            >
              <X size={11} strokeWidth={2.5} />
            </button>
          </li>
        );
      })}
    </ul>
  );

interface MessageAttachmentsProps {
  attachments: ChatAttachment[];
  onPreview: (preview: PreviewRequest) => void;
}

export const MessageAttachments = ({ attachments, onPreview }: MessageAttachmentsProps) =>
  attachments.length > 0 && (
    <div className="flex flex-wrap justify-end gap-1.5">
      {attachments.map((attachment, index) => {
        const { name, path } = attachment;
        const kind = previewKindFor(path);
        return (
          <button
            key={index}
            type="button"
            aria-label={name}
            title={`${name} · ${path}`}
            disabled={!kind || kind === "component"}
            onClick={() => kind && onPreview({ title: name, path, kind })}
            className="flex max-w-full items-center gap-2 rounded-md border border-line bg-raised p-0.5 transition-colors enabled:hover:border-faint"
          >
            <Thumb attachment={attachment} size="md" />
            {!isPicture(attachment) && <span className="truncate pr-2 text-xs font-medium">{name}</span>}
          </button>
        );
      })}
    </div>
  );
