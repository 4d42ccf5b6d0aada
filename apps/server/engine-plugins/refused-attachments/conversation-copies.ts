// Keeps the copies of attached files with their conversation, and reminds the agent of them.
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { announcedPath, linkedPath } from "../../engine/calls/attached-files.ts";
import { copiesOf, noteCopy, placeForResult } from "../../engine/calls/kept-copies.ts";
import { notePart } from "../message-parts.ts";

const EARLIER =
  "The user attached these files earlier in this conversation. They are copies. If the result of one is there, go on in that, as the user may have changed it:";

export class ConversationCopies {
  readonly #folder: string;
  readonly #noted = new Set<string>();

  /** `folder` is that of the workspace. */
  constructor(folder: string) {
    this.#folder = folder;
  }

  /** Has the copies in a message stay as long as its conversation. */
  async note(parts: readonly JsonRecord[]): Promise<void> {
    for (const part of parts) {
      const conversation = asText(part.sessionID);
      const path = linkedPath(part) ?? announcedPath(part);
      if (!path || this.#noted.has(`${conversation} ${path}`)) continue;
      this.#noted.add(`${conversation} ${path}`);
      await noteCopy(this.#folder, path, conversation).catch(() => {});
    }
  }

  /**
   * Tells where the files from before a summary lie, and what was made of them, as the summary may leave that out. The
   * text doesn't change with the results, so that the provider goes on using what it has read of the conversation.
   */
  async tell(summaryMark: JsonRecord): Promise<JsonRecord[]> {
    const copies = await copiesOf(this.#folder, asText(summaryMark.sessionID));
    const lines = copies.map((copy) => `${copy} (result: ${placeForResult(copy, this.#folder)})`);
    const text = [EARLIER, ...lines].join("\n");
    return copies.length > 0 ? [notePart(summaryMark, text)] : [];
  }
}
