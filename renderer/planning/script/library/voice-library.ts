import type { Voice } from "../../../../src/shared/voices.ts";
import { api, ipcErrorMessage } from "../../../api.ts";
import { toast, toastError } from "../../../shell/kit/index.ts";
import { LatestRequest, Store } from "../../../store.ts";
import { DEFAULT_FILTERS, type Filters } from "./filters.ts";

const PAGE_SIZE = 30;
const SEARCH_DELAY_MS = 250;

export interface PreparedVoice {
  voiceId: string;
  name: string;
}

interface Query {
  scope: "library" | "mine";
  filters: Filters;
  /** What is searched for: the typed text, trimmed, a moment later. */
  search: string;
}

export interface LibraryState extends Query {
  typed: string;
  voices: Voice[];
  total: number;
  /** How to ask for more, if there is any. The shared library pages by number, the account by token. */
  next?: { page: number; nextPageToken?: string };
  loading: boolean;
  error?: string;
  busy?: { voiceId: string; action: "use" | "add" };
  /** Voices that were put on the account from here. */
  added: string[];
  lastUsed?: string;
}

/** A search of the speech service's voices. It outlives the openings of its dialog. */
export class VoiceLibrary extends Store<LibraryState> {
  readonly #requests = new LatestRequest();
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor() {
    super({
      scope: "library",
      filters: DEFAULT_FILTERS,
      search: "",
      typed: "",
      voices: [],
      total: 0,
      loading: false,
      added: [],
    });
  }

  get isFiltered(): boolean {
    const { sort, ...others } = this.state.filters;
    return this.state.typed !== "" || sort !== DEFAULT_FILTERS.sort || Object.values(others).some(Boolean);
  }

  setScope(scope: Query["scope"]): void {
    if (scope !== this.state.scope) this.#ask({ scope });
  }

  /** Only English has accents. */
  setFilters(patch: Filters): void {
    const filters = { ...this.state.filters, ...patch };
    if (filters.language !== "en") filters.accent = undefined;
    this.#ask({ filters });
  }

  type(typed: string, { atOnce = false } = {}): void {
    clearTimeout(this.#timer);
    this.#update({ typed });
    const apply = () => typed.trim() !== this.state.search && this.#ask({ search: typed.trim() });
    if (atOnce) apply();
    else this.#timer = setTimeout(apply, SEARCH_DELAY_MS);
  }

  reset(): void {
    clearTimeout(this.#timer);
    this.#update({ typed: "" });
    this.#ask({ filters: DEFAULT_FILTERS, search: "" });
  }

  /** Lists the first page, or appends a later one. The voices on show stay until the answer comes. */
  async browse({ page, nextPageToken }: NonNullable<LibraryState["next"]> = { page: 0 }): Promise<void> {
    const isNewest = this.#requests.start();
    const { scope, search, filters } = this.state;
    this.#update({ loading: true, error: undefined });
    const before = page === 0 ? [] : this.state.voices;
    try {
      const sort = scope === "library" ? filters.sort : undefined;
      const found = await api.voice.browse({
        scope,
        search: search || undefined,
        ...filters,
        sort,
        page,
        pageSize: PAGE_SIZE,
        nextPageToken,
      });
      if (!isNewest()) return;
      this.#update({
        loading: false,
        voices: dedupeVoices([...before, ...found.voices]),
        total: found.totalCount,
        next: found.hasMore ? { page: page + 1, nextPageToken: found.nextPageToken } : undefined,
      });
    } catch (error) {
      if (!isNewest()) return;
      this.#update({
        loading: false,
        error: ipcErrorMessage(error),
        voices: before,
        next: undefined,
        ...(page === 0 && { total: 0 }),
      });
    }
  }

  isAdded({ voiceId, isAddedByUser }: Voice): boolean {
    return !!isAddedByUser || this.state.added.includes(voiceId);
  }

  /** Resolves with the voice as the account has it; with undefined after a failure, which it reports. */
  async use(voice: Voice): Promise<PreparedVoice | undefined> {
    const prepared = await this.#prepare(voice, "use");
    if (prepared) this.#update({ lastUsed: voice.voiceId });
    return prepared;
  }

  async add(voice: Voice): Promise<void> {
    if (await this.#prepare(voice, "add")) toast.success(`Added ${voice.name} to your voices`);
  }

  async #prepare(voice: Voice, action: "use" | "add"): Promise<PreparedVoice | undefined> {
    const { voiceId, name, publicOwnerId } = voice;
    const busy = { voiceId, action };
    this.#update({ busy });
    const prepared = await api.voice
      .prepare({ voiceId, name, publicOwnerId, alreadyAdded: this.isAdded(voice) })
      .catch(toastError);
    if (prepared) this.#update({ added: [...this.state.added, voiceId] });
    if (this.state.busy === busy) this.#update({ busy: undefined });
    return prepared;
  }

  #ask(query: Partial<Query>): void {
    this.#update(query);
    void this.browse();
  }

  #update(patch: Partial<LibraryState>): void {
    this.set({ ...this.state, ...patch });
  }
}

const dedupeVoices = (voices: Voice[]) =>
  [...Map.groupBy(voices, ({ voiceId }) => voiceId).values()].map(([first]) => first!);
