// The engine forgets an "always" answer whenever its instance is replaced. The server keeps it for the thread
// that it was given in, and gives it again.
import { deadlineSignal, sleep } from "../../platform/base/deadline.ts";
import { errorMessage } from "../../platform/base/errors.ts";
import { isRecord, type JsonRecord } from "../../platform/base/util.ts";
import { BoundedSseFrameBuffer } from "../../platform/http/sse-frame-buffer.ts";
import { loopbackFetch } from "../../platform/http/transports.ts";
import type { ServerLogger } from "../../platform/log/logger.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import type { EngineConnection } from "../process/pool/types.ts";
import { buildEngineAuthProbeHeader } from "../process/registry.ts";
import { grantCovers, listThreadApprovals, rememberThreadApproval } from "./thread-approval-store.ts";

const RECONNECT_MS = 1_000;
const REPLY_LIMIT_MS = 10_000;
const MOST_HELD_ASKS = 1_000;

export interface ThreadApprovalReplayerOptions {
  config: ServerConfig;
  /** The engine that serves now. */
  primary: () => EngineConnection | null;
  workspaceIdForDirectory: (directory: string) => string | null | Promise<string | null>;
  reconnectMs?: number;
  logger?: ServerLogger;
}

export interface ThreadApprovalReplayer {
  /** Another engine serves now: goes over to it at once, before a conversation asks there. */
  moveOn(): void;
  stop(): void;
}

export function startThreadApprovalReplayer(options: ThreadApprovalReplayerOptions): ThreadApprovalReplayer {
  const stopped = new AbortController();
  const replayer = new Replayer(options, stopped.signal);
  void replayer.run();
  return { moveOn: () => replayer.moveOn(), stop: () => stopped.abort() };
}

interface Ask {
  id: string;
  workspaceId: string;
  sessionId: string;
  permission: string;
  always: string[];
}

class Replayer {
  readonly #options: ThreadApprovalReplayerOptions;
  readonly #signal: AbortSignal;
  /** Asks that wait for the user's reply. */
  readonly #asks = new Map<string, Ask>();
  /** Ends the stream that is open, or the wait for the next one. */
  #turn = new AbortController();

  constructor(options: ThreadApprovalReplayerOptions, signal: AbortSignal) {
    this.#options = options;
    this.#signal = signal;
    signal.addEventListener("abort", () => this.moveOn(), { once: true });
  }

  moveOn(): void {
    this.#turn.abort();
  }

  async run(): Promise<void> {
    const { primary, reconnectMs = RECONNECT_MS } = this.#options;
    while (!this.#signal.aborted) {
      this.#turn = new AbortController();
      const { signal } = this.#turn;
      const connection = primary();
      // A stream that cannot be opened, ends or fails is opened anew, on the engine that serves by then.
      if (connection) await this.#follow(connection, signal).catch(() => {});
      await sleep(reconnectMs, signal);
    }
  }

  async #follow(connection: EngineConnection, signal: AbortSignal): Promise<void> {
    const response = await loopbackFetch(new URL("/global/event", connection.baseUrl), {
      headers: authorization(connection),
      signal,
    });
    const buffer = new BoundedSseFrameBuffer();
    const reader = response.ok ? response.body?.getReader() : undefined;
    if (!reader) return void (await response.body?.cancel());
    try {
      for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
        const { frames, overflow } = buffer.push(chunk.value);
        for (const frame of frames) await this.#read(frame, connection);
        if (overflow) return;
      }
    } finally {
      reader.cancel().catch(() => {});
    }
  }

  /** Most frames are fragments of text on their way to the user; only those that can matter are decoded. */
  async #read(frame: string, connection: EngineConnection): Promise<void> {
    if (!frame.includes("permission.asked") && !frame.includes("permission.replied")) return;
    const event = parseFrame(frame);
    if (!event) return;
    const workspaceId = await this.#options.workspaceIdForDirectory(event.directory);
    if (!workspaceId) return;
    if (event.type === "permission.asked") await this.#onAsked(event, workspaceId, connection);
    if (event.type === "permission.replied") await this.#onReplied(event.properties);
  }

  async #onAsked(
    { directory, properties }: PermissionEvent,
    workspaceId: string,
    connection: EngineConnection,
  ): Promise<void> {
    const { id, sessionID: sessionId, permission } = properties;
    if (typeof id !== "string" || typeof sessionId !== "string" || typeof permission !== "string") return;
    this.#hold({ id, workspaceId, sessionId, permission, always: texts(properties.always) });
    const grants = await listThreadApprovals(this.#options.config, workspaceId, sessionId);
    const patterns = texts(properties.patterns);
    if (!grants.some((grant) => grantCovers(grant, permission, patterns)) || this.#signal.aborted) return;
    try {
      await this.#replyAlways(id, directory, connection);
    } catch (error) {
      // The question stays with the user.
      this.#options.logger?.log("warn", "A remembered approval could not be given to the engine.", {
        "workspace.id": workspaceId,
        "approval.failure": errorMessage(error),
      });
    }
  }

  async #replyAlways(requestId: string, directory: string, connection: EngineConnection): Promise<void> {
    const url = new URL(`/permission/${encodeURIComponent(requestId)}/reply`, connection.baseUrl);
    url.searchParams.set("directory", directory);
    const response = await loopbackFetch(url, {
      method: "POST",
      headers: { ...authorization(connection), "Content-Type": "application/json" },
      body: JSON.stringify({ reply: "always" }),
      signal: deadlineSignal(REPLY_LIMIT_MS, this.#signal),
    });
    await response.body?.cancel();
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
  }

  async #onReplied({ requestID, reply }: JsonRecord): Promise<void> {
    const ask = typeof requestID === "string" ? this.#asks.get(requestID) : undefined;
    if (!ask) return;
    this.#asks.delete(ask.id);
    if (reply !== "always") return;
    const grant = { permission: ask.permission, patterns: ask.always };
    await rememberThreadApproval(this.#options.config, ask.workspaceId, ask.sessionId, grant);
  }

  #hold(ask: Ask): void {
    this.#asks.set(ask.id, ask);
    const oldest = this.#asks.keys().next().value;
    if (this.#asks.size > MOST_HELD_ASKS && oldest !== undefined) this.#asks.delete(oldest);
  }
}

interface PermissionEvent {
  directory: string;
  type: string;
  properties: JsonRecord;
}

function parseFrame(frame: string): PermissionEvent | undefined {
  const data = frame
    .split(/\r?\n/)
    .filter((line) => line.startsWith("data:"))
    .map((line) => line.slice(5).replace(/^ /, ""))
    .join("\n");
  try {
    const event: unknown = JSON.parse(data);
    if (!isRecord(event) || !isRecord(event.payload) || !isRecord(event.payload.properties)) return undefined;
    const { directory } = event;
    const { type, properties } = event.payload;
    return typeof directory === "string" && typeof type === "string"
      ? { directory, type, properties }
      : undefined;
  } catch {
    return undefined;
  }
}

function authorization({ username, password }: EngineConnection): { Authorization: string } {
  return { Authorization: buildEngineAuthProbeHeader(username, password) };
}

function texts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === "string") : [];
}
