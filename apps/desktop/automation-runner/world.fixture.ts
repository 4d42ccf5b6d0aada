// A control plane and a local server in one function, for tests that decide on every answer.

import type { Transport } from "@tidewell/base/transports.ts";
import { vi } from "vitest";
import { createDesktopAutomationRunner, type RunnerOptions } from "./runner.ts";

export const CLOUD = "https://cloud.test/api";
export const LOCAL = { baseUrl: "http://127.0.0.1:4000", token: "local-token" };

export interface Call {
  at: number;
  /** Method and path. The base address of the control plane is left out. */
  route: string;
  token: string;
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever was sent
  body: any;
  headers: Headers;
  signal: AbortSignal;
}

type Answer = Response | object | number | null;
/** A number is sent as a status, a function decides at each call, and `undefined` leaves the call without an answer. */
type Rule = Answer | ((call: Call) => Answer | undefined | Promise<Answer>);

export function credential(claims: Record<string, unknown> = {}): string {
  const payload = { v: 2, o: "org", m: "member", r: "runner", a: CLOUD, ...claims };
  return `${Buffer.from(JSON.stringify(payload)).toString("base64url")}.signature`;
}

/**
 * Creates a world with rules for the answers. Rules are found by a call's route. The first match wins, and a test's own
 * rules come before the usual ones.
 */
export function createWorld(rules: Record<string, Rule> = {}) {
  const calls: Call[] = [];
  /** The thread that a run opens. */
  const thread = { status: "idle", messages: [answerOf("Done")] as object[] };
  const work: object[] = [];
  const usual: Record<string, Rule> = {
    "GET /v1/automation-runner/work": () => ({ items: work }),
    "/claim": ({ route }) => {
      const id = decodeURIComponent(route.split("/")[3] ?? "");
      work.shift();
      const assignment = { runId: id, attempt: 2, automationName: "Daily brief", instructions: "Sum up" };
      const command = { commandId: id, title: "Hello", prompt: "Begin", model: null };
      return {
        assignment: route.includes("automation-runs") ? { ...assignment, timeoutMs: 60_000 } : command,
      };
    },
    "/heartbeat": { leaseValid: true, cancelRequested: false },
    "/events": {},
    "/complete": {},
    "GET /workspaces": { items: [{ id: "one" }, { id: "a/b" }], activeId: "a/b" },
    "/prompt_async": 204,
    "/message?limit=200": () => thread.messages,
    "/session/status": () => (thread.status === "idle" ? {} : { ses: { type: thread.status } }),
    "/todo": [],
    "POST /workspace/a%2Fb/opencode/session": { id: "ses" },
    "/session/ses": { id: "ses" },
    "/abort": null,
  };
  const fetchImpl: Transport = async (input, init = {}) => {
    const url = new URL(String(input));
    const headers = new Headers(init.headers);
    const path = url.origin === new URL(CLOUD).origin ? url.pathname.replace(/^\/api/, "") : url.pathname;
    const call: Call = {
      at: Date.now(),
      route: `${init.method} ${path}${url.search}`,
      token: headers.get("authorization")?.replace("Bearer ", "") ?? "",
      body: init.body && JSON.parse(String(init.body)),
      headers,
      signal: init.signal ?? new AbortController().signal,
    };
    calls.push(call);
    const [, rule] =
      [...Object.entries(rules), ...Object.entries(usual)].find(([end]) => call.route.endsWith(end)) ?? [];
    const answer = typeof rule === "function" ? await rule(call) : rule;
    if (answer === undefined) await silence(call.signal);
    if (answer instanceof Response) return answer;
    if (typeof answer === "number") return new Response(null, { status: answer });
    return Response.json(answer);
  };
  const sent = (end: string) => calls.filter(({ route }) => route.endsWith(end));
  return { calls, sent, rules, thread, work, fetchImpl };
}

export type World = ReturnType<typeof createWorld>;

/** Leaves a request without an answer. Only its signal ends it. */
function silence(signal: AbortSignal): Promise<never> {
  return new Promise((_, reject) => {
    if (signal.aborted) reject(signal.reason);
    signal.addEventListener("abort", () => reject(signal.reason));
  });
}

/** Makes a message of the agent, as the engine returns it. */
export function answerOf(text: string, info: object = {}) {
  const time = { created: 1, completed: 2 };
  return {
    info: { role: "assistant", time, tokens: { input: 12, output: 7 }, ...info },
    parts: [{ type: "text", text }],
  };
}

export function startRunner(world: World, options: Partial<RunnerOptions> = {}) {
  const lines: string[] = [];
  const onCredentialRejected = vi.fn();
  const runner = createDesktopAutomationRunner({
    getLocalRuntime: async () => LOCAL,
    fetchImpl: world.fetchImpl,
    log: (line) => lines.push(line),
    onCredentialRejected,
    random: () => 0.5,
    ...options,
  });
  const connect = (claims?: Record<string, unknown>) =>
    runner.configure({ baseUrl: `${CLOUD}/`, token: credential(claims), runnerId: "runner" });
  return { runner, lines, onCredentialRejected, connect };
}
