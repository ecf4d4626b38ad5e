/** What a window shows, decided by its page's address when it loads. */
export type Route =
  { view: "app" } | { view: "about" } | { view: "narration"; slug: string; sectionId?: string };

/** Reads the part behind "#": "about", or "narration&slug=trip&section=s1". Anything else is the app itself. */
export function viewFromHash(hash = location.hash): Route {
  const [name, ...pieces] = hash.replace(/^#/, "").split("&");
  if (name === "about") return { view: "about" };
  const parameters = new URLSearchParams(pieces.join("&"));
  const slug = parameters.get("slug");
  if (name !== "narration" || !slug) return { view: "app" };
  return { view: "narration", slug, sectionId: parameters.get("section") ?? undefined };
}
