import { normaliseCleanup } from "../../../src/shared/narration/cleanup.ts";
import { presetById, type CleanupPresetState } from "../../../src/shared/narration/presets.ts";
import type { NarrationOptions } from "../../../src/shared/narration/session.ts";
import { Store } from "../../store.ts";
import { choiceOf } from "../cleanup/settings.ts";
import type { CleanupChoice, Narration } from "../narration.ts";
import { failureText } from "../requests.ts";

interface FinishState {
  choice: CleanupChoice;
  presets: CleanupPresetState;
  /** From the click until the snapshot shows the outcome. */
  started?: boolean;
  /** Of the last start. */
  failure?: string;
}

/** The settings that the finish screen edits, and the start of the job. */
export class Finish extends Store<FinishState> {
  readonly #narration: Narration;
  /** No settings were stored, and the person hasn't touched or used these. */
  #takesDefault: boolean;

  constructor(narration: Narration, options: NarrationOptions) {
    const { cleanup, cleanupPreset } = narration.cleanupSave.newest ?? options;
    super({ choice: { cleanup: normaliseCleanup(cleanup), cleanupPreset }, presets: { saved: [] } });
    this.#narration = narration;
    this.#takesDefault = !cleanup;
  }

  /** Loads the presets. Returns what sends the settings that still wait. */
  open(): () => void {
    let isOpen = true;
    const onPresets = (presets: CleanupPresetState) => {
      if (!isOpen) return;
      this.setPresets(presets);
      const preset = presetById(presets.defaultId, presets.saved);
      if (preset && this.#takesDefault) this.changeCleanup(choiceOf(preset));
    };
    this.#narration.context.bridge.cleanupPresets().then(onPresets, () => {});
    return () => {
      isOpen = false;
      void this.#narration.cleanupSave.flush();
    };
  }

  readonly setPresets = (presets: CleanupPresetState): void => this.set({ ...this.state, presets });

  readonly changeCleanup = (choice: CleanupChoice): void => {
    this.#takesDefault = false;
    this.set({ ...this.state, choice });
    this.#narration.cleanupSave.change(choice);
  };

  /** The job reads the stored settings, so they are stored first. */
  async start(combine: boolean): Promise<void> {
    const { slug, bridge, onError } = this.#narration.context;
    this.#takesDefault = false;
    this.set({ ...this.state, started: true, failure: undefined });
    try {
      await this.#narration.cleanupSave.save(this.state.choice);
      await bridge.finish(slug, { combine });
    } catch (error) {
      this.set({ ...this.state, failure: failureText(error) });
      onError(error);
    }
    await this.#narration.refresh();
    this.set({ ...this.state, started: false });
  }
}
