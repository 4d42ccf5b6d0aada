// An engine of the first generation acts in a session's own folder, whichever one a request names, and loads that folder
// first. Only its lists tell where a session belongs without loading anything.
import { isRecord, isText, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { EngineRequest } from "./request.ts";

export type SendToEngine = (request: EngineRequest) => Promise<Response>;

/** The first holds nearly every session in which somebody works, the second all. */
const LISTS = ["/session?limit=100", "/experimental/session?archived=true&limit=1000000"];
const LOGIN_AND_FOLDER = ["authorization", "x-opencode-directory"];

/** Undefined for a session that the engine doesn't know. `request` is the one that names it. */
export async function folderOfSession(
  sessionId: string,
  { url, headers, signal, reader }: EngineRequest,
  send: SendToEngine,
): Promise<string | undefined> {
  for (const list of LISTS) {
    const own = new Map([...headers].filter(([name]) => LOGIN_AND_FOLDER.includes(name)));
    const response = await send({
      url: new URL(list, url).href,
      method: "GET",
      headers: own,
      signal,
      reader,
    });
    const sessions = parseJsonOrNothing(await response.text());
    const found = Array.isArray(sessions) && sessions.find((one) => isRecord(one) && one.id === sessionId);
    if (isRecord(found) && isText(found.directory)) return found.directory;
  }
  return undefined;
}
