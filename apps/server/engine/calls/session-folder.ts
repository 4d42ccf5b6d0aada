// Finds out to which folder a session belongs. An engine of the first generation acts in the session's own folder,
// whichever one a request names, and loads that folder first. Only its lists tell the folder without loading anything.
import { isRecord, isText, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { readEngineRequest } from "./path.ts";
import type { EngineRequest } from "./request.ts";

export type SendToEngine = (request: EngineRequest) => Promise<Response>;

/** This list holds nearly every session in which somebody works. */
const NEWEST = "/session?limit=100";
/** The engine takes seconds for this list if it has thousands of sessions. */
const ALL = "/experimental/session?archived=true&limit=1000000";
const LOGIN_AND_FOLDER = ["authorization", "x-opencode-directory"];

/**
 * Returns undefined for a session that the engine doesn't know. Address and login are those of the request that names
 * the session.
 */
export async function folderOfSession(
  sessionId: string,
  { url, headers, signal, reader }: Omit<EngineRequest, "facts">,
  send: SendToEngine,
): Promise<string | undefined> {
  for (const list of [NEWEST, listFrom(sessionId), ALL]) {
    const own = new Map([...headers].filter(([name]) => LOGIN_AND_FOLDER.includes(name)));
    const target = new URL(list, url);
    const facts = readEngineRequest("GET", target.pathname);
    const response = await send({ url: target.href, facts, headers: own, signal, reader });
    const answer = parseJsonOrNothing(await response.text());
    const sessions = isRecord(answer) ? answer.data : answer;
    const found = Array.isArray(sessions) && sessions.find((one) => isRecord(one) && one.id === sessionId);
    if (!isRecord(found)) continue;
    const { directory } = isRecord(found.location) ? found.location : found;
    if (isText(directory)) return directory;
  }
  return undefined;
}

/** Ids hold the lowest 36 bits of the time in ms, so they repeat after two years. */
const ID_PERIOD_MS = 2 ** 36;
/** Longest time between the making of an id and the time that the engine notes for the session, on a busy computer. */
const NOTED_WITHIN_MS = 1000;

/**
 * Returns the address of a short list that has this session near its beginning. The id begins with 48 inverted bits
 * that hold the time of its making: 36 for the ms, and 12 that count within one. The list lacks archived sessions.
 */
function listFrom(sessionId: string): string {
  const bits = 2 ** 48 - 1 - Number.parseInt(sessionId.slice("ses_".length, "ses_".length + 12), 16);
  const now = Date.now();
  const age = (now - Math.floor(bits / 2 ** 12)) % ID_PERIOD_MS;
  const anchor = { id: "ses_", time: now - age + NOTED_WITHIN_MS, direction: "next" };
  const cursor = Buffer.from(JSON.stringify({ anchor })).toString("base64url");
  return `/api/session?limit=20&cursor=${cursor}`;
}
