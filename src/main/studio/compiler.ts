import { createHash } from "node:crypto";
import fs from "node:fs";
import path from "node:path";
import { TraceMap, originalPositionFor } from "@jridgewell/trace-mapping";
import * as esbuild from "esbuild";
import { describeCompilerCrash, isCompilerCrash } from "../../shared/component-problems.ts";
import { errorText } from "../../shared/base/errors.ts";
import { SerialQueue } from "../../shared/base/serial-queue.ts";
import { type CompiledModule, type Diagnostic, type ModuleId } from "../../shared/studio-protocol.ts";
import { realPath } from "../workspace/index.ts";
import { filePolicy, refusedFile, withoutSourceMap } from "./file-policy.ts";
import { type Draft, importPolicy } from "./import-policy.ts";
import { lint, shownLine } from "./lint.ts";

/** What the compiler remembers of a component. */
export interface BuildRecord {
  module: CompiledModule;
  diagnostics: Diagnostic[];
  /**
   * Workspace paths whose change can change the result. After a failure these are the inputs of the last good
   * build and what the failure waits for, so that repairing any of them builds the component again.
   */
  inputs: ReadonlySet<string>;
  map: TraceMap | null;
}

type Compile = () => Promise<esbuild.BuildResult>;

const ATTEMPTS = 3;

/** Endings that an import may leave out, in the order in which they are tried. */
const EXTENSIONS = [".tsx", ".ts", ".jsx", ".js", ".css", ".json"];

// ── The compiler program, shared by the whole app ───────────────────────────────────────────────────────

/** Compiles don't compete, and nothing restarts under one. */
const compileGate = new SerialQueue();

/** Raised when the program is started afresh: build contexts belong to one run of it. */
let programRun = 0;

// ── One workspace's components ──────────────────────────────────────────────────────────────────────────

/**
 * Makes one CommonJS text of a component and the workspace files that it imports. Mistakes in a component
 * never throw: they come back as a module without code, and a list of problems.
 */
export class ComponentCompiler {
  /** With links followed, because the compiler names the files it read like that. */
  readonly root: string;
  readonly #contexts = new Map<ModuleId, esbuild.BuildContext>();
  readonly #built = new Map<ModuleId, BuildRecord>();
  /** The files that each component's latest build has read: a build that fails doesn't list them itself. */
  readonly #read = new Map<ModuleId, Set<string>>();
  #programRun = programRun;

  constructor(root: string) {
    this.root = realPath(path.resolve(root));
  }

  /** Every component that has been built, well or badly, in the order of first builds. */
  ids(): ModuleId[] {
    return [...this.#built.keys()];
  }

  get(id: ModuleId): BuildRecord | undefined {
    return this.#built.get(id);
  }

  /** The components to build again after these paths changed. A folder stands for all that is below it. */
  affectedBy(paths: Iterable<string>): ModuleId[] {
    const changed = new Set(paths);
    return this.ids().filter((id) =>
      [id, ...this.#built.get(id)!.inputs].some((input) => isAmong(input, changed)),
    );
  }

  /** Builds a component from the disk. */
  async build(id: ModuleId): Promise<BuildRecord> {
    if (!fs.existsSync(path.join(this.root, id))) {
      return this.#fail(id, [this.#problem(id, "missing", `Component file not found: ${id}`)]);
    }
    return this.#build(id, async () => (await this.#context(id)).rebuild());
  }

  /** Builds a component from unsaved text. What it imports comes from the disk; its file needn't exist. */
  buildDraft(id: ModuleId, source: string): Promise<BuildRecord> {
    const draft: Draft = { file: path.resolve(this.root, id), source };
    return this.#build(id, () => esbuild.build(this.#options(id, draft)), source);
  }

  /** Where in the sources a position of the compiled text comes from. All lines and columns count from 1. */
  mapPosition(
    id: ModuleId,
    line: number,
    column: number,
  ): { file: string; line: number; column: number } | null {
    const map = this.#built.get(id)?.map;
    if (!map) return null;
    try {
      const origin = originalPositionFor(map, { line, column: Math.max(0, column - 1) });
      if (!origin.source || !origin.line) return null;
      // A source map names its sources as parts of an address.
      const file = this.#relative(decodeURIComponent(origin.source));
      return { file, line: origin.line, column: (origin.column ?? 0) + 1 };
    } catch {
      return null;
    }
  }

  remove(id: ModuleId): Promise<void> {
    return compileGate.run(async () => {
      await this.#contexts.get(id)?.dispose().catch(ignore);
      this.#contexts.delete(id);
      this.#built.delete(id);
      this.#read.delete(id);
    });
  }

  dispose(): Promise<void> {
    return compileGate.run(async () => {
      await this.#dropContexts();
      this.#built.clear();
      this.#read.clear();
    });
  }

  async #build(id: ModuleId, compile: Compile, draft?: string): Promise<BuildRecord> {
    let result: esbuild.BuildResult;
    try {
      result = await this.#execute(compile);
    } catch (error) {
      return this.#failFrom(id, error);
    }
    const inputs = Object.keys(result.metafile!.inputs).map((file) => this.#relative(file));
    const output = (ending: string) => result.outputFiles?.find((file) => file.path.endsWith(ending))?.text;
    const code = output(".js") ?? "";
    const map = output(".js.map");
    return this.#keep(id, {
      module: { id, version: createHash("sha1").update(code).digest("hex").slice(0, 12), code },
      diagnostics: [
        ...result.warnings.map((warning, index) => this.#toDiagnostic(warning, "warning", id, index)),
        ...inputs.flatMap((file) => lint(this.root, file, id, file === id ? draft : undefined)),
      ],
      inputs: new Set(inputs),
      map: map ? new TraceMap(map) : null,
    });
  }

  /** Runs one compile in its turn. When the program has died, it is started afresh and the compile repeated. */
  async #execute(compile: Compile): Promise<esbuild.BuildResult> {
    for (let attempt = 1; ; attempt++) {
      const result = await compileGate.run(async () => {
        if (this.#programRun !== programRun) await this.#dropContexts();
        try {
          return await compile();
        } catch (error) {
          const crashed = !isComponentFailure(error) && isCompilerCrash(errorText(error));
          if (!crashed || attempt === ATTEMPTS) throw error;
          await esbuild.stop();
          programRun++;
          return null;
        }
      });
      if (result) return result;
    }
  }

  async #context(id: ModuleId): Promise<esbuild.BuildContext> {
    let context = this.#contexts.get(id);
    if (!context) {
      context = await esbuild.context(this.#options(id));
      this.#contexts.set(id, context);
    }
    return context;
  }

  async #dropContexts(): Promise<void> {
    const contexts = [...this.#contexts.values()];
    this.#contexts.clear();
    this.#programRun = programRun;
    await Promise.all(contexts.map((context) => context.dispose().catch(ignore)));
  }

  #options(id: ModuleId, draft?: Draft): esbuild.BuildOptions {
    return {
      absWorkingDir: this.root,
      // Relative, because the compiler takes a whole path with a "*" for a pattern.
      entryPoints: [id],
      bundle: true,
      write: false,
      // Only names the output, and makes the source map's paths relative to the root.
      outfile: path.join(this.root, "component.js"),
      allowOverwrite: true,
      sourcemap: "external",
      sourcesContent: false,
      format: "cjs",
      platform: "browser",
      target: "chrome130",
      jsx: "automatic",
      // A tsconfig.json that the workspace has for its editors changes nothing here.
      tsconfigRaw: "{}",
      metafile: true,
      logLevel: "silent",
      loader: { ".json": "json", ".svg": "text" },
      plugins: [
        importPolicy(draft),
        ...(draft ? [draftSource(draft)] : []),
        filePolicy(this.root, this.#filesRead(id)),
      ],
    };
  }

  #filesRead(id: ModuleId): Set<string> {
    let files = this.#read.get(id);
    if (!files) this.#read.set(id, (files = new Set()));
    return files;
  }

  #failFrom(id: ModuleId, error: unknown): BuildRecord {
    if (!isComponentFailure(error)) {
      const text = errorText(error);
      return this.#fail(id, [this.#problem(id, "internal", describeCompilerCrash(text) ?? text)]);
    }
    const read = this.#filesRead(id);
    const outside = error.errors.map(refusedFile).find((file) => file !== undefined);
    if (outside !== undefined) {
      const message = `Imports must stay inside the workspace (${outside}).`;
      return this.#fail(id, [this.#problem(id, "outside", message)], read);
    }
    const problems = error.errors.map((message, index) => this.#toDiagnostic(message, "error", id, index));
    return this.#fail(id, problems, [...read, ...error.errors.flatMap((message) => this.#awaited(message))]);
  }

  /** The files that an unresolved import may mean. */
  #awaited({ text, location }: esbuild.Message): string[] {
    const [, specifier] = /^Could not resolve "(\.[^"]*)"/.exec(text) ?? [];
    if (!location || specifier === undefined) return [];
    const wanted = this.#relative(path.join(path.dirname(location.file), specifier));
    const endings = ["", ...EXTENSIONS, ...EXTENSIONS.map((extension) => `/index${extension}`)];
    return endings.map((ending) => wanted + ending);
  }

  #fail(id: ModuleId, diagnostics: Diagnostic[], awaited: Iterable<string> = []): BuildRecord {
    return this.#keep(id, {
      module: {
        id,
        version: `error:${failureTime()}`,
        code: null,
        error: diagnostics[0]?.message ?? "Compile error",
      },
      diagnostics,
      inputs: new Set([id, ...(this.#built.get(id)?.inputs ?? []), ...awaited]),
      map: null,
    });
  }

  #keep(id: ModuleId, record: BuildRecord): BuildRecord {
    this.#built.set(id, record);
    return record;
  }

  #problem(id: ModuleId, kind: "missing" | "outside" | "internal", message: string): Diagnostic {
    return {
      id: `compile:${id}:${kind}`,
      severity: "error",
      source: "compile",
      message,
      file: id,
      module: id,
    };
  }

  #toDiagnostic(
    { text, location }: esbuild.Message,
    severity: Diagnostic["severity"],
    module: ModuleId,
    index: number,
  ): Diagnostic {
    return {
      id: `compile:${module}:${severity}:${index}:${location?.line ?? 0}`,
      severity,
      source: "compile",
      message: withRemedy(text),
      module,
      ...(location
        ? {
            file: this.#relative(location.file),
            line: location.line,
            column: location.column + 1,
            lineText: shownLine(location.lineText),
          }
        : { file: module }),
    };
  }

  #relative(file: string): string {
    return path.relative(this.root, path.resolve(this.root, file)).split(path.sep).join("/");
  }
}

/** Gives the draft's text in place of its file. */
const draftSource = ({ file, source }: Draft): esbuild.Plugin => ({
  name: "draft-source",
  setup(build) {
    build.onResolve({ filter: /.*/ }, ({ kind }) => (kind === "entry-point" ? { path: file } : undefined));
    build.onLoad({ filter: /.*/ }, (args) =>
      args.path === file
        ? {
            contents: withoutSourceMap(source),
            loader: file.endsWith(".jsx") ? "jsx" : "tsx",
            resolveDir: path.dirname(file),
          }
        : undefined,
    );
  },
});

/** Whether a path, or a folder that it is in, is one of those that changed. */
export function isAmong(file: string, changed: ReadonlySet<string>): boolean {
  for (let end = file.length; end > 0; end = file.lastIndexOf("/", end - 1)) {
    if (changed.has(file.slice(0, end))) return true;
  }
  return false;
}

/** What the compiler says of a file that can't be imported as it is, with what to do instead. */
function withRemedy(text: string): string {
  const [, ending, file] = /^No loader is configured for "(.*)" files: (.*)$/.exec(text) ?? [];
  return file
    ? `Components can't import "${ending}" files. Use a picture, sound, footage or font by its path: staticFile("${file}") from "ostrel/media".`
    : text;
}

/** A build that failed over its input, and says where. */
const isComponentFailure = (error: unknown): error is esbuild.BuildFailure =>
  Array.isArray((error as esbuild.BuildFailure | null)?.errors) &&
  (error as esbuild.BuildFailure).errors.length > 0;

let latestFailure = 0;
/** In milliseconds; never the same twice, so that no failure passes for an earlier one. */
const failureTime = (): number => (latestFailure = Math.max(Date.now(), latestFailure + 1));

const ignore = (): void => undefined;
