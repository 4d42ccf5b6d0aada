// A turn that begins without an MCP server's tools would answer as if there were none. So it is said with the message, to
// the model and to the person: once in a conversation, until something changes.
import { asText, ensurePlainObject, type JsonRecord, textsIn } from "@tidewell/base/values.ts";
import { missingToolsNote } from "@tidewell/types/missing-servers.ts";
import { askServer } from "../local-service.ts";
import { notePart } from "../message-parts.ts";

const ANSWER_MS = 3000;
const MOST_CONVERSATIONS = 1000;

export class MissingServers {
  readonly #directory: string;
  /** By conversation, the note that it has. */
  readonly #told = new Map<string, string>();

  constructor(directory: string) {
    this.#directory = directory;
  }

  async name(parts: JsonRecord[]): Promise<void> {
    const last = parts.at(-1);
    if (!last) return;
    const path = `/experimental/mcp/missing?directory=${encodeURIComponent(this.#directory)}`;
    const { servers, connections } = ensurePlainObject(await askServer(path, { ms: ANSWER_MS }));
    const note = missingToolsNote({ servers: textsIn(servers), connections: textsIn(connections) });
    const session = asText(last.sessionID);
    if (this.#told.get(session) === note) return;
    if (this.#told.size >= MOST_CONVERSATIONS) this.#told.clear();
    this.#told.set(session, note);
    // Another plugin may give a file a note of its own.
    if (note) parts.push(notePart({ ...last, id: `${last.id}_servers` }, note));
  }
}
