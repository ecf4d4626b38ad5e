import { ArrowDown } from "lucide-react";
import { useImperativeHandle, useLayoutEffect, type ReactNode, type Ref } from "react";
import { useStickToBottom } from "use-stick-to-bottom";
import { IconButton } from "../../shell/kit/index.ts";

export interface FollowingAreaHandle {
  showEnd(): void;
}

/** A scroll area that follows its growing content for as long as the user stays at its end. */
export function FollowingArea({
  ref,
  follows,
  children,
}: {
  ref: Ref<FollowingAreaHandle>;
  follows: boolean;
  children: ReactNode;
}) {
  const { scrollRef, contentRef, scrollToBottom, isAtBottom, state } = useStickToBottom({
    initial: "instant",
    resize: "instant",
  });
  const showEnd = () => void scrollToBottom("instant");
  useImperativeHandle(ref, () => ({ showEnd }));

  // The library watches only the content. An area that shrinks, as under a growing composer, would lose its end;
  // one that grows is scrolled up by the browser, which would count as the user leaving the end.
  useLayoutEffect(() => {
    const area = scrollRef.current!;
    if (!follows) return;
    const stayAtEnd = () => {
      // Set through the library, the next scroll event counts as its own.
      if (state.isAtBottom) state.scrollTop = area.scrollHeight;
    };
    // That event may also come before the observer is called.
    const onScroll = () => area.scrollHeight - area.clientHeight - area.scrollTop < 1 && stayAtEnd();
    const observer = new ResizeObserver(stayAtEnd);
    observer.observe(area);
    area.addEventListener("scroll", onScroll, true);
    return () => {
      observer.disconnect();
      area.removeEventListener("scroll", onScroll, true);
    };
  }, [scrollRef, state, follows]);

  return (
    <div className="relative min-h-24 flex-1">
      {/* The library knows its area by an overflow of "auto" along both axes. */}
      <div
        ref={scrollRef}
        role="log"
        aria-label="Conversation"
        className="absolute inset-0 overflow-auto -outline-offset-2"
      >
        <div ref={follows ? contentRef : undefined} className="flex min-h-full flex-col gap-3 p-4">
          {children}
        </div>
      </div>
      {follows && !isAtBottom && (
        <IconButton
          variant="outline"
          label="Jump to the latest message"
          icon={<ArrowDown />}
          className="absolute bottom-2 left-1/2 -translate-x-1/2 rounded-full!"
          onClick={showEnd}
        />
      )}
    </div>
  );
}
