import { describeCompilerCrash } from "../../../src/shared/component-problems.ts";
import type { VideoManifest } from "../../../src/shared/schema/browser.ts";
import {
  type ComponentSetup,
  type Diagnostic,
  type StudioSnapshot,
} from "../../../src/shared/studio-protocol.ts";
import { api, ipcErrorMessage } from "../../api.ts";
import { LatestRequest, Store } from "../../store.ts";
import { StageHost } from "../stage/index.ts";

/** How long nobody must have typed before a component is compiled again. Milliseconds. */
const COMPILE_DELAY_MS = 300;

export interface PreviewState {
  /** What the stage shows: the last version that compiled. */
  shown: { snapshot: StudioSnapshot; manifest: VideoManifest } | null;
  /** Of the last version, whether or not it compiled. */
  setup: ComponentSetup | null;
  compileError: string | null;
  runtimeError: string | null;
  compiling: boolean;
  /** Everything is being built anew. */
  reloading: boolean;
}

const errorText = ({ message, line }: Diagnostic) => (line ? `${message} (line ${line})` : message);

/** Compiles one component whenever its source changes, and keeps the last version that compiled on a stage. */
export class ComponentPreviewer extends Store<PreviewState> {
  readonly stage = new StageHost({
    onError: ({ message }) => this.set({ ...this.state, runtimeError: message }),
  });
  readonly #path: string;
  #source: string | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;
  readonly #runs = new LatestRequest();

  constructor(path: string) {
    super({
      shown: null,
      setup: null,
      compileError: null,
      runtimeError: null,
      compiling: false,
      reloading: false,
    });
    this.#path = path;
  }

  start(): () => void {
    const stop = this.stage.start();
    return () => {
      stop();
      clearTimeout(this.#timer);
      this.#runs.start();
    };
  }

  /** The component or what it imports has changed. Without a source the saved file counts. */
  compileSoon(source: string | null): void {
    this.#source = source;
    clearTimeout(this.#timer);
    this.#runs.start();
    this.set({ ...this.state, reloading: false });
    this.#timer = setTimeout(() => void this.#compile({ fresh: false }), COMPILE_DELAY_MS);
  }

  /** Builds the component from scratch, for a stage that starts anew. */
  readonly reload = (): void => {
    clearTimeout(this.#timer);
    this.set({ ...this.state, reloading: true });
    void this.#compile({ fresh: true });
  };

  async #compile({ fresh }: { fresh: boolean }): Promise<void> {
    const isNewest = this.#runs.start();
    this.set({ ...this.state, compiling: true });
    const options = fresh ? [{ fresh }] : [];
    const answer = await api.files
      .componentPreview(this.#path, this.#source, ...options)
      .catch(ipcErrorMessage);
    if (!isNewest()) return;

    const done = { ...this.state, compiling: false, reloading: false };
    if (typeof answer === "string") {
      return this.set({ ...done, compileError: describeCompilerCrash(answer) ?? answer });
    }
    const { snapshot, setup } = answer;
    const problem = snapshot.diagnostics.find(({ severity }) => severity === "error");
    if (problem) return this.set({ ...done, setup, compileError: errorText(problem) });

    const { shown } = this.state;
    const isSameClip = JSON.stringify(shown?.manifest) === JSON.stringify(snapshot.manifest);
    const manifest = isSameClip ? shown!.manifest : snapshot.manifest!;
    const { video, modules, assetVersion } = snapshot;
    const isShown =
      isSameClip &&
      modules[0]!.version === shown!.snapshot.modules[0]!.version &&
      assetVersion === shown!.snapshot.assetVersion;
    // A module that comes again starts its component anew, and reports its errors anew.
    if (isShown && !fresh) return this.set({ ...done, setup, compileError: null });
    this.set({ ...done, setup, compileError: null, runtimeError: null, shown: { snapshot, manifest } });
    if (fresh) this.stage.reload();
    else if (shown) this.stage.update({ video, modules, assetVersion, diagnostics: [] });
  }
}
