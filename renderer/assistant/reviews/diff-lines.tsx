import { useState } from "react";
import type { ReviewHunk } from "../../../src/shared/assistant/reviews.ts";
import { Button, classes } from "../../shell/kit/index.ts";

/** Lines of one hunk that are shown until the user asks for all. */
const LINE_LIMIT = 200;

export function DiffLines({ removed, added }: Pick<ReviewHunk, "removed" | "added">) {
  const [showsAll, setShowsAll] = useState(false);
  const total = removed.length + added.length;
  const limit = showsAll ? total : LINE_LIMIT;
  return (
    <>
      <div className="font-mono text-xs leading-5">
        {removed.slice(0, limit).map((text, index) => (
          <Line key={index} text={text} isRemoved />
        ))}
        {added.slice(0, Math.max(0, limit - removed.length)).map((text, index) => (
          <Line key={index} text={text} />
        ))}
      </div>
      {total > limit && (
        <div className="border-t border-line p-1">
          <Button variant="ghost" size="sm" className="w-full" onClick={() => setShowsAll(true)}>
            {`Show all ${total} lines`}
          </Button>
        </div>
      )}
    </>
  );
}

function Line({ text, isRemoved }: { text: string; isRemoved?: boolean }) {
  const Text = isRemoved ? "del" : "ins";
  return (
    <div className={classes("flex pr-3", isRemoved ? "bg-danger-soft" : "bg-success-soft")}>
      <span
        className={classes("w-7 shrink-0 text-center", isRemoved ? "text-danger-ink" : "text-success-ink")}
      >
        {isRemoved ? "−" : "+"}
      </span>
      <Text
        className={classes(
          "min-w-0 wrap-anywhere whitespace-pre-wrap select-text",
          isRemoved ? "text-muted" : "no-underline",
        )}
      >
        {text || " "}
      </Text>
    </div>
  );
}
