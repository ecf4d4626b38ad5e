/**
 * A whole part of a style: one whose addresses are of no pictures (a comment, a font, an import), or an address
 * as it stands in double quotes, in single ones or in none.
 */
const PARTS =
  /\/\*[^]*?\*\/|@font-face\s*{[^}]*}|@(?:import|namespace)(?:"[^"]*"|'[^']*'|\([^)]*\)|[^;{"'(])*|url\(\s*(?:"((?:[^"\\]|\\.)*)"|'((?:[^'\\]|\\.)*)'|([^\s"')]*))\s*\)/gi;

/** The addresses of the pictures that a style names. What begins with "#" is a part of the page, such as a gradient. */
export const picturesInStyle = (text: string): string[] =>
  Array.from(text.matchAll(PARTS), ([, double, single, bare]) =>
    (double ?? single ?? bare ?? "").replace(/\\(.)/g, "$1"),
  ).filter((address) => address !== "" && !address.startsWith("#"));
