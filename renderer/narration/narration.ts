import { errorText } from "../../src/shared/base/errors.ts";
import type { Api } from "../../src/shared/bridge/index.ts";
import type { CleanupSettings } from "../../src/shared/narration/cleanup.ts";
import type {
  NarrationEntry,
  NarrationOptions,
  NarrationProgress,
  NarrationSnapshot,
  NarrationStep,
} from "../../src/shared/narration/session.ts";
import type { TakeEdits } from "../../src/shared/narration/take-edits.ts";
import type { Clock } from "../clock.ts";
import { Store } from "../store.ts";
import { Autosave } from "./autosave.ts";

export type NarrationBridge = Api["narration"];

export type NarrationScreen =
  | { kind: "overview" | "finish" }
  | {
      kind: "section";
      sectionId: string;
      /** Where the section last stood: whichever stands there takes its place when it is gone. */
      index: number;
      /** The record screen was asked for, although the section may have audio that came from no take. */
      rerecord?: boolean;
    };

export interface NarrationState {
  snapshot?: NarrationSnapshot;
  /** Of the last snapshot request, if it failed. */
  error?: string;
  /** The latest event of each job, by `progressKey`. */
  progress: Record<string, NarrationProgress>;
  /** Chosen with the first snapshot. */
  screen?: NarrationScreen;
}

/** Clean-up settings with the preset that they came from. */
export interface CleanupChoice {
  cleanup: CleanupSettings;
  cleanupPreset: string | undefined;
}

export interface NarrationContext {
  slug: string;
  bridge: NarrationBridge;
  clock: Clock;
  /** Shows a failure to the person. */
  onError(error: unknown): void;
}

export const progressKey = ({ job, sectionId }: { job: NarrationProgress["job"]; sectionId?: string }) =>
  job === "finish" ? job : `${job}:${sectionId ?? ""}`;

export const countDone = (steps: readonly NarrationStep[]) =>
  steps.filter(({ state }) => state === "done").length;

export const recordedSeconds = (steps: readonly NarrationStep[]) =>
  steps.reduce((sum, step) => sum + (step.durationSeconds ?? 0), 0);

/** Whether there is a recording to delete. Audio that was generated or attached is none. */
export const hasTake = (step: NarrationStep) => Boolean(step.session ?? step.takeId);

/** One video's narration, as its window shows it. Every change is a request, followed by a new snapshot. */
export class Narration extends Store<NarrationState> {
  readonly context: NarrationContext;
  readonly cleanupSave: Autosave<CleanupChoice>;
  /** By take id. */
  readonly #editSaves = new Map<string, Autosave<TakeEdits>>();
  /** Ids of the takes that this window has deleted; the snapshot learns of it later. */
  readonly #discarded = new Set<string>();
  /** The section to show once a snapshot has it: it may have just been added. */
  #focus: string | undefined;

  constructor(context: NarrationContext, sectionId?: string) {
    super({ progress: {} });
    this.context = context;
    this.#focus = sectionId;
    const { slug, bridge, clock } = context;
    const send = (choice: CleanupChoice) => bridge.setOptions(slug, choice);
    this.cleanupSave = new Autosave({ send, refresh: this.refresh, clock });
  }

  /** Loads the snapshot and follows the process's events. Returns what ends that. */
  follow(): () => void {
    const { slug, bridge } = this.context;
    void this.refresh();
    const subscriptions = [
      bridge.onChanged((event) => event.slug === slug && void this.refresh()),
      bridge.onProgress((event) => {
        if (event.slug !== slug) return;
        this.set({ ...this.state, progress: { ...this.state.progress, [progressKey(event)]: event } });
      }),
      bridge.onFocusSection((sectionId) => {
        const step = this.state.snapshot?.steps.find((step) => step.sectionId === sectionId);
        if (step) return this.go(step.index);
        this.#focus = sectionId;
        void this.refresh();
      }),
    ];
    return () => subscriptions.forEach((unsubscribe) => unsubscribe());
  }

  /** Resolves with whether a snapshot came. After a failure the last one stays. */
  readonly refresh = async (): Promise<boolean> => {
    try {
      const snapshot = await this.context.bridge.snapshot(this.context.slug);
      this.set({ ...this.state, snapshot, error: undefined, screen: this.#screenIn(snapshot.steps) });
      return true;
    } catch (error) {
      this.set({ ...this.state, error: errorText(error) });
      return false;
    }
  };

  show(screen: NarrationScreen): void {
    this.#focus = undefined;
    this.set({ ...this.state, screen });
  }

  /** Shows the section at an index, or the overview after the last one. */
  go(index: number): void {
    const { snapshot, screen } = this.state;
    const step = snapshot?.steps[Math.max(0, index)];
    if (!step) this.show({ kind: "overview" });
    else if (screen?.kind !== "section" || screen.sectionId !== step.sectionId) this.show(screenOf(step));
  }

  /** Shows what follows a section, unless the person has left that section already. */
  goOnFrom(sectionId: string): void {
    const { screen } = this.state;
    if (screen?.kind === "section" && screen.sectionId === sectionId) this.go(screen.index + 1);
  }

  readonly setOptions = (patch: Partial<NarrationOptions>): void => {
    const { slug, bridge, onError } = this.context;
    bridge.setOptions(slug, patch).then(this.refresh, onError);
  };

  /** Deletes the section's take, if it has one, and shows its record screen. */
  async rerecord(step: NarrationStep): Promise<void> {
    const { slug, bridge, onError } = this.context;
    if (hasTake(step)) {
      try {
        await bridge.discardTake(slug, step.sectionId);
      } catch (error) {
        return onError(error);
      }
      if (step.session) this.#discarded.add(step.session.take.id);
      await this.refresh();
    }
    this.show({ ...screenOf(step), rerecord: true });
  }

  /** Saves the edits of the entry's take, for as long as that take is its section's. */
  editSave({ sectionId, take: { id } }: NarrationEntry): Autosave<TakeEdits> {
    const { slug, bridge, clock, onError } = this.context;
    const exists = () =>
      !this.#discarded.has(id) && this.state.snapshot?.session.sections[sectionId]?.take.id === id;
    const save =
      this.#editSaves.get(id) ??
      new Autosave<TakeEdits>({
        send: async (edits) => (exists() ? bridge.saveEdits(slug, sectionId, edits) : undefined),
        refresh: this.refresh,
        onError: (error) => exists() && onError(error),
        clock,
      });
    this.#editSaves.set(id, save);
    return save;
  }

  /** Sends all edits and settings that wait. */
  saveNow(): Promise<unknown> {
    return Promise.all([this.cleanupSave, ...this.#editSaves.values()].map((save) => save.flush()));
  }

  #screenIn(steps: readonly NarrationStep[]): NarrationScreen {
    const { screen } = this.state;
    const withId = (id: string | undefined) => steps.find(({ sectionId }) => sectionId === id);
    const asked = withId(this.#focus);
    if (asked) {
      this.#focus = undefined;
      return screenOf(asked);
    }
    if (!screen) {
      const first = steps.find(({ state }) => state !== "done");
      return first ? screenOf(first) : { kind: "overview" };
    }
    if (screen.kind !== "section") return screen;
    const same = withId(screen.sectionId);
    if (same) return { ...screen, index: same.index };
    const substitute = steps[screen.index] ?? steps.at(-1);
    return substitute ? screenOf(substitute) : screen;
  }
}

const screenOf = ({ sectionId, index }: NarrationStep) => ({ kind: "section" as const, sectionId, index });
