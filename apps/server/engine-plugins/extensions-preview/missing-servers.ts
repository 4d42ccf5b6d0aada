// Tells the model and the person which MCP servers are missing. Without this note, the model would answer as if their
// tools didn't exist. A conversation gets the note once, until something changes.
import { asText, ensurePlainObject, type JsonRecord, textsIn } from "@tidewell/base/values.ts";
import { missingToolsNote } from "@tidewell/types/missing-servers.ts";
import { askServer } from "../local-service.ts";
import { notePart } from "../message-parts.ts";

const ANSWER_MS = 3000;
const MOST_CONVERSATIONS = 1000;

export class MissingServers {
  readonly #directory: string;
  /** The last note of each conversation. */
  readonly #lastNotes = new Map<string, string>();

  constructor(directory: string) {
    this.#directory = directory;
  }

  async addNote(parts: JsonRecord[]): Promise<void> {
    const last = parts.at(-1);
    if (!last) return;
    const path = `/experimental/mcp/missing?directory=${encodeURIComponent(this.#directory)}`;
    const { servers, connections } = ensurePlainObject(await askServer(path, { ms: ANSWER_MS }));
    const note = missingToolsNote({ servers: textsIn(servers), connections: textsIn(connections) });
    const session = asText(last.sessionID);
    if (this.#lastNotes.get(session) === note) return;
    if (this.#lastNotes.size >= MOST_CONVERSATIONS) this.#lastNotes.clear();
    this.#lastNotes.set(session, note);
    // Use an id of its own, as another plugin may add a note to the same part.
    if (note) parts.push(notePart({ ...last, id: `${last.id}_servers` }, note));
  }
}
