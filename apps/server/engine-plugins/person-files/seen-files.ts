// Knows how much of each file the agent has before it in a conversation. A file that it writes as a whole would lose
// whatever the agent hasn't seen.
import { canonicalPath } from "@tidewell/base/contain.ts";
import { asText, ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { notesOf, type SeenLines, versionOf, WHOLE } from "../../engine/calls/seen-versions.ts";
import type { PromptMessage } from "../plugin-host.ts";

interface Note {
  version: string;
  lines: SeenLines | undefined;
}

export class SeenFiles {
  /** The notes in what the model was sent last, and of what the agent has written since, by conversation and path. */
  readonly #sessions = new Map<string, Map<string, Note[]>>();

  /** Notes anew what the agent knows, from all that the model is sent. What a summary has replaced doesn't count. */
  take(messages: readonly PromptMessage[]): void {
    const sessionID = asText(messages[0]?.info.sessionID);
    this.#sessions.delete(sessionID);
    // Sort the steps of a message by their ends, as several may have run at the same time.
    const inOrder = messages.flatMap(({ parts }) =>
      parts.toSorted((one, other) => endOf(one) - endOf(other)),
    );
    for (const part of inOrder) {
      // The engine leaves out what tools have said long ago.
      if (ensurePlainObject(ensurePlainObject(part.state).time).compacted) continue;
      this.#add(sessionID, notesOf(part));
    }
  }

  /**
   * Notes that the agent has changed or removed the file, and whether it knows all of it. The note must be stored with
   * the step, for later requests.
   */
  async noteWritten(sessionID: string, path: string, isKnown: boolean): Promise<JsonRecord> {
    const version = await versionOf(path);
    const note = { [await canonicalPath(path)]: { version, ...(isKnown && { lines: WHOLE }) } };
    this.#add(sessionID, note);
    return note;
  }

  /** Whether the agent knows all that the file holds at present. */
  async isKnown(sessionID: string, path: string): Promise<boolean> {
    const version = await versionOf(path);
    const all = await this.#notesOf(sessionID, path);
    // Somebody may have put an earlier version back, with its time. The agent still takes the later one for the present.
    const notes = all.slice(all.findLastIndex((note) => note.version !== version) + 1);
    const lines = notes.flatMap((note) => (note.lines ? [note.lines] : []));
    let next = 1;
    for (const [first, last, all] of lines.sort(([one], [other]) => one - other)) {
      if (first <= next) next = Math.max(next, last + 1);
      if (next > all) return true;
    }
    return false;
  }

  /** Throws if the file holds something that the agent doesn't know, and tells it what to do. */
  async requireKnown(sessionID: string, path: string): Promise<void> {
    if (await this.isKnown(sessionID, path)) return;
    const version = await versionOf(path);
    const notes = await this.#notesOf(sessionID, path);
    const lastRead = notes.findLast(({ lines }) => lines);
    const wasChanged = [lastRead, notes.at(-1)].some((note) => note && note.version !== version);
    const reason = wasChanged
      ? "has changed since you last read or wrote it"
      : "exists already, and you haven't read all of it";
    throw new Error(
      `${path} ${reason}: nothing was changed. Give a new text another name. To replace this file, read it to its end first. If its lines are too long for that, or it changes all the time, change only a part of it.`,
    );
  }

  async #notesOf(sessionID: string, path: string): Promise<Note[]> {
    return this.#sessions.get(sessionID)?.get(await canonicalPath(path)) ?? [];
  }

  #add(sessionID: string, notes: JsonRecord): void {
    const files = this.#sessions.get(sessionID) ?? new Map<string, Note[]>();
    this.#sessions.set(sessionID, files);
    for (const [path, value] of Object.entries(notes)) {
      const { version, lines } = ensurePlainObject(value);
      const [first, last, all] = Array.isArray(lines) ? lines.map(Number) : [];
      const isNoted = first !== undefined && last !== undefined && all !== undefined;
      const note = { version: asText(version), lines: isNoted ? ([first, last, all] as const) : undefined };
      files.set(path, [...(files.get(path) ?? []), note]);
    }
  }
}

function endOf({ state }: JsonRecord): number {
  return Number(ensurePlainObject(ensurePlainObject(state).time).end) || 0;
}
