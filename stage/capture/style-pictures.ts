/**
 * A whole part of a style: one whose addresses are of no pictures (a comment, a font, an import), or an address
 * as it stands in double quotes, in single ones or in none.
 */
const PARTS =
  /\/\*[^]*?\*\/|@font-face\s*{[^}]*}|@(?:import|namespace)(?:"[^"]*"|'[^']*'|\([^)]*\)|[^;{"'(])*|url\(\s*(?:"((?:[^"\\]|\\.)*)"|'((?:[^'\\]|\\.)*)'|([^\s"')]*))\s*\)/gi;

/** What begins with "#" is a part of the page, such as a gradient. The others come of a prop that nobody has filled. */
const NO_ADDRESS = /^(?:#.*|null|undefined|)$/s;

/** The addresses of the pictures that a style names. */
export const picturesInStyle = (text: string): string[] =>
  Array.from(text.matchAll(PARTS), ([, double, single, bare]) =>
    (double ?? single ?? bare ?? "").replace(/\\(.)/g, "$1"),
  ).filter((address) => !NO_ADDRESS.test(address));
