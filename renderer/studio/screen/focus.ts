import { listAllClips, type Clip, type VideoManifest } from "../../../src/shared/schema/browser.ts";
import {
  focusAfterLeave,
  focusAfterOpen,
  focusGoesDeeper,
  type TimelineFocus,
} from "../../../src/shared/timeline/index.ts";
import { Store } from "../../store.ts";

export interface FocusState extends TimelineFocus {
  selectedClipId: string | null;
}

/** Where in the video the person is: the scenes stepped into, a clip shown alone, and the selected one. */
export class StudioFocus extends Store<FocusState> {
  constructor() {
    super({ focusStack: [], isolatedClipId: null, selectedClipId: null });
  }

  readonly select = (selectedClipId: string | null): void => this.set({ ...this.state, selectedClipId });

  /**
   * Steps into a scene or isolates another clip, on the level with that focus stack; done again, it leaves. Returns
   * whether that leads deeper.
   */
  readonly open = (clipId: string, type: Clip["type"], focusStack = this.state.focusStack): boolean => {
    const before = this.state;
    const after = focusAfterOpen({ focus: { ...before, focusStack }, clipId, type });
    this.#goTo(after);
    return focusGoesDeeper({ before, after });
  };

  /** One step out. False when there is nothing to leave. */
  readonly leave = (): boolean => {
    const { focusStack, isolatedClipId } = this.state;
    const focus = { focusStack, isolatedClipId };
    const after = focusAfterLeave({ focus });
    this.#goTo(after);
    return after !== focus;
  };

  /** Back out to a scene, by how many are entered there; 0 is the whole video. */
  readonly leaveTo = (depth: number): void =>
    this.#goTo({ focusStack: this.state.focusStack.slice(0, depth), isolatedClipId: null });

  /** The selection doesn't come along to another level: there, the Delete key would mean a clip that is out of sight. */
  #goTo(focus: TimelineFocus): void {
    const isSameLevel = focus.focusStack.join() === this.state.focusStack.join();
    this.set({ ...focus, selectedClipId: isSameLevel ? this.state.selectedClipId : focus.isolatedClipId });
  }

  /** Lets go of what the video doesn't have any more. */
  keepExisting(manifest: VideoManifest): void {
    const ids = new Set(listAllClips(manifest).map(({ id }) => id));
    const { focusStack, isolatedClipId, selectedClipId } = this.state;
    const kept = (id: string | null) => (id !== null && ids.has(id) ? id : null);
    const state = {
      focusStack: focusStack.every((id) => ids.has(id)) ? focusStack : [],
      isolatedClipId: kept(isolatedClipId),
      selectedClipId: kept(selectedClipId),
    };
    const isSame = (Object.keys(state) as (keyof FocusState)[]).every(
      (key) => state[key] === this.state[key],
    );
    if (!isSame) this.set(state);
  }
}
