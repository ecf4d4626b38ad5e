import { createContext, use, useLayoutEffect, useMemo, useRef, useState, type ReactNode } from "react";
import { PreviewDialog, toast, type PreviewRequest } from "../../shell/kit/index.ts";
import { tabLock, useWorkspace, type EditorTab } from "../../shell/workspace/index.ts";
import { componentRequests, planOpenRequests } from "../requests.ts";
import type { ToolLink } from "./tools.ts";

interface Links {
  follow(link: ToolLink): void;
  preview(request: PreviewRequest): void;
}

const LinksContext = createContext<Links | null>(null);
export const useLinks = () => use(LinksContext)!;

/** Follows the links inside it, so that hundreds of lines needn't each watch the workspace. */
export function LinkProvider({ children }: { children: ReactNode }) {
  const [preview, setPreview] = useState<PreviewRequest | null>(null);
  const workspace = useWorkspace();
  const latest = useRef(workspace);
  useLayoutEffect(() => {
    latest.current = workspace;
  });

  const links = useMemo((): Links => {
    /** Returns whether it went there. */
    const openTab = (tab: EditorTab, video?: string) => {
      const { activeVideo, videos, workflow, setActiveVideo, setTab } = latest.current;
      const isOtherVideo = video !== undefined && video !== activeVideo?.slug;
      const obstacle = !isOtherVideo
        ? tabLock(tab, workflow)
        : videos.some(({ slug }) => slug === video)
          ? null
          : `No video named ${video}.`;
      if (obstacle) toast(obstacle);
      else if (isOtherVideo) setActiveVideo(video, tab);
      else setTab(tab);
      return !obstacle;
    };
    return {
      preview: setPreview,
      follow(link) {
        if (link.kind === "plan") planOpenRequests.request(true);
        else if (link.kind === "preview") setPreview({ title: link.title, path: link.path, kind: "image" });
        else if (link.kind === "tab") openTab(link.tab, link.video);
        else if (openTab("components")) componentRequests.request(link.path);
      },
    };
  }, []);

  return (
    <LinksContext value={links}>
      {children}
      <PreviewDialog preview={preview} onClose={() => setPreview(null)} />
    </LinksContext>
  );
}
