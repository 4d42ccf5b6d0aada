// Keeps what a client gets from the engine to its workspace's folder. One engine serves all folders, also those that
// are no workspace, and some of its routes ignore the folder that a request names.
import { Readable } from "node:stream";
import { ApiError } from "@tidewell/base/errors.ts";
import { BoundedSseFrameBuffer, parseSsePayload } from "@tidewell/base/sse-frame-buffer.ts";
import { ensurePlainObject, isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { DirectResponse } from "../../platform/http/direct-response.ts";
import { type EngineRequestFacts, makesSession } from "../calls/path.ts";
import { chunksOf } from "../calls/request.ts";

/** Routes that tell of all folders, whichever one a request names. */
const ABOUT_ALL_FOLDERS = new Set(["/project", "/sync/history", "/api/permission/saved"]);

/** Unlike "/event", these streams carry the events of all folders. */
const SHARED_STREAMS = new Set(["/global/event", "/api/event"]);

export function assertAboutOneFolder({ plain }: EngineRequestFacts): void {
  if (!ABOUT_ALL_FOLDERS.has(plain)) return;
  throw new ApiError(403, "forbidden", "This would show more than one workspace");
}

/** Puts the folder into the cursor of the session list below "/api". A client could have named another one there. */
export function ownFolderSearch({ plain }: EngineRequestFacts, search: string, directory: string): string {
  if (plain !== "/api/session") return search;
  const query = new URLSearchParams(search);
  const cursor = query.get("cursor");
  if (cursor !== null) query.set("cursor", withFolderInCursor(cursor, directory));
  return `?${query}`;
}

function withFolderInCursor(cursor: string, directory: string): string {
  const fields = ensurePlainObject(parseJsonOrNothing(Buffer.from(cursor, "base64url").toString()));
  return Buffer.from(JSON.stringify({ ...fields, directory })).toString("base64url");
}

/**
 * Whether the request makes a session below "/api". There, engines take the new session's folder from the body alone.
 */
export function takesFolderFromBody(facts: EngineRequestFacts): boolean {
  return facts.isApi && makesSession(facts);
}

export function withFolderInBody(body: Uint8Array | undefined, directory: string): Uint8Array {
  const session = body ? parseJsonOrNothing(new TextDecoder().decode(body)) : {};
  if (!isRecord(session)) throw new ApiError(400, "invalid_body", "Expected a JSON object");
  return Buffer.from(JSON.stringify({ ...session, location: { directory } }));
}

/** Takes the events of other folders out of a shared stream. Other answers stay as they are. */
export function ownFolderAnswer(
  { plain }: EngineRequestFacts,
  response: Response,
  directory: string,
): Response {
  if (!SHARED_STREAMS.has(plain) || !response.ok) return response;
  const frames = Readable.from(ownFrames(response, directory));
  // When the client leaves, the engine's stream ends as well. Without a listener, that error would end the server.
  frames.on("error", () => {});
  return new DirectResponse(frames, response);
}

async function* ownFrames(response: Response, directory: string): AsyncGenerator<string, void> {
  const buffer = new BoundedSseFrameBuffer();
  for await (const chunk of chunksOf(response)) {
    const { frames, overflow } = buffer.push(chunk);
    for (const frame of frames) if (isOwnEvent(parseSsePayload(frame), directory)) yield `${frame}\n\n`;
    if (overflow) return;
  }
}

/** Events without a folder pass only if they are about the stream itself. */
function isOwnEvent(value: unknown, own: string): boolean {
  const event = ensurePlainObject(value);
  const directory = event.directory ?? ensurePlainObject(event.location).directory;
  if (directory !== undefined) return directory === own;
  const { type } = isRecord(event.payload) ? event.payload : event;
  return type === "server.connected" || type === "server.heartbeat";
}
