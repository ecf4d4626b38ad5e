import { NodeViewWrapper, type ReactNodeViewProps } from "@tiptap/react";
import { ImageOff } from "lucide-react";
import { useState } from "react";
import { loadable } from "../../../../src/shared/addresses.ts";
import { useFileSource } from "../../../file-source.ts";
import { classes } from "../../../shell/kit/index.ts";
import { isWorkspacePath } from "../document/addresses.ts";

/** The only place where an image's stored path becomes an address. */
export function ImageView({ node, selected }: ReactNodeViewProps) {
  const { src, alt, title } = node.attrs;
  const file = useFileSource(src);
  const address = isWorkspacePath(src) ? file : loadable(src);
  const [failed, setFailed] = useState<string>();
  const look = classes(
    "rounded-lg border border-line",
    selected && "outline-2 outline-offset-2 outline-accent",
  );
  return (
    <NodeViewWrapper data-drag-handle="">
      {failed === address ? (
        <div
          className={classes(
            look,
            "flex items-center gap-2.5 bg-sunken px-3 py-4 font-mono text-xs break-all text-muted",
          )}
        >
          <ImageOff size={16} className="shrink-0" aria-label="Missing picture" />
          {src}
        </div>
      ) : (
        <img
          src={address}
          alt={alt ?? ""}
          title={title ?? undefined}
          draggable={false}
          onError={() => setFailed(address)}
          className={classes(look, "max-h-105")}
        />
      )}
    </NodeViewWrapper>
  );
}
