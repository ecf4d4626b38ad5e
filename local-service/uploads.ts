/*
 * Lets a signed-in client reserve a name, upload to it and have the file read back. The shared map
 * holds three states: no entry means no room, null means that an upload is expected, and a Blob is
 * the finished file.
 */
import { randomUUID } from "node:crypto";
import type { Routes, SignedInVisit } from "./routes.ts";

/** Hosted storage. An address holds a name that nobody can guess, so it needs no key. */
export const storage: Routes = {
  async "PUT /storage/*"({ request, url, stored }) {
    // Only where a plan has made room, and only once.
    if (stored.get(storedName(url)) !== null) return new Response(null, { status: 403 });
    stored.set(storedName(url), await request.blob());
    return Response.json({});
  },

  "GET /storage/*"({ url, stored }) {
    // An upload that is still expected answers 404, just like an unknown name.
    const file = stored.get(storedName(url));
    return file ? new Response(file) : new Response(null, { status: 404 });
  },
};

/**
 * Left encoded, because the map's keys are encoded too.
 */
export const storedName = (url: URL): string => url.pathname.slice("/storage/".length);

export const uploads: Routes<SignedInVisit> = {
  async "POST /api/v1/uploads/stt"(visit) {
    const plan = makeRoom(visit, (await visit.request.json()).extension);
    return Response.json({ ...plan, sourceUrl: plan.uploadUrl });
  },

  async "POST /api/v1/uploads/video-input"(visit) {
    const { probe, extension } = await visit.request.json();
    // A probe just learns the mode; no room is made for it.
    if (probe) return Response.json({ mode: "storage" });
    const plan = makeRoom(visit, extension);
    return Response.json({ ...plan, readUrl: plan.uploadUrl });
  },

  async "DELETE /api/v1/uploads/video-input"({ request, stored }) {
    // These are the "path" values from the plans, which are the map's keys.
    for (const path of (await request.json()).paths) stored.delete(path);
    return Response.json({});
  },
};

function makeRoom({ url, stored }: SignedInVisit, extension: string) {
  // Encoding keeps a "/" or "?" in the extension from changing the address, so the name read from
  // it matches the key.
  const path = `${randomUUID()}.${encodeURIComponent(extension)}`;
  // Without this null, the upload would be refused with 403.
  stored.set(path, null);
  return { mode: "storage", path, uploadUrl: new URL(`/storage/${path}`, url).href, headers: {} };
}
