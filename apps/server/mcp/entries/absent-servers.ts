// Watches remote MCP servers that could not be reached when the engine looked for them. The engine never tries again by
// itself, so it gets their entries once more as soon as they answer.

import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { externalFetch } from "@tidewell/base/transports.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { discard } from "@tidewell/mcp-exchange";
import { runtimeMcpEntries } from "../../engine/sync/mcp/mcp-registration.ts";
import type { EngineMcpServerState } from "../../engine/sync/mcp/mcp-state.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { createLocalManagedMcpGuardedFetch } from "../managed/egress-guard.ts";
import { isManagedGatewayRuntimeEntry, takeGatewayEntries } from "../managed/gateway-entry.ts";
import { getLocalManagedMcpConnection } from "../managed/vault.ts";
import { pushMcpEntry } from "./engine-clients.ts";

interface AbsentServer {
  workspaceId: string;
  name: string;
}

const FIRST_PAUSE_MS = 1000;
const MAX_PAUSE_MS = 30_000;
/** A longer pause for a server that answers, but that the engine still can't use. */
const MAX_PAUSE_AT_FAULT_MS = 10 * 60_000;
/** As patient as the engine itself: a server that answers slowly is there. */
const ANSWER_MS = 30_000;

const guardedFetch = createLocalManagedMcpGuardedFetch();

export class AbsentMcpServers {
  readonly #config: ServerConfig;
  readonly #engineMcpState: EngineMcpServerState;
  /**
   * When to ask each server next, and how long to wait after that. The key is made of workspace and name. While a server
   * is being asked, the time is infinite.
   */
  readonly #waiting = new Map<string, { askAt: number; pauseMs: number }>();
  #timer: NodeJS.Timeout | undefined;

  constructor(config: ServerConfig, engineMcpState: EngineMcpServerState) {
    this.#config = config;
    this.#engineMcpState = engineMcpState;
  }

  start(): void {
    this.#timer = setInterval(() => this.#askAll(), FIRST_PAUSE_MS).unref();
  }

  stop(): void {
    clearInterval(this.#timer);
  }

  #askAll(): void {
    const failed = [...this.#failedEntries()];
    const keys = new Set(failed.map(keyOf));
    for (const [key, { askAt }] of this.#waiting) {
      if (askAt !== Infinity && !keys.has(key)) this.#waiting.delete(key);
    }
    const now = performance.now();
    for (const server of failed) {
      const { askAt = 0, pauseMs = FIRST_PAUSE_MS } = this.#waiting.get(keyOf(server)) ?? {};
      if (askAt > now) continue;
      this.#waiting.set(keyOf(server), { askAt: Infinity, pauseMs });
      void this.#ask(server, pauseMs);
    }
  }

  /** Finds the entries that have failed according to the engine itself. */
  *#failedEntries(): Generator<AbsentServer> {
    for (const [workspaceId, { registrations }] of this.#engineMcpState.evidenceByWorkspace) {
      for (const [name, { status, source }] of registrations) {
        if (status === "failed" && source === "engine_status") yield { workspaceId, name };
      }
    }
  }

  async #ask(server: AbsentServer, pauseMs: number): Promise<void> {
    const workspace = this.#config.workspaces.find(({ id }) => id === server.workspaceId);
    const answers = workspace && (await this.#answers(workspace, server.name).catch(() => false));
    if (answers) {
      await takeGatewayEntries(this.#config, workspace.id).catch(() => {});
      await pushMcpEntry(this.#config, this.#engineMcpState, workspace, server.name);
    }
    const longest = answers ? MAX_PAUSE_AT_FAULT_MS : MAX_PAUSE_MS;
    const next = { askAt: performance.now() + pauseMs, pauseMs: Math.min(2 * pauseMs, longest) };
    this.#waiting.set(keyOf(server), next);
  }

  /** Whether the server answers. It is asked without a credential. */
  async #answers(workspace: WorkspaceInfo, name: string): Promise<boolean> {
    const [[, entry] = []] = await runtimeMcpEntries(this.#config, workspace, [name]);
    if (!isRecord(entry) || typeof entry.url !== "string" || entry.enabled === false) return false;
    const init = { method: "HEAD", signal: deadlineSignal(ANSWER_MS, this.#engineMcpState.stopping.signal) };
    if (!isManagedGatewayRuntimeEntry(entry)) return isThere(await externalFetch(entry.url, init));
    const connection = await getLocalManagedMcpConnection(this.#config, workspace.id, name);
    return connection.hasCredential && isThere(await guardedFetch(connection.serverUrl, init));
  }
}

/** Whether the server is back. Any answer but a server error counts, even a refusal. */
function isThere(answer: Response): boolean {
  discard(answer);
  return answer.status < 500;
}

function keyOf({ workspaceId, name }: AbsentServer): string {
  return JSON.stringify([workspaceId, name]);
}
