import { normaliseCleanup, sameCleanup, type CleanupSettings } from "../../../shared/narration/cleanup.ts";
import type { NarrationSession } from "../../../shared/narration/session.ts";
import type { Script, ScriptSection } from "../../../shared/workspace/script.ts";
import { runFfmpeg } from "../../render/ffmpeg/index.ts";
import { existsInside, resolveInside, type Workspace } from "../../workspace/index.ts";
import { mp3Args, muxArgs } from "../encoding.ts";
import { isFinal, narrationPaths, playsTake } from "../session/files.ts";
import { CancellableJobs, exclusive, WHOLE_VIDEO } from "../session/jobs.ts";
import { acceptScriptReview, withSections } from "../session/script.ts";
import { entryOf, readEntry, readSession, updateSection, writeSession } from "../session/session.ts";
import { snapshot } from "../session/snapshot.ts";
import { StagedFiles } from "../session/staged-files.ts";
import { levelSection, measureSection, sourceFor } from "./master.ts";
import { stepRunner, type FinishProgress, type RunStep } from "./progress.ts";
import { makeTrainingFile } from "./training.ts";

export const finishes = new CancellableJobs();

interface FinishOptions {
  /** Also makes the voice-training file. */
  combine?: boolean;
  onProgress?: (progress: FinishProgress) => void;
}

/** One running finish. */
interface Finish {
  workspace: Workspace;
  slug: string;
  settings: CleanupSettings;
  signal: AbortSignal;
  runStep: RunStep;
  /** Throws when a section was discarded, recorded again or given another file since the finish began. */
  assertUnchanged: () => void;
}

/**
 * Cleans and levels the takes that need it with the session's settings, and returns the script. It is registered only
 * once it has the lock, so a second finish that is refused leaves the first one cancellable.
 */
export const finishNarration = (
  workspace: Workspace,
  slug: string,
  options: FinishOptions = {},
): Promise<Script> =>
  exclusive(workspace, slug, WHOLE_VIDEO, () =>
    finishes.run(workspace, slug, (signal) => runFinish(workspace, slug, options, signal)),
  );

export const cancelFinish = (workspace: Workspace, slug: string): void => finishes.cancel(workspace, slug);

async function runFinish(
  workspace: Workspace,
  slug: string,
  { combine = false, onProgress = () => {} }: FinishOptions,
  signal: AbortSignal,
): Promise<Script> {
  const { steps, session } = snapshot(workspace, slug);
  const open = steps.filter(({ state }) => state !== "done").length;
  if (open > 0) throw new Error(`Record and save every section first (${open} still to go).`);

  const settings = normaliseCleanup(session.options.cleanup);
  const isNewSound = !sameCleanup(settings, session.masteredWith);
  const ids = steps.map(({ sectionId }) => sectionId);
  const sections = sectionsOf(workspace.getScript(slug), ids);
  const due = sections.filter(({ take }) => take && (isNewSound || !take.masteredAt));
  const finish: Finish = {
    workspace,
    slug,
    settings,
    signal,
    runStep: stepRunner({ video: due.some((section) => showsTake(slug, section)), combine }, onProgress),
    assertUnchanged: watchRecordings(workspace, slug, ids),
  };

  try {
    await masterSections(finish, due);
    using files = new StagedFiles(workspace);
    const [training] = await finish.runStep("combine", [sections], (all) =>
      combineSections(finish, all, files),
    );
    finish.assertUnchanged();
    // Mastering leaves an earlier training file as good as it was.
    const { combined, combinedQuality } = session;
    const finished = {
      ...{ combined, combinedQuality, ...training },
      ...{ finishedAt: new Date().toISOString(), masteredWith: settings },
    };
    files.publish(() => writeSession(workspace, slug, { ...readSession(workspace, slug), ...finished }));
  } catch (error) {
    finish.assertUnchanged(); // A discard takes ffmpeg's input away: then that is the reason.
    throw error;
  }
  onProgress({ fraction: 1, state: "done" });
  return workspace.getScript(slug);
}

const sectionsOf = (script: Script, ids: readonly string[]) =>
  script.sections.filter(({ id }) => ids.includes(id));

/** Whether a section plays its take, and has the take's own camera video. */
const showsTake = (slug: string, section: ScriptSection) =>
  playsTake(slug, section) && isFinal(slug, section.id, section.take?.video ?? "");

/** Returns a check that the sections still have the recordings that they have now. */
function watchRecordings(workspace: Workspace, slug: string, ids: readonly string[]): () => void {
  const recordings = () => {
    const session = readSession(workspace, slug);
    return sectionsOf(workspace.getScript(slug), ids)
      .map(({ id, audio, take }) => JSON.stringify([id, audio, take?.id, entryOf(session, id)?.take.id]))
      .sort()
      .join();
  };
  const atStart = recordings();
  return () => {
    if (recordings() === atStart) return;
    throw new Error("A section's recording changed while the narration was being finished. Finish it again.");
  };
}

/** The new files of all sections take their names together, so a finish that stops never leaves two kinds of sound. */
async function masterSections(finish: Finish, due: readonly ScriptSection[]): Promise<void> {
  const { workspace, slug, settings, signal, runStep } = finish;
  using files = new StagedFiles(workspace);
  // A file that was attached in a take's place counts as levelled, and stays as it is.
  const takes = due.filter((section) => playsTake(slug, section));

  const measured = await runStep("cleanup", takes, async (section) => {
    const source = sourceFor(workspace, slug, section);
    if (!source) throw new Error(`Section ${section.id} has no audio to finish. Record it again.`);
    const input = resolveInside(workspace.root, source);
    return { section, input, level: await measureSection(input, settings, signal) };
  });

  const levelled = await runStep("normalise", measured, async ({ section, input, level }) => {
    const paths = narrationPaths(slug).section(section.id);
    const wav = files.stage(paths.mastered);
    await levelSection({ input, output: wav }, level, settings, signal);
    await runFfmpeg({ args: mp3Args(wav, files.stage(section.audio!)), signal });
    return { section, paths, wav };
  });

  const filmed = levelled.filter(({ section }) => showsTake(slug, section));
  await runStep("video", filmed, async ({ section, paths, wav }) => {
    if (!existsInside(workspace.root, paths.cutVideo)) return;
    const picture = resolveInside(workspace.root, paths.cutVideo);
    await runFfmpeg({ args: muxArgs(picture, wav, files.stage(section.take!.video!)), signal });
  });

  if (due.length === 0) return;
  finish.assertUnchanged();
  const script = workspace.getScript(slug);
  const masteredAt = new Date().toISOString();
  const mastered = sectionsOf(
    script,
    due.map(({ id }) => id),
  ).map((section) => ({ ...section, take: { ...section.take!, masteredAt } }));
  files.publish(() => workspace.saveScript(slug, withSections(script, mastered)));
  acceptScriptReview(workspace, slug);
  for (const { id, take } of mastered) {
    // The entry may hold a newer take, which isn't in the script yet.
    const entry = readEntry(workspace, slug, id);
    if (entry?.take.id === take.id)
      updateSection(workspace, slug, id, () => ({ ...entry, status: "mastered" }));
  }
  // Now, not only at the end: after a cancelled training file, a return to the earlier settings must master again.
  writeSession(workspace, slug, { ...readSession(workspace, slug), masteredWith: settings });
}

/** Stages the voice-training file, and returns what the session records of it. */
async function combineSections(
  { workspace, slug, signal }: Finish,
  sections: readonly ScriptSection[],
  files: StagedFiles,
): Promise<Pick<NarrationSession, "combined" | "combinedQuality">> {
  const inputs = sections
    .flatMap((section) => sourceFor(workspace, slug, section) ?? [])
    .map((source) => resolveInside(workspace.root, source));
  if (inputs.length === 0) return {};
  const combined = narrationPaths(slug).training;
  return { combined, combinedQuality: await makeTrainingFile(inputs, files.stage(combined), signal) };
}
