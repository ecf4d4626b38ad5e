import type { Voice, VoiceChoice, VoicePage, VoiceQuery } from "../../../shared/voices.ts";
import { ElevenLabsError, speechJson, type Sparse, type SpeechRequest } from "./client.ts";

type VoiceRecord<Fields> = { voice_id: string } & Sparse<
  Record<"name" | "category" | "description" | "preview_url", string> & {
    verified_languages: ({ language: string } & Sparse<
      Record<"accent" | "locale" | "preview_url", string>
    >)[];
  } & Fields
>;
type AccountVoice = VoiceRecord<{ labels: Record<string, string>; created_at_unix: number }>;
type LibraryVoice = VoiceRecord<
  Record<
    "public_owner_id" | "accent" | "gender" | "age" | "language" | "locale" | "use_case" | "descriptive",
    string
  > &
    Record<"date_unix" | "usage_character_count_1y" | "cloned_by_count" | "notice_period", number> &
    Record<"is_added_by_user" | "featured", boolean>
>;

interface Listing<Entry> {
  voices: Entry[];
  has_more: boolean;
  total_count: number;
  next_page_token: string;
}

const PAGE_SIZE = 30;

/** The first hundred voices of the account. */
export const listVoices = async (): Promise<Voice[]> => (await accountVoices({ page_size: 100 })).voices;

export const lookupVoice = async ({ voiceId }: { voiceId: string }): Promise<Voice | null> =>
  voiceId ? ((await accountVoices({ page_size: 1, voice_ids: voiceId })).voices[0] ?? null) : null;

/** One page of the account's voices, newest first, or of the shared library. */
export async function browseVoices(query: VoiceQuery): Promise<VoicePage> {
  const { category, gender, age, accent, language } = query;
  const filters = {
    page_size: query.pageSize ?? PAGE_SIZE,
    search: query.search?.trim(),
    gender,
    age,
    accent,
    language,
    use_cases: query.useCase,
    min_notice_period_days: query.minNoticePeriodDays,
  };
  if (query.scope === "mine") {
    return accountVoices({
      ...filters,
      next_page_token: query.nextPageToken,
      include_total_count: true,
      high_quality: category === "high_quality" || undefined,
      category: category === "professional" ? category : undefined,
      sort: "created_at_unix",
      sort_direction: "desc",
    });
  }
  const listing = await speechJson<Listing<LibraryVoice>>("/v1/shared-voices", {
    query: { ...filters, page: query.page ?? 0, category, sort: query.sort },
  });
  return pageOf(listing, mapLibraryVoice);
}

/** Adds a library voice to the account, where narration needs it. Returns the id to store on a speaker. */
export async function prepareVoice(choice: VoiceChoice): Promise<{ voiceId: string; name: string }> {
  const { voiceId, name, publicOwnerId, alreadyAdded } = choice;
  if (!publicOwnerId || alreadyAdded) return { voiceId, name };
  try {
    const path = `/v1/voices/add/${encodeURIComponent(publicOwnerId)}/${encodeURIComponent(voiceId)}`;
    const added = await speechJson<{ voice_id: string }>(path, { json: { new_name: name } });
    return { voiceId: added.voice_id ?? voiceId, name };
  } catch (error) {
    if (alreadyOnAccount(error)) return { voiceId, name };
    throw error;
  }
}

const alreadyOnAccount = (error: unknown): boolean =>
  error instanceof ElevenLabsError && /already|exists|duplicate/i.test(error.body);

async function accountVoices(query: SpeechRequest["query"]): Promise<VoicePage> {
  const listing = await speechJson<Listing<AccountVoice>>("/v2/voices", { query });
  return { ...pageOf(listing, mapAccountVoice), ...present({ nextPageToken: listing.next_page_token }) };
}

function pageOf<Entry>(listing: Sparse<Listing<Entry>>, map: (entry: Entry) => Voice): VoicePage {
  const voices = (listing.voices ?? []).map(map);
  return { voices, hasMore: listing.has_more === true, totalCount: listing.total_count ?? voices.length };
}

function mapAccountVoice(voice: AccountVoice): Voice {
  const labels = voice.labels ?? {};
  return {
    ...mapVoice(voice),
    ...present({
      labels: voice.labels,
      accent: labels.accent,
      gender: labels.gender,
      age: labels.age,
      language: labels.language,
      useCase: labels.use_case ?? labels["use case"],
      descriptive: labels.descriptive ?? labels.description,
      dateUnix: voice.created_at_unix,
    }),
  };
}

function mapLibraryVoice(voice: LibraryVoice): Voice {
  const traits = present({
    accent: voice.accent,
    gender: voice.gender,
    age: voice.age,
    language: voice.language,
  });
  return {
    ...mapVoice(voice),
    ...traits,
    labels: { ...traits, ...present({ use_case: voice.use_case }) },
    ...present({
      locale: voice.locale,
      useCase: voice.use_case,
      descriptive: voice.descriptive,
      dateUnix: voice.date_unix,
      publicOwnerId: voice.public_owner_id,
      usageCharacterCount1y: voice.usage_character_count_1y,
      clonedByCount: voice.cloned_by_count,
      noticePeriod: voice.notice_period,
      isAddedByUser: voice.is_added_by_user,
      featured: voice.featured,
    }),
  };
}

const mapVoice = (voice: VoiceRecord<unknown>): Voice => ({
  voiceId: voice.voice_id,
  name: voice.name || voice.voice_id,
  ...present({
    category: voice.category,
    description: voice.description,
    previewUrl: voice.preview_url,
    verifiedLanguages: voice.verified_languages?.map(({ language, accent, locale, preview_url }) => ({
      language,
      ...present({ accent, locale, previewUrl: preview_url }),
    })),
  }),
});

/** The fields that have a value. */
const present = <Fields extends object>(fields: Fields) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null && value !== undefined)) as {
    [Name in keyof Fields]?: NonNullable<Fields[Name]>;
  };
