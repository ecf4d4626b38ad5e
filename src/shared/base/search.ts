/** Accents, and the points and vowel signs that Hebrew and Arabic are mostly written without. */
const MARKS = /[\u0300-\u036f\u0591-\u05c7\u064b-\u0655]/g;

/** A text as searches compare it: without case and marks. A Mac writes "é" in file names as two characters. */
export const searchable = (text: string) => text.normalize("NFD").replace(MARKS, "").toLowerCase();
