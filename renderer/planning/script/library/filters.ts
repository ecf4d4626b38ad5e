/** What the voice library can be narrowed by. An option's id is what the speech service knows it by. */
import type { VoiceQuery } from "../../../../src/shared/voices.ts";

export type Filters = Pick<
  VoiceQuery,
  "language" | "accent" | "gender" | "age" | "useCase" | "category" | "minNoticePeriodDays" | "sort"
>;

export const DEFAULT_FILTERS: Filters = { sort: "trending" };

export interface Option {
  id: string;
  label: string;
  flag?: string;
}

/** The emoji of a country such as "GB", or of a part of one such as "GB-SCT". */
function flagOf(region: string): string {
  const shifted = (text: string, by: number) => Array.from(text, (letter) => letter.charCodeAt(0) + by);
  if (region.length === 2) return String.fromCodePoint(...shifted(region, 0x1f1a5));
  return String.fromCodePoint(0x1f3f4, ...shifted(region.replace("-", "").toLowerCase(), 0xe0000), 0xe007f);
}

const options = (...rows: [id: string, label: string, region?: string][]): Option[] =>
  rows.map(([id, label, region]) => ({ id, label, flag: region && flagOf(region) }));

export const LANGUAGES = options(
  ["en", "English", "GB"],
  ["bn", "Bengali", "BD"],
  ["hi", "Hindi", "IN"],
  ["es", "Spanish", "ES"],
  ["fr", "French", "FR"],
  ["de", "German", "DE"],
  ["pt", "Portuguese", "PT"],
  ["it", "Italian", "IT"],
  ["pl", "Polish", "PL"],
  ["nl", "Dutch", "NL"],
  ["sv", "Swedish", "SE"],
  ["da", "Danish", "DK"],
  ["fi", "Finnish", "FI"],
  ["ja", "Japanese", "JP"],
  ["ko", "Korean", "KR"],
  ["zh", "Chinese", "CN"],
  ["ar", "Arabic", "SA"],
  ["tr", "Turkish", "TR"],
  ["id", "Indonesian", "ID"],
  ["fil", "Filipino", "PH"],
  ["uk", "Ukrainian", "UA"],
  ["ru", "Russian", "RU"],
  ["el", "Greek", "GR"],
  ["cs", "Czech", "CZ"],
  ["ro", "Romanian", "RO"],
  ["ta", "Tamil", "IN"],
);

export const ENGLISH_ACCENTS = options(
  ["american", "American", "US"],
  ["australian", "Australian", "AU"],
  ["british", "British", "GB"],
  ["canadian", "Canadian", "CA"],
  ["indian", "Indian", "IN"],
  ["irish", "Irish", "IE"],
  ["jamaican", "Jamaican", "JM"],
  ["new zealand", "New Zealand", "NZ"],
  ["nigerian", "Nigerian", "NG"],
  ["scottish", "Scottish", "GB-SCT"],
  ["south african", "South African", "ZA"],
  ["american southern", "US Southern", "US"],
);

export const USE_CASES = options(
  ["conversational", "Conversational"],
  ["narrative_story", "Narration"],
  ["characters_animation", "Characters"],
  ["social_media", "Social media"],
  ["informative_educational", "Educational"],
  ["advertisement", "Advertisement"],
  ["entertainment_tv", "Entertainment"],
);

export const GENDERS = options(["male", "Male"], ["female", "Female"], ["neutral", "Neutral"]);
export const AGES = options(["young", "Young"], ["middle_aged", "Middle aged"], ["old", "Old"]);
export const QUALITY = options(
  ["high_quality", "High quality"],
  ["professional", "Professional"],
  ["famous", "Famous"],
);

export const SORTS = options(
  ["trending", "Trending"],
  ["usage_character_count_1y", "Most used"],
  ["created_date", "Newest"],
  ["cloned_by_count", "Most cloned"],
);

export const NOTICE_PERIODS = [
  { days: undefined, label: "Any" },
  { days: 30, label: "30 days" },
  { days: 90, label: "90 days" },
  { days: 180, label: "180 days" },
  { days: 365, label: "1 year" },
];

export const findOption = (list: readonly Option[], id: string | undefined) =>
  list.find((option) => option.id === id?.toLowerCase());
