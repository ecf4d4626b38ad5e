/** A spoken word with its start and end in seconds of its audio file. */
export interface WordTiming {
  text: string;
  start: number;
  end: number;
}

/** One token that speech to text heard: a word, or what lies between words. */
export interface SpeechWord extends WordTiming {
  /** "word" for spoken words; other kinds are kept as the service names them. */
  type: string;
  /** Only when speakers were told apart. */
  speakerId?: string;
}

/** The timing file beside a narration: three lists of equal length, one entry a character. */
export interface AlignmentSidecar {
  characters: string[];
  characterStartTimesSeconds: number[];
  characterEndTimesSeconds: number[];
}
