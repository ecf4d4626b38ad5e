import { createHash, randomInt, randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";

interface Kept {
  /** The port that the service had at the last change: an app's sign-in counts for one address. */
  port: number;
  /** Who holds a key, by the key's hash: the keys themselves are kept nowhere. */
  keys: Record<string, string>;
  /** The terms that each address has accepted. */
  terms: Record<string, string>;
  /** The library voices that each address has added. */
  voices: Record<string, string[]>;
}

/** Who may use the service. With a file, sign-ins outlive the service, as those of the app do. */
export class Accounts {
  /** The terms that everybody has to accept. */
  termsVersion = "2026-10-12";
  private readonly codes = new Map<string, string>();
  private readonly sessions = new Map<string, string>();
  readonly kept: Kept;
  private readonly file: string | undefined;

  constructor(file?: string) {
    this.file = file;
    this.kept = { port: 3000, keys: {}, terms: {}, voices: {}, ...(file && read(file)) };
  }

  /** A new one-time code; an earlier one no longer counts. */
  sendCode(email: string): string {
    const code = String(randomInt(100_000_000)).padStart(8, "0");
    this.codes.set(email, code);
    return code;
  }

  /** The code that was last sent to an address and not used yet. */
  codeFor(email: string): string | undefined {
    return this.codes.get(email);
  }

  redeem(email: string, code: string): boolean {
    return this.codes.get(email) === code && this.codes.delete(email);
  }

  issueKey(email: string): string {
    const key = `local-${randomUUID()}`;
    this.kept.keys[hash(key)] = email;
    this.save();
    return key;
  }

  /** The address that a key was issued to. */
  holder(key: string): string | null {
    return this.kept.keys[hash(key)] ?? null;
  }

  /** Every key of an address stops working. */
  expire(email: string): void {
    for (const [key, holder] of Object.entries(this.kept.keys))
      if (holder === email) delete this.kept.keys[key];
    this.save();
  }

  revoke(key: string): void {
    delete this.kept.keys[hash(key)];
    this.save();
  }

  acceptTerms(email: string, version: string): void {
    this.kept.terms[email] = version;
    this.save();
  }

  needsTerms(email: string): boolean {
    return this.kept.terms[email] !== this.termsVersion;
  }

  addVoice(email: string, voiceId: string): void {
    (this.kept.voices[email] ??= []).push(voiceId);
    this.save();
  }

  hasVoice(email: string, voiceId: string): boolean {
    return this.kept.voices[email]?.includes(voiceId) ?? false;
  }

  /** A word that opens the web pages as this person, once. */
  openSession(email: string): string {
    const word = randomUUID();
    this.sessions.set(word, email);
    return word;
  }

  enterSession(word: string): string | undefined {
    const email = this.sessions.get(word);
    this.sessions.delete(word);
    return email;
  }

  private save(): void {
    if (!this.file) return;
    mkdirSync(path.dirname(this.file), { recursive: true });
    writeFileSync(this.file, JSON.stringify(this.kept, null, 2), { mode: 0o600 });
  }
}

const hash = (key: string): string => createHash("sha256").update(key).digest("hex");

function read(file: string): Partial<Kept> {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    return {};
  }
}
