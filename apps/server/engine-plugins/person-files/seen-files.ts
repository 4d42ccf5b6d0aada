// Remembers which version of a file the agent knows in each conversation. A file that it writes as a whole would
// otherwise lose what somebody else has added since.
import { canonicalPath } from "@tidewell/base/contain.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { notedVersion, noteVersion, versionOf } from "../../engine/calls/seen-versions.ts";
import type { ToolCall } from "../plugin-host.ts";

export class SeenFiles {
  readonly #notes = new Map<string, JsonRecord>();

  /** Notes that the agent knows the file as it is. The note must be stored with the step, for later processes. */
  async note(sessionID: string, path: string): Promise<JsonRecord> {
    const note = await noteVersion(path);
    this.#notes.set(`${sessionID} ${await canonicalPath(path)}`, note);
    return note;
  }

  /** Whether the agent knows the present version. Also true if it has never seen the file. */
  async isCurrent({ sessionID, messages }: ToolCall, path: string): Promise<boolean> {
    const place = await canonicalPath(path);
    const seen = this.#notes.get(`${sessionID} ${place}`);
    const parts = seen ? [{ metadata: { seen } }] : messages.flatMap((message) => message.parts);
    const known = parts.map((part) => notedVersion(part, place)).findLast(Boolean);
    return known === undefined || known === (await versionOf(path));
  }
}
