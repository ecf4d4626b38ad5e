import { useState, type ReactNode } from "react";
import { defaultComponents, Streamdown, type Components } from "streamdown/core";
import { api } from "../../api.ts";
import { toastError } from "../../shell/kit/index.ts";
import { textOf } from "../conversation/messages.ts";

/**
 * Opens an address in the system's browser; anything but https and mailto stays plain text. It has no `href`: the
 * browser looks up such hosts ahead of a click, and a name can carry workspace text away.
 */
function Link({ address, children }: { address: string; children: ReactNode }) {
  if (!/^(https:\/\/|mailto:)/i.test(address)) return children;
  const open = () => api.app.openExternal(address).catch(toastError);
  return (
    <span
      role="link"
      tabIndex={0}
      title={address}
      onClick={open}
      onKeyDown={({ key }) => key === "Enter" && open()}
    >
      {children}
    </span>
  );
}

/** Plain elements, styled by `chat.css`, in place of the library's own with their menus and loaders. */
const COMPONENTS: Components = {
  ...Object.fromEntries(Object.keys(defaultComponents).map((tag) => [tag, tag])),
  a: ({ href, children }) => <Link address={textOf(href)}>{children}</Link>,
  // Loading a picture would send its address, and whatever the model has put into it.
  img: ({ src, alt }) => <Link address={textOf(src)}>{alt || textOf(src)}</Link>,
  // Their numbers, points, bar and first column stand where the text begins.
  ol: ({ start, children }) => (
    <ol dir="auto" start={start}>
      {children}
    </ol>
  ),
  ul: ({ children }) => <ul dir="auto">{children}</ul>,
  blockquote: ({ children }) => <blockquote dir="auto">{children}</blockquote>,
  table: ({ children }) => (
    <div className="chat-table">
      <table dir="auto">{children}</table>
    </div>
  ),
};
/** Without a plugin that parses it, raw HTML stays text. */
const NO_PLUGINS: [] = [];

/** What the model has written. While it grows, unfinished marks are completed and only its last block is parsed again. */
export function Markdown({ text, growing }: { text: string; growing: boolean }) {
  // Another mode would build the elements anew, and drop what the reader has selected.
  const [mode] = useState<"streaming" | "static">(growing ? "streaming" : "static");
  return (
    <Streamdown
      mode={mode}
      parseIncompleteMarkdown={growing}
      components={COMPONENTS}
      rehypePlugins={NO_PLUGINS}
      className="chat-markdown"
    >
      {text}
    </Streamdown>
  );
}
