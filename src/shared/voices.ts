export interface VoiceLanguage {
  language: string;
  accent?: string;
  locale?: string;
  previewUrl?: string;
}

/** A voice of the speech service: one on the user's account, or one of the shared library. */
export interface Voice {
  voiceId: string;
  name: string;
  category?: string;
  description?: string;
  previewUrl?: string;
  labels?: Record<string, string>;
  accent?: string;
  gender?: string;
  age?: string;
  language?: string;
  locale?: string;
  useCase?: string;
  descriptive?: string;
  /** Unix seconds. */
  dateUnix?: number;
  verifiedLanguages?: VoiceLanguage[];
  publicOwnerId?: string;
  usageCharacterCount1y?: number;
  clonedByCount?: number;
  /** Days. */
  noticePeriod?: number;
  isAddedByUser?: boolean;
  featured?: boolean;
}

export interface VoiceQuery {
  scope?: "mine" | "library";
  search?: string;
  language?: string;
  accent?: string;
  gender?: string;
  age?: string;
  useCase?: string;
  category?: string;
  minNoticePeriodDays?: number;
  sort?: string;
  /** Pages of the library, from 0. */
  page?: number;
  pageSize?: number;
  /** Pages of the user's own voices. */
  nextPageToken?: string;
}

export interface VoicePage {
  voices: Voice[];
  hasMore: boolean;
  totalCount: number;
  nextPageToken?: string;
}

export interface VoiceChoice {
  voiceId: string;
  name: string;
  publicOwnerId?: string;
  alreadyAdded?: boolean;
}

/** The voice of every new script's narrator. */
export const DEFAULT_ELEVENLABS_VOICE: VoiceChoice = { voiceId: "21m00Tcm4TlvDq8ikWAM", name: "Rachel" };
