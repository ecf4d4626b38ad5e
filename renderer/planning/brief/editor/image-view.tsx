import { NodeViewWrapper, type ReactNodeViewProps } from "@tiptap/react";
import { ImageOff } from "lucide-react";
import { useEffect, useState } from "react";
import { loadable, thumbnail } from "../../../../src/shared/addresses.ts";
import { videoPaths } from "../../../../src/shared/workspace/videos.ts";
import { api } from "../../../api.ts";
import { useFileSource } from "../../../file-source.ts";
import { classes, Picture } from "../../../shell/kit/index.ts";
import { useWorkspace } from "../../../shell/workspace/index.ts";
import { isWorkspacePath } from "../document/addresses.ts";
import { descendants, parseBlocks } from "../document/syntax.ts";

/** The only place where an image's stored path becomes an address. */
export function ImageView({ node, selected }: ReactNodeViewProps) {
  const { src, alt, title } = node.attrs;
  const file = useFileSource(src);
  const address = isWorkspacePath(src) ? thumbnail(file) : loadable(src);
  const mayLoad = useMayLoad(src);
  const look = classes(
    "rounded-lg border border-line",
    selected && "outline-2 outline-offset-2 outline-accent",
  );
  const path = (
    <div
      className={classes(
        look,
        "flex items-center gap-2.5 bg-sunken px-3 py-4 font-mono text-xs break-all text-muted",
      )}
    >
      {mayLoad && <ImageOff size={16} className="shrink-0" aria-label="Missing picture" />}
      {src}
    </div>
  );
  return (
    <NodeViewWrapper data-drag-handle="">
      {mayLoad ? (
        <Picture
          src={address}
          alt={alt ?? ""}
          title={title ?? undefined}
          fallback={path}
          className={classes(look, "max-h-105")}
        />
      ) : (
        path
      )}
    </NodeViewWrapper>
  );
}

/**
 * Asking for a picture on the web sends its address, and whatever the assistant has put into it. So one that isn't in
 * the text without the change that waits for review is loaded only once the user has kept it.
 */
function useMayLoad(src: string): boolean {
  const { activeVideo, reviews } = useWorkspace();
  const [kept, setKept] = useState<string>();
  const path = activeVideo && videoPaths(activeVideo.slug).brief;
  const isOpen = kept === src || !/^https?:/i.test(src);
  useEffect(() => {
    if (isOpen || !path) return;
    let isNewest = true;
    api.reviews.baseline(path).then(
      (text) => {
        const isKept = text === null || picturesOf(text).includes(src);
        if (isNewest && isKept) setKept(src);
      },
      () => {}, // The next listing of the reviews tries again.
    );
    return () => {
      isNewest = false;
    };
  }, [src, isOpen, path, reviews]);
  return isOpen;
}

const picturesOf = (text: string) =>
  descendants(parseBlocks(text)).flatMap((tree) => (tree.type === "image" ? tree.url : []));
