/** The formatter is large, so it is loaded when it is needed for the first time. */
const load = () =>
  Promise.all([
    import("prettier/standalone"),
    import("prettier/plugins/typescript"),
    import("prettier/plugins/estree"),
  ]);

/** Puts a component's source into the usual form. Fails for a text that doesn't parse. */
export async function formatTsx(source: string, path: string): Promise<string> {
  const [{ format }, typescript, estree] = await load();
  return format(source, {
    parser: "typescript",
    plugins: [typescript.default, estree.default],
    filepath: path,
    printWidth: 100,
    semi: true,
    singleQuote: false,
    trailingComma: "all",
  });
}
