import { z } from "zod";
import { fieldsOf } from "../../../../shared/base/objects.ts";
import type { VideoManifest } from "../../../../shared/schema/index.ts";
import {
  cleanTrackTitle,
  deleteTrack,
  editTrack,
  TrackEditError,
} from "../../../../shared/timeline/index.ts";
import { videoPaths } from "../../../../shared/workspace/videos.ts";
import { existsInside } from "../../../workspace/index.ts";
import { tool, videoInput, type ToolCall, type ToolContext } from "../tool.ts";
import type { Writes } from "../writes.ts";

const trackInput = { video: videoInput, track: z.string().describe("Track id") };
const titleInput = z.string().min(1).describe("The new title, one short line");

export function trackTools({ workspace, readFiles }: ToolContext, writes: Writes) {
  /** The manifest as it is stored, valid or not; undefined when it isn't JSON. */
  function readManifest(path: string): Record<string, unknown> | undefined {
    try {
      return fieldsOf(JSON.parse(workspace.readText(path)));
    } catch {
      return undefined;
    }
  }

  function trackIdsOf(path: string): unknown[] {
    const tracks = readManifest(path)?.tracks;
    return Array.isArray(tracks) ? tracks.map((track) => fieldsOf(track).id) : [];
  }

  /** Reads, edits and writes a manifest. A refusal lists the tracks, so that the model can pick a real one. */
  async function editTracks(
    video: string,
    call: ToolCall,
    edit: (manifest: VideoManifest) => { edited: VideoManifest; result: object },
  ) {
    const path = writes.path(videoPaths(video).manifest);
    const outcome = await writes.exclusive([path], () => {
      if (!existsInside(workspace.root, path)) return { error: `File not found: ${path}` };
      const locked = writes.stageGuard(path);
      if (locked) return locked;
      const manifest = readManifest(path);
      if (!manifest) return { error: `${path} is not valid JSON. Fix it with edit_file first.` };
      if (!Array.isArray(manifest.tracks)) return { error: `${path} has no tracks array.` };
      try {
        const { edited, result } = edit(manifest as unknown as VideoManifest);
        writes.snapshot(path, "edit", call);
        workspace.writeText(path, `${JSON.stringify(edited, null, 2)}\n`);
        readFiles.delete(path);
        writes.changed([path]);
        return { path, ...result };
      } catch (error) {
        if (error instanceof TrackEditError) return { error: error.message };
        throw error;
      }
    });
    return "error" in outcome ? { ...outcome, tracks: trackIdsOf(path) } : outcome;
  }

  return {
    rename_track: tool({
      description:
        "Change a track's display title, and nothing else: its id, clips and description stay. Use edit_track to change the description too.",
      inputSchema: z.object({ ...trackInput, title: titleInput }),
      execute: ({ video, track, title }, call) =>
        editTracks(video, call, (manifest) => ({
          edited: editTrack({ manifest, trackId: track, title }),
          result: { track, title: cleanTrackTitle(title) },
        })),
    }),

    edit_track: tool({
      description:
        "Change the title, the description or both of one of a video's top-level tracks. Pass only the fields to change. An empty description clears it.",
      inputSchema: z.object({
        ...trackInput,
        title: titleInput.optional(),
        description: z.string().optional().describe("What lives on this track; an empty text removes it"),
      }),
      async execute({ video, track, title, description }, call) {
        if (title === undefined && description === undefined)
          return { error: "Pass a title, a description, or both." };
        return editTracks(video, call, (manifest) => ({
          edited: editTrack({ manifest, trackId: track, title, description }),
          result: { track },
        }));
      },
    }),

    delete_track: tool({
      description:
        "Delete a track; every clip on it goes with it. The user is asked for approval first. A video's last track can't be deleted. Run validate_video afterwards.",
      inputSchema: z.object({
        ...trackInput,
        reason: z.string().describe("Why it should go; shown to the user with the request for approval"),
      }),
      needsApproval: true,
      execute: ({ video, track }, call) =>
        editTracks(video, call, (manifest) => ({
          edited: deleteTrack({ manifest, trackId: track }),
          result: {
            deleted: track,
            clipsRemoved: manifest.tracks.find(({ id }) => id === track)?.clips?.length ?? 0,
          },
        })),
    }),
  };
}
