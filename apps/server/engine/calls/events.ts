// Reads an engine's stream of events from all folders, for code inside the server.
import { sleep } from "@tidewell/base/deadline.ts";
import { BoundedSseFrameBuffer, parseSsePayload } from "@tidewell/base/sse-frame-buffer.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { type EngineAddress, sendCall } from "./call.ts";
import { chunksOf, discardBody } from "./request.ts";

export interface EngineEventFollower {
  address: EngineAddress;
  /** One frame after another, in the order in which they came. */
  onFrame(frame: string): unknown;
  /** The wait before a stream that ended, failed or could not be opened is reopened. */
  reconnectMs(): number;
  /** Ends the reading. Nothing else does. */
  signal: AbortSignal;
  fetch?: Transport;
}

/** Never fails. To act on certain events, read `sync/engine-follower.ts` instead. */
export async function followEngineEvents(follower: EngineEventFollower): Promise<void> {
  const { reconnectMs, signal } = follower;
  while (!signal.aborted) {
    // Whatever ended the stream, the next one follows.
    await readStream(follower).catch(() => {});
    await sleep(reconnectMs(), signal);
  }
}

export interface EngineEvent {
  directory: string;
  type: string;
  properties: JsonRecord;
}

export function parseEngineEvent(frame: string): EngineEvent | undefined {
  const event = parseSsePayload(frame);
  if (!isRecord(event) || !isRecord(event.payload) || !isRecord(event.payload.properties)) return undefined;
  // The greeting of a stream belongs to no folder.
  const { directory = "" } = event;
  const { type, properties } = event.payload;
  if (typeof directory !== "string" || typeof type !== "string") return undefined;
  return { directory, type, properties };
}

async function readStream({ address, onFrame, signal, fetch }: EngineEventFollower): Promise<void> {
  const response = await sendCall(address, "/global/event", { signal, fetch });
  if (!response.ok) return discardBody(response);
  const buffer = new BoundedSseFrameBuffer();
  for await (const chunk of chunksOf(response)) {
    const { frames, overflow } = buffer.push(chunk);
    for (const frame of frames) {
      if (signal.aborted) return;
      await onFrame(frame);
    }
    if (overflow) return;
  }
}
