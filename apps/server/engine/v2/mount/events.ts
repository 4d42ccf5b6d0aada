// Filters the engine's event stream, which covers every workspace. A client only gets the events of its own.
import { realpath } from "node:fs/promises";
import { Readable } from "node:stream";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { BoundedSseFrameBuffer, parseSsePayload } from "@tidewell/base/sse-frame-buffer.ts";
import { isRecord, type JsonRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { DirectResponse } from "../../../platform/http/direct-response.ts";
import { chunksOf } from "../../calls/request.ts";
import { answerData, callEngineV2, type EngineV2Viewer, locationDirectory } from "./engine.ts";

const SESSION_LOOKUP_TIMEOUT_MS = 5000;

/** Events that don't name a folder. The folder of their session has to be looked up. */
const EVENTS_WITHOUT_LOCATION = new Set<unknown>([
  "session.execution.started",
  "session.execution.succeeded",
  "session.execution.failed",
  "session.execution.interrupted",
]);

export async function workspaceEvents(response: Response, viewer: EngineV2Viewer): Promise<Response> {
  const own = await canonicalPath(viewer.directory);
  const frames = Readable.from(workspaceFrames(response, own, viewer));
  // Ignore the error when the client leaves and the engine's stream ends. Without a listener, this error would end the
  // server.
  frames.on("error", () => {});
  return new DirectResponse(frames, response);
}

/** Yields the frames in their order. A frame may have to wait until the folder of the one before is looked up. */
async function* workspaceFrames(
  response: Response,
  own: string,
  viewer: EngineV2Viewer,
): AsyncGenerator<string, void> {
  yield ": connected\n\n";
  const buffer = new BoundedSseFrameBuffer();
  for await (const chunk of chunksOf(response)) {
    const { frames, overflow } = buffer.push(chunk);
    if (overflow) throw new Error("OpenCode v2 event frame exceeded the size limit");
    for (const frame of frames) {
      const shown = await workspaceFrame(frame, own, viewer);
      if (shown !== undefined) yield `${shown}\n\n`;
    }
  }
}

/** Returns undefined for an event of another workspace, or one whose folder can't be found. */
async function workspaceFrame(
  frame: string,
  own: string,
  viewer: EngineV2Viewer,
): Promise<string | undefined> {
  const event = parseEvent(frame);
  if (!event) return undefined;
  const lookedUp = lacksLocation(event) ? await findLocation(event, viewer) : undefined;
  const directory = locationDirectory({ location: lookedUp ?? event.location });
  if (directory === undefined || (await realpath(directory).catch(() => undefined)) !== own) return undefined;
  return lookedUp ? `data: ${JSON.stringify({ ...event, location: lookedUp })}` : frame;
}

function parseEvent(frame: string): JsonRecord | undefined {
  const payload = parseSsePayload(frame);
  const event = typeof payload === "string" ? parseJsonOrNothing(payload) : payload;
  return isRecord(event) ? event : undefined;
}

function lacksLocation(event: JsonRecord): boolean {
  return !Object.hasOwn(event, "location") && EVENTS_WITHOUT_LOCATION.has(event.type);
}

async function findLocation({ data }: JsonRecord, viewer: EngineV2Viewer): Promise<JsonRecord | undefined> {
  const sessionId = isRecord(data) ? data.sessionID : undefined;
  if (typeof sessionId !== "string" || !sessionId.startsWith("ses_")) return undefined;
  try {
    const path = `/api/session/${encodeURIComponent(sessionId)}`;
    const { connection, signal } = viewer;
    const response = await callEngineV2(connection, path, { timeoutMs: SESSION_LOOKUP_TIMEOUT_MS, signal });
    const directory = response.ok ? locationDirectory(answerData(await response.json())) : undefined;
    return directory === undefined ? undefined : { directory };
  } catch {
    return undefined;
  }
}
