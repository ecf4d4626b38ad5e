import fs from "node:fs";
import path from "node:path";
import { Listeners } from "../../shared/base/listeners.ts";
import { isPlainObject } from "../../shared/base/objects.ts";
import {
  normaliseSavedPresets,
  presetById,
  presetState,
  withPreset,
  withRenamedPreset,
  type CleanupPresetState,
  type SavedPreset,
} from "../../shared/narration/presets.ts";
import type { CleanupSettings } from "../../shared/narration/cleanup.ts";
import {
  DEFAULT_IMAGE_TIER,
  DEFAULT_SETTINGS,
  DEFAULT_TIER,
  isImageTier,
  isModelTier,
  type AppSettings,
  type Listed,
  type ModelTier,
  type RecentExport,
  type RecentWorkspace,
} from "../../shared/app/settings.ts";

/** The user's acceptance of the service's terms. */
export interface AcceptedTerms {
  /** The account's service address and e-mail address, joined by "|". */
  account: string;
  version: string;
  acceptedAt: string;
  /** The service has been told. */
  reported: boolean;
}

export interface PendingUpdate {
  from: string;
  to: string;
}

/** The whole file. Lists are newest first. */
export interface AppStateRecord {
  settings: AppSettings;
  recent: RecentWorkspace[];
  exports: RecentExport[];
  /** The version that last started. */
  lastVersion?: string;
  pendingUpdate?: PendingUpdate;
  cleanupPresets: SavedPreset[];
  defaultCleanupPreset?: string;
  acceptedTerms?: AcceptedTerms;
}

const FILE = "app-state.json";
const MAX_RECENT = 12;
const MAX_EXPORTS = 8;

const LEGACY_TIERS: Readonly<Record<string, ModelTier>> = {
  draft: "fast",
  production: "quality",
  studio: "ultimate",
};

/**
 * What the app itself remembers from one run to the next. The file is read once; from then on the state in
 * memory is the truth and the file follows it.
 */
export class AppState {
  private folder: string | null = null;
  private showRecent: (roots: string[]) => void = () => {};
  private cached: AppStateRecord | null = null;
  private hadStateFile = false;
  /** A file is there that can't be used. Somebody may still want to read it, so it isn't written over. */
  private isDamaged = false;
  private readonly recentListeners = new Listeners();

  /**
   * Says where the file is, before anything is asked. `showRecent` gives the system's own list of recent
   * folders its content, newest last.
   */
  open(folder: string, showRecent: (roots: string[]) => void = () => {}): void {
    this.folder = folder;
    this.showRecent = showRecent;
    this.cached = null;
    this.hadStateFile = false;
    this.isDamaged = false;
  }

  load(): AppStateRecord {
    return (this.cached ??= this.read());
  }

  save(state: AppStateRecord): void {
    this.cached = state;
    const file = this.file;
    fs.mkdirSync(path.dirname(file), { recursive: true });
    fs.writeFileSync(`${file}.tmp`, JSON.stringify(state, null, 2));
    if (this.isDamaged && fs.existsSync(file)) {
      fs.renameSync(file, file.replace(/\.json$/, `.damaged-${Date.now()}.json`));
    }
    this.isDamaged = false;
    fs.renameSync(`${file}.tmp`, file);
  }

  // ── Settings ──────────────────────────────────────────────────────────────────────────────────────────

  getSettings(): AppSettings {
    return this.load().settings;
  }

  /** A tier that doesn't exist leaves the stored one as it is. */
  updateSettings(patch: Partial<AppSettings>): AppSettings {
    const previous = this.getSettings();
    const settings = { ...previous, ...patch };
    if (!isModelTier(settings.defaultTier)) settings.defaultTier = previous.defaultTier;
    if (!isImageTier(settings.defaultImageTier)) settings.defaultImageTier = previous.defaultImageTier;
    this.change({ settings });
    return settings;
  }

  // ── Recent workspaces and exports ─────────────────────────────────────────────────────────────────────

  touchRecent(root: string, name: string): void {
    const others = this.load().recent.filter((entry) => entry.root !== root);
    this.changeList({ recent: [{ root, name, lastOpenedAt: timestamp() }, ...others].slice(0, MAX_RECENT) });
    void this.syncRecentDocuments();
  }

  listRecent(): Promise<Listed<RecentWorkspace>[]> {
    return listed(this.load().recent, (entry) => entry.root);
  }

  removeRecent(root: string): Promise<Listed<RecentWorkspace>[]> {
    this.changeList({ recent: this.load().recent.filter((entry) => entry.root !== root) });
    void this.syncRecentDocuments();
    return this.listRecent();
  }

  /** Linux has no such list. */
  async syncRecentDocuments(): Promise<void> {
    if (process.platform === "linux") return;
    const there = (await this.listRecent()).filter((entry) => entry.exists);
    this.showRecent(there.map((entry) => entry.root).reverse());
  }

  touchExport(exported: { path: string; title: string; format: string }): void {
    const others = this.load().exports.filter((entry) => entry.path !== exported.path);
    const { path: file, title, format } = exported;
    const entry: RecentExport = { path: file, title, format, exportedAt: timestamp() };
    this.changeList({ exports: [entry, ...others].slice(0, MAX_EXPORTS) });
  }

  listExports(): Promise<Listed<RecentExport>[]> {
    return listed(this.load().exports, (entry) => entry.path);
  }

  /** Subscribes to changes of the recent workspaces and exports. */
  onRecentChanged(listener: () => void): () => void {
    return this.recentListeners.subscribe(listener);
  }

  // ── Voice clean-up presets ────────────────────────────────────────────────────────────────────────────

  cleanupPresets(): CleanupPresetState {
    const { cleanupPresets, defaultCleanupPreset } = this.load();
    return presetState(cleanupPresets, defaultCleanupPreset);
  }

  saveCleanupPreset(preset: { id?: string; name: string; settings: Partial<CleanupSettings> }): {
    id: string;
    state: CleanupPresetState;
  } {
    const { id, saved } = withPreset(this.load().cleanupPresets, preset, new Date());
    this.change({ cleanupPresets: saved });
    return { id, state: this.cleanupPresets() };
  }

  renameCleanupPreset(id: string, name: string): CleanupPresetState {
    this.change({ cleanupPresets: withRenamedPreset(this.load().cleanupPresets, id, name, new Date()) });
    return this.cleanupPresets();
  }

  deleteCleanupPreset(id: string): CleanupPresetState {
    const { cleanupPresets, defaultCleanupPreset } = this.load();
    this.change({
      cleanupPresets: cleanupPresets.filter((preset) => preset.id !== id),
      defaultCleanupPreset: defaultCleanupPreset === id ? undefined : defaultCleanupPreset,
    });
    return this.cleanupPresets();
  }

  /** An id that names no preset clears the default, as null does. */
  setDefaultCleanupPreset(id: string | null): CleanupPresetState {
    this.change({ defaultCleanupPreset: presetById(id ?? undefined, this.load().cleanupPresets)?.id });
    return this.cleanupPresets();
  }

  // ── Terms and versions ────────────────────────────────────────────────────────────────────────────────

  getAcceptedTerms(account: string): AcceptedTerms | null {
    const { acceptedTerms } = this.load();
    return acceptedTerms?.account === account ? acceptedTerms : null;
  }

  setAcceptedTerms(acceptedTerms: AcceptedTerms): void {
    this.change({ acceptedTerms });
  }

  getVersionRecord(): { lastVersion?: string; pendingUpdate?: PendingUpdate; hadStateFile: boolean } {
    const { lastVersion, pendingUpdate } = this.load();
    return { lastVersion, pendingUpdate, hadStateFile: this.hadStateFile };
  }

  setVersionRecord({
    lastVersion,
    pendingUpdate,
  }: {
    lastVersion: string;
    pendingUpdate?: PendingUpdate;
  }): void {
    const stored = this.load();
    const isSame = JSON.stringify(pendingUpdate) === JSON.stringify(stored.pendingUpdate);
    if (!isSame || lastVersion !== stored.lastVersion) this.change({ lastVersion, pendingUpdate });
  }

  setPendingUpdate({ from, to }: PendingUpdate): void {
    this.change({ pendingUpdate: { from, to } });
  }

  private get file(): string {
    if (!this.folder) throw new Error("The app's state was asked for before its folder was known.");
    return path.join(this.folder, FILE);
  }

  /** On a full disk a list stays in memory only. What was opened or exported doesn't fail for that. */
  private changeList(changed: Partial<Pick<AppStateRecord, "recent" | "exports">>): void {
    try {
      this.change(changed);
    } catch (error) {
      console.error("[settings] the recent files can't be noted down", error);
    }
    this.recentListeners.emit();
  }

  private change(changed: Partial<AppStateRecord>): void {
    this.save({ ...this.load(), ...changed });
  }

  private read(): AppStateRecord {
    const file = this.file;
    try {
      const state = stateFrom(JSON.parse(fs.readFileSync(file, "utf8")));
      this.hadStateFile = true;
      return state;
    } catch {
      this.isDamaged = fs.existsSync(file);
      return stateFrom({});
    }
  }
}

/** The one of this process. */
export const appState = new AppState();

export const pathExists = (file: string): Promise<boolean> =>
  fs.promises.access(file).then(
    () => true,
    () => false,
  );

const timestamp = (): string => new Date().toISOString();

const listed = <Entry>(
  entries: readonly Entry[],
  pathOf: (entry: Entry) => string,
): Promise<Listed<Entry>[]> =>
  Promise.all(entries.map(async (entry) => ({ ...entry, exists: await pathExists(pathOf(entry)) })));

type Fields = Record<string, unknown>;

/** The stored state with what is missing filled in, and what older versions wrote brought up to date. */
function stateFrom(stored: Fields): AppStateRecord {
  const pending = stored.pendingUpdate as Partial<PendingUpdate> | undefined;
  return {
    settings: settingsFrom((stored.settings ?? {}) as Fields),
    recent: entriesIn(stored.recent).flatMap(recentWorkspaceFrom),
    exports: entriesIn(stored.exports).flatMap(recentExportFrom),
    lastVersion: text(stored.lastVersion),
    pendingUpdate: text(pending?.from) && text(pending?.to) ? (pending as PendingUpdate) : undefined,
    cleanupPresets: normaliseSavedPresets(stored.cleanupPresets),
    defaultCleanupPreset: text(stored.defaultCleanupPreset),
    acceptedTerms: stored.acceptedTerms as AcceptedTerms | undefined,
  };
}

const entriesIn = (list: unknown): Fields[] => (Array.isArray(list) ? list.filter(isPlainObject) : []);

/** Lists show these texts as they are. A name that is none falls back to the folder's. */
const recentWorkspaceFrom = ({ root, name, lastOpenedAt }: Fields): RecentWorkspace[] =>
  typeof root === "string"
    ? [{ root, name: text(name) || path.basename(root), lastOpenedAt: text(lastOpenedAt) ?? "" }]
    : [];

const recentExportFrom = ({ path: file, title, format, exportedAt }: Fields): RecentExport[] =>
  typeof file === "string"
    ? [
        {
          path: file,
          title: text(title) || path.basename(file),
          format: text(format) ?? "",
          exportedAt: text(exportedAt) ?? "",
        },
      ]
    : [];

function settingsFrom({ defaultModel: _retired, ...stored }: Fields): AppSettings {
  const tier = stored.defaultTier;
  const current = typeof tier === "string" && Object.hasOwn(LEGACY_TIERS, tier) ? LEGACY_TIERS[tier] : tier;
  return {
    ...DEFAULT_SETTINGS,
    ...stored,
    defaultTier: isModelTier(current) ? current : DEFAULT_TIER,
    defaultImageTier: isImageTier(stored.defaultImageTier) ? stored.defaultImageTier : DEFAULT_IMAGE_TIER,
  };
}

const text = (value: unknown): string | undefined => (typeof value === "string" ? value : undefined);
