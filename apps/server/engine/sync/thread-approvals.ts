// The engine forgets an "always" answer whenever its instance is replaced. The server keeps it for the thread
// that it was given in, and gives it again.
import { errorMessage } from "@tidewell/base/errors.ts";
import { type JsonRecord, textsIn } from "@tidewell/base/values.ts";
import type { ServerLogger } from "../../platform/log/logger.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { callEngine, engineAddress } from "../calls/call.ts";
import { type EngineEvent, followEngineEvents, parseEngineEvent } from "../calls/events.ts";
import type { EngineConnection } from "../process/pool/types.ts";
import { grantCovers, listThreadApprovals, rememberThreadApproval } from "./thread-approval-store.ts";

const RECONNECT_MS = 1_000;
const REPLY_LIMIT_MS = 10_000;
const MOST_HELD_ASKS = 1_000;

export interface ThreadApprovalReplayerOptions {
  config: ServerConfig;
  /** The engines that conversations run on. */
  connections: () => EngineConnection[];
  workspaceIdForDirectory: (directory: string) => string | null | Promise<string | null>;
  /** Makes a further reader of an engine's frames, so that one stream serves both. The signal ends with the following. */
  alsoRead?: (connection: EngineConnection, signal: AbortSignal) => (frame: string) => void;
  reconnectMs?: number;
  logger?: ServerLogger;
}

export interface ThreadApprovalReplayer {
  /** The engines have changed: follows the new one before a conversation asks there. */
  update(): void;
  stop(): void;
}

export function startThreadApprovalReplayer(options: ThreadApprovalReplayerOptions): ThreadApprovalReplayer {
  const replayer = new Replayer(options);
  replayer.update();
  return replayer;
}

interface Ask {
  id: string;
  workspaceId: string;
  sessionId: string;
  permission: string;
  always: string[];
}

class Replayer implements ThreadApprovalReplayer {
  readonly #options: ThreadApprovalReplayerOptions;
  readonly #stopped = new AbortController();
  /** Asks that wait for the user's reply. */
  readonly #asks = new Map<string, Ask>();
  /** What ends the following of an engine, by its generation. */
  readonly #followed = new Map<string, AbortController>();

  constructor(options: ThreadApprovalReplayerOptions) {
    this.#options = options;
  }

  update(): void {
    if (this.#stopped.signal.aborted) return;
    const connections = new Map(
      this.#options.connections().map((connection) => [connection.generationId, connection]),
    );
    for (const [id, following] of this.#followed) {
      if (connections.has(id)) continue;
      following.abort();
      this.#followed.delete(id);
    }
    for (const [id, connection] of connections) if (!this.#followed.has(id)) this.#follow(id, connection);
  }

  stop(): void {
    this.#stopped.abort();
    for (const following of this.#followed.values()) following.abort();
  }

  #follow(id: string, connection: EngineConnection): void {
    const { reconnectMs = RECONNECT_MS, alsoRead } = this.#options;
    const following = new AbortController();
    this.#followed.set(id, following);
    const otherReader = alsoRead?.(connection, following.signal);
    let work = Promise.resolve();
    void followEngineEvents({
      address: engineAddress(connection),
      onFrame: (frame) => {
        otherReader?.(frame);
        // Most frames are fragments of text on their way to the user; only those that can matter are decoded.
        if (!frame.includes("permission.asked") && !frame.includes("permission.replied")) return;
        // In their order, but the stream does not wait for the store. After a failure the user is asked as usual.
        work = work.then(() => this.#read(frame, connection)).catch(() => {});
      },
      reconnectMs: () => {
        // The engine may have ended for good.
        this.update();
        return reconnectMs;
      },
      signal: following.signal,
    });
  }

  async #read(frame: string, connection: EngineConnection): Promise<void> {
    const event = parseEngineEvent(frame);
    if (!event) return;
    const workspaceId = await this.#options.workspaceIdForDirectory(event.directory);
    if (!workspaceId) return;
    if (event.type === "permission.asked") await this.#onAsked(event, workspaceId, connection);
    if (event.type === "permission.replied") await this.#onReplied(event.properties);
  }

  async #onAsked(
    { directory, properties }: EngineEvent,
    workspaceId: string,
    connection: EngineConnection,
  ): Promise<void> {
    const { id, sessionID: sessionId, permission } = properties;
    if (typeof id !== "string" || typeof sessionId !== "string" || typeof permission !== "string") return;
    this.#hold({ id, workspaceId, sessionId, permission, always: textsIn(properties.always) });
    const grants = await listThreadApprovals(this.#options.config, workspaceId, sessionId);
    const patterns = textsIn(properties.patterns);
    if (!grants.some((grant) => grantCovers(grant, permission, patterns)) || this.#stopped.signal.aborted)
      return;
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
    const path = `/permission/${encodeURIComponent(requestId)}/reply`;
    const { ok, status } = await callEngine(engineAddress(connection, directory), path, {
      method: "POST",
      body: { reply: "always" },
      timeoutMs: REPLY_LIMIT_MS,
      signal: this.#stopped.signal,
    });
    if (!ok) throw new Error(`HTTP ${status}`);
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
