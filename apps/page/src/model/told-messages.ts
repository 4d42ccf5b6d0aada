// Puts messages together from the engine's events, so that the engine isn't asked for them after each step.
import type { MessageNews } from "../server/events.ts";
import { readMessage } from "../server/read-message.ts";
import type { Message } from "../server/shapes.ts";
import { type JsonRecord, text } from "../server/values.ts";

/** Number of messages to keep. Only the newest ones change, and each may hold whole pictures. */
const KEPT = 4;

export class ToldMessages {
  /** Ids of the messages that an event has named. */
  readonly #named = new Set<string>();
  /** Messages whose events have all been heard, as the engine holds them. */
  readonly #whole = new Map<string, { info: JsonRecord; parts: Map<string, JsonRecord> }>();

  /** `isNew` tells that the message didn't exist when the engine was last asked for the conversation. */
  take({ messageId, info, part }: MessageNews, isNew: boolean): void {
    if (info && isNew && !this.#named.has(messageId)) this.#begin(messageId, info);
    this.#named.add(messageId);
    const told = this.#whole.get(messageId);
    if (info && told) told.info = info;
    else if (part) told?.parts.set(text(part.id), part);
    else this.forget(messageId);
  }

  #begin(messageId: string, info: JsonRecord): void {
    this.#whole.set(messageId, { info, parts: new Map() });
    const [oldest = ""] = this.#whole.keys();
    if (this.#whole.size > KEPT) this.forget(oldest);
  }

  /** Returns undefined for a message that the engine has to be asked for. */
  read(messageId: string): Message | undefined {
    const told = this.#whole.get(messageId);
    // Don't show a prompt without its words: the engine reports its parts right after it.
    if (!told || (told.info.role === "user" && told.parts.size === 0)) return undefined;
    return readMessage({ info: told.info, parts: [...told.parts.values()] })[0];
  }

  forget(messageId: string): void {
    this.#whole.delete(messageId);
  }

  /** Call this when events about the messages may have been missed. */
  forgetAll(): void {
    this.#whole.clear();
  }
}
