import { decode, encode } from "./codec.ts";

/** What was received is confirmed by the next message the other way, or after so many without one. */
const CONFIRM_AFTER_MESSAGES = 64;
const CONFIRM_AFTER_BYTES = 256 * 1024;

type Message = Parameters<typeof decode>[0];

/**
 * One end of the channel between a page and the process. Messages are numbered, and kept until the other end
 * has confirmed them: connections break, all of them whenever the computer sleeps, and on the next one every
 * message still arrives once and in order.
 */
export class ReliableChannel {
  #transmit: ((message: Uint8Array<ArrayBuffer>) => void) | undefined;
  /** By their numbers: from an array of many, taking the first away takes ever longer. */
  readonly #kept = new Map<number, Uint8Array<ArrayBuffer>>();
  #sent = 0;
  #confirmed = 0;
  #received = 0;
  #silentMessages = 0;
  #silentBytes = 0;

  /** Sends a message, now or on the next connection, and returns its number. */
  send(...content: unknown[]): number {
    const message = encode([this.#sent + 1, this.#received, ...content]);
    const number = ++this.#sent;
    this.#kept.set(number, message);
    this.#silentMessages = this.#silentBytes = 0;
    this.#transmit?.(message);
    return number;
  }

  /** Takes a message in. Returns nothing for a mere confirmation and for what was received before. */
  receive(message: Message): { number: number; content: unknown[] } | undefined {
    const [number, confirmed, ...content] = decode(message) as [number, number, ...unknown[]];
    this.confirm(confirmed);
    if (number <= this.#received) return undefined;
    this.#received = number;
    this.#silentBytes += lengthOf(message);
    if (++this.#silentMessages >= CONFIRM_AFTER_MESSAGES || this.#silentBytes >= CONFIRM_AFTER_BYTES) {
      this.#silentMessages = this.#silentBytes = 0;
      this.#transmit?.(encode([0, this.#received]));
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

  /** The other end has every message up to this one; without a number, all that were sent. */
  confirm(number = this.#sent): void {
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
