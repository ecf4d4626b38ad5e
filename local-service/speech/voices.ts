/*
 * Offers a fixed cast of voices in the shape of the provider's voice lists. Both lists run through
 * the same filter and the same paging, and differ in their order and in the extra fields that each
 * hands to the paging as a function. The cast itself never changes; which voices somebody has
 * added is kept in the accounts, by e-mail address. Previews are spoken when a page first needs
 * them and then kept in memory.
 */
import { DEFAULT_ELEVENLABS_VOICE } from "../../src/shared/voices.ts";
import type { Routes, SignedInVisit } from "../routes.ts";
import { say, wav } from "./speak.ts";

/** Name, espeak-ng's voice, gender, age, accent, locale, use, character. Every account has the first four. */
const CAST = [
  `${DEFAULT_ELEVENLABS_VOICE.name} en-us+f3 female young american en-US narrative_story calm`,
  "Arthur en-gb+m3 male middle_aged british en-GB informative_educational formal",
  "Maya en-us+f2 female young american en-US social_media upbeat",
  "Walter en-us+m1 male old american en-US narrative_story deep",
  "Isla en-gb-scotland+f4 female middle_aged scottish en-GB conversational warm",
  "Theo en-us+m2 male young american en-US advertisement confident",
  "Beatrice en-gb-x-rp+f5 female old british en-GB informative_educational gentle",
  "Desmond en-029+m4 male middle_aged caribbean en-JM entertainment_tv relaxed",
  "Pip en-gb+m7 neutral young british en-GB characters_animation playful",
  "Lucia es+f2 female young peninsular es-ES conversational bright",
  "Henri fr+m3 male middle_aged parisian fr-FR narrative_story smooth",
  "Greta de+f3 female middle_aged standard de-DE informative_educational crisp",
];
/**
 * Counts from the top of the cast, so the order of its lines decides which voices need no adding.
 */
const ON_EVERY_ACCOUNT = 4;

/**
 * The figures follow from the position, so they stay the same from run to run. Isla, at index 4,
 * is "local-isla", "professional", with 730 days of notice, 10,000,000 characters and 9 * 310 =
 * 2790 clones.
 */
export const VOICES = CAST.map((line, index) => {
  // A space separates fields, so no field may contain one, the default voice's name included;
  // otherwise all later fields shift. Hence the underscores.
  const [name = "", espeak = "", gender, age, accent, locale = "", use_case, descriptive] = line.split(" ");
  return {
    voice_id: index === 0 ? DEFAULT_ELEVENLABS_VOICE.voiceId : `local-${name.toLowerCase()}`,
    name,
    espeak,
    description: `A ${descriptive} stand-in voice of the local service.`,
    category: index % 3 === 0 ? "high_quality" : "professional",
    labels: { gender, age, accent, language: locale.slice(0, 2), use_case, descriptive },
    locale,
    date_unix: 1_700_000_000 + index * 2_000_000,
    usage_character_count_1y: (CAST.length - index) * 1_250_000,
    cloned_by_count: (((index * 5) % CAST.length) + 1) * 310,
    notice_period: [730, 180, 30, 0][index % 4]!,
    featured: index % 5 === 0,
    isPremade: index < ON_EVERY_ACCOUNT,
  };
});
type Voice = (typeof VOICES)[number];

export const voices: Routes<SignedInVisit> = {
  async "GET /api/v1/elevenlabs/v2/voices"(visit) {
    const query = visit.url.searchParams;
    // Dates rise along the cast, so reversing puts the newest first. The filters return new
    // arrays, which keeps VOICES itself in order.
    const found = matching(query)
      .filter((voice) => isOnAccount(voice, visit))
      .reverse();
    // The token is the index of the next voice; a missing one counts as 0. With 12 matches and
    // pages of 10, the first page gives "10" and the second gives null.
    const start = Number(query.get("next_page_token"));
    const page = await pageOf(found, start, query, ({ labels, date_unix }) => ({
      labels,
      created_at_unix: date_unix,
    }));
    return Response.json({
      ...page,
      next_page_token: page.has_more ? String(start + page.voices.length) : null,
    });
  },

  async "GET /api/v1/elevenlabs/v1/shared-voices"(visit) {
    const query = visit.url.searchParams;
    // A missing or unknown sort falls back to the use in the last year; the highest comes first in
    // each order.
    const rank = (voice: Voice) =>
      ({ created_date: voice.date_unix, cloned_by_count: voice.cloned_by_count })[query.get("sort")!] ??
      voice.usage_character_count_1y;
    const found = matching(query).sort((a, b) => rank(b) - rank(a));
    // Pages count from 0 here: page 1 with a size of 5 starts at the sixth voice.
    const page = await pageOf(found, Number(query.get("page")) * pageSize(query), query, (voice) => {
      const {
        labels,
        locale,
        date_unix,
        usage_character_count_1y,
        cloned_by_count,
        notice_period,
        featured,
      } = voice;
      const listed = {
        locale,
        date_unix,
        usage_character_count_1y,
        cloned_by_count,
        notice_period,
        featured,
      };
      // The traits lie flat in this list, while the account's list nests them under "labels".
      return { ...labels, ...listed, public_owner_id: "local", is_added_by_user: isOnAccount(voice, visit) };
    });
    return Response.json(page);
  },

  "POST /api/v1/elevenlabs/v1/voices/add/*"(visit) {
    // The slash makes the whole last part of the path match, not just its ending.
    const voice = VOICES.find(({ voice_id }) => visit.url.pathname.endsWith(`/${voice_id}`));
    if (!voice) return voiceNotFound();
    // This refuses the voices that every account has, too, not just those added earlier.
    if (isOnAccount(voice, visit))
      return refuse(400, "voice_already_exists", "This voice already exists on the account.");
    visit.accounts.addVoice(visit.email, voice.voice_id);
    return Response.json({ voice_id: voice.voice_id });
  },
};

/** The speech service's own form of an error. */
export const refuse = (code: number, status: string, message: string): Response =>
  Response.json({ detail: { status, message } }, { status: code });

export const voiceNotFound = (): Response =>
  refuse(404, "voice_not_found", "The local service has no such voice. Choose another one.");

const isOnAccount = (voice: Voice, { accounts, email }: SignedInVisit): boolean =>
  voice.isPremade || accounts.hasVoice(email, voice.voice_id);

/**
 * Keeps the voices that meet all conditions of the query, in the order of the cast; a condition
 * that isn't asked for lets every voice through.
 */
function matching(query: URLSearchParams): Voice[] {
  // Looked for anywhere in the name and labels, whatever the case, so "scot" finds Isla by her
  // accent.
  const search = query.get("search")?.toLowerCase() ?? "";
  return VOICES.filter(({ voice_id, name, category, labels, notice_period }) => {
    const { use_case, ...traits } = labels;
    // The keys are the names of the query's parameters, which is why two labels are renamed.
    // Values are compared as whole strings: high_quality=false leaves the professional voices, and
    // voice_ids takes a single id.
    const exact = {
      ...traits,
      category,
      use_cases: use_case,
      voice_ids: voice_id,
      high_quality: `${category === "high_quality"}`,
    };
    return (
      Object.entries(exact).every(([field, value]) => (query.get(field) ?? value) === value) &&
      notice_period >= Number(query.get("min_notice_period_days")) &&
      [name, ...Object.values(labels)].join(" ").toLowerCase().includes(search)
    );
  });
}

const pageSize = (query: URLSearchParams): number => Number(query.get("page_size") ?? 10);

/**
 * Cuts one page out of the matches and gives its entries the fields that both lists share, then
 * the list's own.
 */
async function pageOf(
  found: Voice[],
  start: number,
  query: URLSearchParams,
  fieldsOf: (voice: Voice) => object,
) {
  const end = start + pageSize(query);
  // The entries are made at the same time, previews included, and Promise.all keeps their order.
  const entries = found.slice(start, end).map(async (voice) => {
    const {
      voice_id,
      name,
      category,
      description,
      locale,
      labels: { language, accent },
    } = voice;
    const verified_languages = [{ language, accent, locale }];
    return {
      voice_id,
      name,
      category,
      description,
      verified_languages,
      preview_url: await preview(voice),
      ...fieldsOf(voice),
    };
  });
  // The total counts all matches, not those of this page.
  return { voices: await Promise.all(entries), has_more: end < found.length, total_count: found.length };
}

/**
 * Keyed by the objects in VOICES, which the filters pass on uncopied, so each voice finds its
 * preview again.
 */
const previews = new Map<Voice, string>();

/** A data URL, because pages may not load from the local service's address. */
async function preview(voice: Voice): Promise<string> {
  if (!previews.has(voice)) {
    const sound = wav(await say(`Hello, I am ${voice.name}.`, voice.espeak));
    previews.set(voice, `data:audio/wav;base64,${sound.toString("base64")}`);
  }
  return previews.get(voice)!;
}
