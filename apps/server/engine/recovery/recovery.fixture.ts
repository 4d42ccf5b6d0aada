// Runs a coordinator in front of an engine in memory. The test moves the clock of both.

import { isRecord } from "@tidewell/base/values.ts";
import { parseWorkspaceOpencodeMount } from "../../core/mount-paths.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { readEngineRequest } from "../calls/path.ts";
import { TaskRecoveryCoordinator } from "./coordinator.ts";
import { TaskRecoveryJournal } from "./journal.ts";

interface FakeSession {
  active: boolean;
  messages: Record<string, unknown>[];
}

export class FakeEngine {
  /** The present time of the engine and the coordinators. */
  now = 1_000_000;
  readonly sessions = new Map<string, FakeSession>();
  /** Every write that the engine got, as "<session> <action>". */
  readonly writes: string[] = [];
  readonly bodies: unknown[] = [];
  /** Requests that wait for a person. */
  permissions: { sessionID: string }[] = [];
  /** The number of messages in all answers so far. */
  messagesRead = 0;
  /** Called before a write is answered. */
  beforeAnswer: (write: string) => unknown = () => {};
  status = 200;
  onRead: () => unknown = () => {};
  /** Shows the prompts that were accepted but are not visible yet. If undefined, prompts are visible at once. */
  unseen: (() => void)[] | undefined;

  async answer(path: string, request?: Request): Promise<Response> {
    const [, , sessionId = "", ...rest] = path.split("/");
    if (request && request.method !== "GET") {
      const write = `${sessionId} ${rest.join("/")}`;
      this.writes.push(write);
      this.bodies.push(await request.json().catch(() => undefined));
      if (this.status === 200) this.#apply(sessionId, rest.join("/"));
      await this.beforeAnswer(write);
      return new Response(null, { status: this.status });
    }
    await this.onRead();
    const busy = [...this.sessions].filter(([, { active }]) => active);
    if (sessionId === "status") {
      return Response.json(Object.fromEntries(busy.map(([id]) => [id, { type: "busy" }])));
    }
    if (path.startsWith("/session/")) {
      if (rest[0] !== "message") return Response.json({ id: sessionId });
      const limit = Number(new URL(request?.url ?? "http://engine").searchParams.get("limit") ?? 100);
      const messages = this.sessions.get(sessionId)?.messages.slice(-limit) ?? [];
      this.messagesRead += messages.length;
      return Response.json(messages);
    }
    return Response.json(path === "/permission" ? this.permissions : []);
  }

  /** Adds the agent's next step to a running turn. */
  goOn(id: string): void {
    this.sessions.get(id)?.messages.push(assistant({ time: {} }));
  }

  /** Sums up a conversation during its turn, which goes on below a message of the engine's own. Returns that message. */
  sumUp(id: string): Record<string, unknown> {
    this.now += 1000;
    const user = {
      id: `msg_own_${this.now}`,
      role: "user",
      time: { created: this.now },
      model,
      agent: "build",
    };
    this.sessions.get(id)?.messages.push({ info: user }, assistant({ time: {} }));
    return user;
  }

  finish(id: string): void {
    const session = this.sessions.get(id);
    if (!session) return;
    session.active = false;
    const asked = session.messages.findLast(({ info }) => isRecord(info) && info.role === "user");
    const parentID = isRecord(asked?.info) ? asked.info.id : undefined;
    session.messages.push(assistant({ parentID, time: { completed: 1 }, finish: "stop" }));
  }

  /** Ends the engine in order: its running turns are stored as aborted. */
  shutDown(): void {
    for (const [id, { active }] of this.sessions) if (active) this.#abort(id);
  }

  crash(): void {
    for (const session of this.sessions.values()) session.active = false;
  }

  #apply(id: string, action: string): void {
    if (action === "abort") this.#abort(id);
    if (!action.startsWith("prompt")) return;
    if (this.unseen) this.unseen.push(() => this.#begin(id));
    else this.#begin(id);
  }

  #begin(id: string): void {
    const session = this.sessions.get(id) ?? { active: false, messages: [] };
    const messageId = `msg_${session.messages.length}`;
    const user = { id: messageId, role: "user", time: { created: this.now }, model, agent: "build" };
    session.messages.push({ info: user }, assistant({ time: {} }));
    session.active = true;
    this.sessions.set(id, session);
  }

  #abort(id: string): void {
    const session = this.sessions.get(id);
    if (!session?.active) return;
    session.active = false;
    session.messages.push(assistant({ time: { completed: 1 }, error: { name: "MessageAbortedError" } }));
  }
}

export const model = { providerID: "dev", modelID: "echo" };

const assistant = (info: Record<string, unknown>) => ({ info: { role: "assistant", ...info } });

export interface RecoveryRun {
  recovery: TaskRecoveryCoordinator;
  warnings: string[];
  /** Sends a client's write. */
  write(session: string, action: string, init?: RequestInit): Promise<Response>;
  /** Returns the last message's error, as a client reads it. */
  lastError(session: string): Promise<string | undefined>;
  /** Runs the background timer's work so many times. */
  passes(count: number): Promise<void>;
}

/** Does what a start of the server does. If `stop` is never called, the run counts as killed. */
export async function startRecovery(
  config: ServerConfig,
  engine: FakeEngine,
  beforeResume = async () => {},
): Promise<RecoveryRun> {
  const warnings: string[] = [];
  const logger = {
    warn: (message: string) => void warnings.push(message),
    error: (message: string) => void warnings.push(message),
  };
  const journal = new TaskRecoveryJournal(config, logger);
  const forward = async (request: Request) => {
    const { pathname } = new URL(request.url);
    const mount = parseWorkspaceOpencodeMount(pathname);
    const workspace = config.workspaces.find(({ id }) => id === mount?.workspaceId);
    if (!mount || !workspace) return new Response(null, { status: 404 });
    const path = mount.restPath.replace("/opencode", "");
    const facts = readEngineRequest(request.method, mount.restPath);
    return recovery.forward(workspace, "v1", facts, request, () => engine.answer(path, request));
  };
  const recovery: TaskRecoveryCoordinator = new TaskRecoveryCoordinator({
    config,
    request: forward,
    beforeResume,
    journal,
    logger,
    interrupted: await journal.load(),
    now: () => engine.now,
  });
  return {
    recovery,
    warnings,
    write: (session, action, init) =>
      forward(
        new Request(`http://127.0.0.1/workspace/w/opencode/session/${session}/${action}`, {
          method: "POST",
          body: "{}",
          ...init,
        }),
      ),
    async lastError(session) {
      const url = `http://127.0.0.1/workspace/w/opencode/session/${session}/message?limit=8`;
      const messages: { info: { error?: { name: string } } }[] = JSON.parse(
        await (await forward(new Request(url))).text(),
      );
      return messages.at(-1)?.info.error?.name;
    },
    passes: async (count) => {
      for (let pass = 0; pass < count; pass++) {
        await recovery.tick();
        engine.now += 1000;
      }
    },
  };
}

export function testWorkspace(path: string): WorkspaceInfo {
  return { id: "w", name: "w", path, preset: "starter", workspaceType: "local" };
}
