/** Reads a filter graph the way ffmpeg does, so that no quote or escape hides a name from the guard. */

export interface GraphFilter {
  /** Without its "@id". */
  name: string;
  /** Values are unescaped; one given by position has no key. */
  options: { key: string | null; value: string }[];
}

export function parseGraph(graph: string): GraphFilter[] {
  // ffmpeg takes this preamble as it stands, up to its first ";", whatever quotes it holds.
  const text = new Scanner(graph.replace(/^[ \n\t\r]*sws_flags=[^;]*;/, ""));
  const filters: GraphFilter[] = [];
  while (!text.atEnd) {
    if (text.take(/[ \n\t\r,;\]]+/y)) continue;
    if (text.take(/\[/y)) {
      text.token("]");
      continue;
    }
    const name = text.token("=,;[").replace(/@.*/s, "");
    filters.push({ name, options: text.take(/=/y) ? parseOptions(text.token("[],;")) : [] });
  }
  return filters;
}

function parseOptions(options: string): GraphFilter["options"] {
  const text = new Scanner(options);
  const parsed: GraphFilter["options"] = [];
  while (!text.atEnd) {
    const key = text.take(/[ \n\t\r]*([\w./-]*)[ \n\t\r]*=/y)?.[1] ?? null;
    parsed.push({ key, value: text.token(":") });
    text.take(/:/y);
  }
  return parsed;
}

class Scanner {
  readonly #text: string;
  #at = 0;

  constructor(text: string) {
    this.#text = text;
  }

  get atEnd(): boolean {
    return this.#at >= this.#text.length;
  }

  /** Moves past a sticky pattern, if it matches here. */
  take(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = this.#at;
    const match = pattern.exec(this.#text);
    if (match) this.#at = pattern.lastIndex;
    return match;
  }

  /** Reads up to one of the `ends` that is neither escaped nor in single quotes. Bare blanks around it are dropped. */
  token(ends: string): string {
    this.take(/[ \n\t\r]*/y);
    let token = "";
    let bare = "";
    while (!this.atEnd && !ends.includes(this.#text[this.#at]!)) {
      const [character, escaped, quoted, unclosed] = this.take(/\\(.)|'([^']*)'|'(.*)|./sy)!;
      if (escaped === undefined && quoted === undefined) bare += unclosed ?? character;
      else [token, bare] = [token + bare + (escaped ?? quoted), ""];
    }
    return token + bare.replace(/[ \n\t\r]+$/, "");
  }
}
