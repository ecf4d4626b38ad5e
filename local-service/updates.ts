/*
 * Publishes app updates from memory. Publishing puts a file and a feed that describes it into the
 * shared downloads map, and the download route serves both by name.
 */
import { createHash } from "node:crypto";
import type { Feed } from "../src/main/shell/updates/feed.ts";
import type { Routes, Visit } from "./routes.ts";

export const updates: Routes = {
  "GET /downloads/*"({ url, downloads }) {
    // Names are stored unencoded, so the path has to be decoded before the lookup.
    const name = decodeURIComponent(url.pathname.slice("/downloads/".length));
    const file = downloads.get(name);
    if (file !== undefined) return new Response(file as BodyInit);
    // Nothing has been published for this system.
    return new Response(null, { status: name.startsWith("latest-") ? 204 : 404 });
  },

  "POST /api/v1/telemetry/update": () => Response.json({}),
};

export interface PublishedUpdate {
  version: string;
  file: Uint8Array;
  releaseNotes?: Feed["releaseNotes"];
  name?: string;
}

/** Offers a version to the copies on this kind of system. */
export function publish(downloads: Visit["downloads"], update: PublishedUpdate): void {
  const { version, file, releaseNotes, name = `Ostrel-${version}.AppImage` } = update;
  const sha512 = createHash("sha512").update(file).digest("base64");
  const feed: Feed = { version, releaseNotes, file: { name, size: file.length, sha512 } };
  downloads.set(name, file);
  // On 64-bit Linux this is "latest-linux-x64.json". A later version replaces the feed, while
  // earlier files stay available under their own names.
  downloads.set(`latest-${process.platform}-${process.arch}.json`, JSON.stringify(feed));
}
