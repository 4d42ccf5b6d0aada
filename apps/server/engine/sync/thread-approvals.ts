// Repeats a user's "always" answers in the thread in which they were given. The engine forgets such answers whenever
// its instance is replaced, so the server keeps them.
import { errorMessage } from "@tidewell/base/errors.ts";
import { textsIn } from "@tidewell/base/values.ts";
import type { ServerLogger } from "../../platform/log/logger.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { callEngine, engineAddress } from "../calls/call.ts";
import type { EngineEvent } from "../calls/events.ts";
import type { EngineConnection } from "../process/pool/types.ts";
import type { EventReader } from "./engine-follower.ts";
import {
  grantCovers,
  listThreadApprovals,
  rememberThreadApproval,
  type ThreadApprovalGrant,
} from "./thread-approval-store.ts";

const REPLY_LIMIT_MS = 10_000;
const MOST_HELD_ASKS = 1_000;

export interface ThreadApprovalOptions {
  config: ServerConfig;
  workspaceIdForDirectory: (directory: string) => string | null | Promise<string | null>;
  logger?: ServerLogger;
}

/** Makes the readers for one engine. After the signal, they answer no more requests. */
export function keepThreadApprovals(
  options: ThreadApprovalOptions,
  connection: EngineConnection,
  signal: AbortSignal,
): EventReader[] {
  const approvals = new ThreadApprovals(options, connection, signal);
  let last: Promise<unknown> = Promise.resolve();
  /**
   * Handles one event after another, so that an answer is stored before the next request is looked at. If that fails,
   * the user is asked as usual.
   */
  const inOrder = (act: (event: EngineEvent) => Promise<void>) => (event: EngineEvent) => {
    const work = last.then(() => act(event));
    last = work.catch(() => {});
    return work;
  };
  return [
    { types: ["permission.asked"], take: inOrder((event) => approvals.onAsked(event)) },
    { types: ["permission.replied"], take: inOrder((event) => approvals.onReplied(event)) },
  ];
}

interface Ask {
  id: string;
  workspaceId: string;
  sessionId: string;
  /** What the user's "always" would allow. */
  grant: ThreadApprovalGrant;
}

class ThreadApprovals {
  readonly #options: ThreadApprovalOptions;
  readonly #connection: EngineConnection;
  readonly #signal: AbortSignal;
  /** Requests that wait for the user's reply, by their ids. */
  readonly #asks = new Map<string, Ask>();

  constructor(options: ThreadApprovalOptions, connection: EngineConnection, signal: AbortSignal) {
    this.#options = options;
    this.#connection = connection;
    this.#signal = signal;
  }

  async onAsked({ directory, properties }: EngineEvent): Promise<void> {
    const workspaceId = await this.#options.workspaceIdForDirectory(directory);
    const { id, sessionID: sessionId, permission } = properties;
    if (!workspaceId) return;
    if (typeof id !== "string" || typeof sessionId !== "string" || typeof permission !== "string") return;
    const patterns = textsIn(properties.patterns);
    const grant: ThreadApprovalGrant = { permission, patterns: textsIn(properties.always) };
    // The engine would remember `npm test *` for `CI=1 npm test`, and ask about that line again.
    const others = patterns.filter((text) => !grantCovers(grant, permission, [text]));
    if (others.length > 0) grant.texts = others;
    this.#hold({ id, workspaceId, sessionId, grant });
    const grants = await listThreadApprovals(this.#options.config, workspaceId, sessionId);
    if (!grants.some((one) => grantCovers(one, permission, patterns)) || this.#signal.aborted) return;
    try {
      await this.#replyAlways(id, directory);
    } catch (error) {
      // Leave the request to the user.
      this.#options.logger?.log("warn", "A remembered approval could not be given to the engine.", {
        "workspace.id": workspaceId,
        "approval.failure": errorMessage(error),
      });
    }
  }

  async onReplied({ properties: { requestID, reply } }: EngineEvent): Promise<void> {
    const ask = typeof requestID === "string" ? this.#asks.get(requestID) : undefined;
    if (!ask) return;
    this.#asks.delete(ask.id);
    if (reply !== "always") return;
    await rememberThreadApproval(this.#options.config, ask.workspaceId, ask.sessionId, ask.grant);
  }

  async #replyAlways(requestId: string, directory: string): Promise<void> {
    const path = `/permission/${encodeURIComponent(requestId)}/reply`;
    const { ok, status } = await callEngine(engineAddress(this.#connection, directory), path, {
      method: "POST",
      body: { reply: "always" },
      timeoutMs: REPLY_LIMIT_MS,
      signal: this.#signal,
    });
    if (!ok) throw new Error(`HTTP ${status}`);
  }

  #hold(ask: Ask): void {
    this.#asks.set(ask.id, ask);
    const oldest = this.#asks.keys().next().value;
    if (this.#asks.size > MOST_HELD_ASKS && oldest !== undefined) this.#asks.delete(oldest);
  }
}
