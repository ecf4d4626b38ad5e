import { decode, encode } from "../../shared/wire.ts";

/** What was heard is confirmed by the next message the other way, or after so many without one. */
const CONFIRM_AFTER_MESSAGES = 64;
const CONFIRM_AFTER_BYTES = 256 * 1024;

type Message = Parameters<typeof decode>[0];

/**
 * One end of a conversation between a page and the process. Messages are numbered, and kept until the other end
 * has confirmed them: connections break, all of them whenever the computer sleeps, and on the next one every
 * message still arrives once and in order.
 */
export class Conversation {
  #transmit: ((message: Uint8Array<ArrayBuffer>) => void) | undefined;
  /** By their numbers: from an array of many, taking the first away takes ever longer. */
  readonly #kept = new Map<number, Uint8Array<ArrayBuffer>>();
  #said = 0;
  #confirmed = 0;
  #heard = 0;
  #silentMessages = 0;
  #silentBytes = 0;

  /** Sends a message, now or on the next connection, and answers its number. */
  say(...content: unknown[]): number {
    const message = encode([this.#said + 1, this.#heard, ...content]);
    const number = ++this.#said;
    this.#kept.set(number, message);
    this.#silentMessages = this.#silentBytes = 0;
    this.#transmit?.(message);
    return number;
  }

  /** Takes a message in. Answers nothing for a mere confirmation and for what was heard before. */
  hear(message: Message): { number: number; content: unknown[] } | undefined {
    const [number, confirmed, ...content] = decode(message) as [number, number, ...unknown[]];
    this.confirm(confirmed);
    if (number <= this.#heard) return undefined;
    this.#heard = number;
    this.#silentBytes += lengthOf(message);
    if (++this.#silentMessages >= CONFIRM_AFTER_MESSAGES || this.#silentBytes >= CONFIRM_AFTER_BYTES) {
      this.#silentMessages = this.#silentBytes = 0;
      this.#transmit?.(encode([0, this.#heard]));
    }
    return { number, content };
  }

  /** Goes on over a new connection. */
  connect(transmit: (message: Uint8Array<ArrayBuffer>) => void): void {
    this.#transmit = transmit;
    for (const message of this.#kept.values()) transmit(message);
  }

  disconnect(): void {
    this.#transmit = undefined;
  }

  /** The other end has every message up to this one; without a number, all that were said. */
  confirm(number = this.#said): void {
    while (this.#confirmed < number) this.#kept.delete(++this.#confirmed);
  }

  /** What the other end may not have yet. */
  get unconfirmed(): Uint8Array<ArrayBuffer>[] {
    return [...this.#kept.values()];
  }
}

const lengthOf = (message: Message) =>
  message instanceof ArrayBuffer
    ? message.byteLength
    : [message].flat().reduce((length, part) => length + part.length, 0);
