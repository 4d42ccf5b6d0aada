// Gives a client one event stream, however many engines are live behind it.
import { Readable } from "node:stream";
import { MAX_TIMER_MS, withDeadline } from "@tidewell/base/deadline.ts";
import { envNumber } from "@tidewell/base/env.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { BoundedSseFrameBuffer, parseSsePayload } from "@tidewell/base/sse-frame-buffer.ts";
import { DirectResponse } from "../../platform/http/direct-response.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import { headersForEngineConnection } from "../calls/headers.ts";
import { noteInstance } from "../calls/instances.ts";
import { chunksOf, discardBody, requestEngine } from "../calls/request.ts";
import { buildOpencodeProxyUrl } from "../calls/url.ts";
import type { EnginePool } from "../process/pool/engine-pool.ts";
import type { EngineConnection, EngineEventLease } from "../process/pool/types.ts";
import { type FanOutInput, reportFailure } from "./aggregate.ts";

/** Shows clients that the stream lives. A comment line would not do, as their parsers skip it. */
const HEARTBEAT = 'data: {"type":"server.heartbeat"}\n\n';

/** The limit for events that the client has not read yet. Beyond it the stream ends; the client may open a new one. */
export const MAX_UNREAD_EVENT_BYTES = 32 * 1024 * 1024;

/** A stream that ended sooner is not reopened: an engine may end each of its streams at once. */
const SHORTEST_STREAM_MS = 100;

export interface EngineEventStream {
  connection: EngineConnection;
  response: Response;
}

interface EventsInput extends FanOutInput {
  clientSignal: AbortSignal;
  /** Keeps the engine from dropping the workspace's instance, until the returned function is called. */
  hold?(engineBaseUrl: string): () => void;
}

export async function proxyEngineEventStreams(input: EventsInput): Promise<Response> {
  const { pool, connections, clientSignal } = input;
  const lease = pool.openEventProxy(clientSignal);
  const { release } = lease;
  const holds = connections.slice(0, 1).map(({ baseUrl }) => input.hold?.(baseUrl));
  lease.release = () => {
    release();
    for (const letGo of holds.splice(0)) letGo?.();
  };
  const join = async () => {
    const [primary] = pool.connections();
    if (!primary) return undefined;
    holds.push(input.hold?.(primary.baseUrl));
    const stream = await establish(input, primary, lease.signal);
    return stream && isStream(stream) ? stream : undefined;
  };
  const attempts = await Promise.all(
    connections.map((connection) => establish(input, connection, lease.signal)),
  );
  const established = attempts.filter((attempt) => attempt !== undefined);
  const primary = established.find(({ connection }) => connection.role === "primary");
  const streams = primary && isStream(primary) ? established.filter(isStream) : [];
  for (const stream of established) {
    if (stream !== primary && !streams.includes(stream)) discardBody(stream.response);
  }
  if (primary && streams.length > 0) {
    const headers = new Headers(primary.response.headers);
    headers.set("content-type", "text/event-stream");
    headers.set("cache-control", "no-cache");
    return new DirectResponse(mergedEventBody({ pool, streams, lease, join }), {
      status: primary.response.status,
      headers,
    });
  }
  lease.release();
  if (primary) return primary.response;
  throw new ApiError(502, "opencode_unreachable", "The primary OpenCode event stream is unavailable");
}

/**
 * Ends when the client leaves, when the pool ends the lease, or when no engine sends any more. An engine that becomes
 * the primary meanwhile is joined: what is being written exists in events only, and a gap could not be read afterwards.
 */
export function mergedEventBody(input: {
  pool: EnginePool;
  streams: EngineEventStream[];
  lease: EngineEventLease;
  /** Opens the stream of the primary as it is now. */
  join?: () => Promise<EngineEventStream | undefined>;
}): Readable {
  const { pool, lease, join } = input;
  const streams = [...input.streams];
  const interval = Math.min(envNumber("TIDEWELL_ENGINE_EVENT_HEARTBEAT_MS", 15_000), MAX_TIMER_MS);
  const heartbeat = setInterval(() => send(HEARTBEAT), interval).unref();
  const merged = new Readable({
    read: () => {},
    destroy: (error, done) => {
      stop();
      done(error);
    },
  });
  merged.on("error", () => {});
  let stopped = false;

  function stop(): void {
    if (stopped) return;
    stopped = true;
    clearInterval(heartbeat);
    lease.signal.removeEventListener("abort", close);
    lease.onPromotion = undefined;
    lease.release();
    for (const { response } of streams) discardBody(response);
  }

  function close(): void {
    if (stopped) return;
    stop();
    merged.push(null);
  }

  function send(frames: string): void {
    if (stopped) return;
    merged.push(frames);
    if (merged.readableLength > MAX_UNREAD_EVENT_BYTES) {
      merged.destroy(new DOMException("The client does not read its events", "AbortError"));
    }
  }

  async function pump({ connection, response }: EngineEventStream): Promise<void> {
    const begin = performance.now();
    const buffer = new BoundedSseFrameBuffer();
    for await (const chunk of chunksOf(response)) {
      const { frames, overflow } = buffer.push(chunk);
      const passed = frames.length > 0 ? passedFrames(pool, connection.generationId, frames) : [];
      if (passed.length > 0) send(`${passed.join("\n\n")}\n\n`);
      // Leaving the loop ends this engine's stream.
      if (overflow) break;
    }
    if (stopped || pool.connections()[0]?.generationId !== connection.generationId) return;
    // The primary ends its streams when it rebuilds the folder. Events of an older engine must go on meanwhile.
    const isLasting = performance.now() - begin > SHORTEST_STREAM_MS;
    if (join && sources > 1 && isLasting) return followNext(join);
    // End the client's stream. The client opens a new one, and reads what it missed.
    close();
  }

  /** The number of engines that send events, or are about to. */
  let sources = 0;
  async function follow(source: () => Promise<void>): Promise<void> {
    sources += 1;
    await source().catch(() => {});
    sources -= 1;
    if (sources === 0) close();
  }

  async function followNext(open: NonNullable<typeof join>): Promise<void> {
    const stream = await open();
    // End the client's stream. When the client opens a new one, it hears what is wrong.
    if (!stream) return close();
    if (stopped) return discardBody(stream.response);
    streams.push(stream);
    await pump(stream);
  }

  if (join) lease.onPromotion = () => void follow(() => followNext(join));
  if (lease.signal.aborted) close();
  else lease.signal.addEventListener("abort", close);
  // Some browsers give the answer to the page with its first byte only.
  send(HEARTBEAT);
  for (const stream of input.streams) void follow(() => pump(stream));
  return merged;
}

/** In steady state frames are never parsed: that would take time from everybody else on this event loop. */
function passedFrames(pool: EnginePool, generationId: string, frames: string[]): string[] {
  switch (pool.eventForwardMode(generationId)) {
    case "forward":
      return frames;
    case "filter":
      return frames.filter((frame) => pool.shouldForwardEvent(generationId, parseSsePayload(frame)));
    case "drop":
      return [];
  }
}

function isStream({ response }: EngineEventStream): boolean {
  return response.ok && response instanceof DirectResponse;
}

/** The primary may have to build the folder's instance first, which takes many seconds. */
const ESTABLISH_MS = { primary: 25_000, draining: 5000 };

/** Only the headers have to come in time; a healthy stream may be quiet for as long as it likes. */
async function establish(
  input: FanOutInput,
  connection: EngineConnection,
  leaseSignal: AbortSignal,
): Promise<EngineEventStream | undefined> {
  noteInstance(connection.baseUrl, input.workspace && resolveOpencodeDirectory(input.workspace));
  const request = {
    url: buildOpencodeProxyUrl(connection.baseUrl, input.facts.path, input.search),
    facts: input.facts,
    headers: headersForEngineConnection(input.headers, connection),
  };
  try {
    const response = await withDeadline(
      envNumber("TIDEWELL_ENGINE_EVENT_ESTABLISH_TIMEOUT_MS", ESTABLISH_MS[connection.role]),
      (signal) => requestEngine({ ...request, signal }),
      { signal: leaseSignal, onTimeout: () => new Error("OpenCode event stream establishment timed out") },
    );
    if (response.status === 400 && input.workspace) input.pool.reportBadRequest(input.workspace);
    return { connection, response };
  } catch (error) {
    reportFailure(input, connection, error);
    return undefined;
  }
}
