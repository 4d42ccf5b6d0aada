/*
 * Connects the engine's client and the server's check through two ends in memory, and tests what
 * the engine is told. A check that resolves permits the action and one that throws refuses it.
 * Without a verdict, because of too many questions, a lost server or a timeout, the client must
 * refuse as well. Each test gets a new pair of ends, so no listeners carry over.
 */
import { EventEmitter, once } from "node:events";
import { beforeEach, expect, it, vi } from "vitest";
import { createManagedPolicyIpcClient, type PolicyCheck, serveManagedPolicyIpc } from "./channel.ts";

const UNAVAILABLE = "Velmora policy service is unavailable.";

/** One end of a message channel. The other end gets its messages. */
class End extends EventEmitter {
  connected = true;
  other: End | undefined;
  /**
   * Delivers at once, within the call. The clone keeps the two ends from sharing objects, as with
   * a channel between processes.
   */
  send = (message: unknown, done?: unknown) => {
    this.other?.emit("message", structuredClone(message));
    if (typeof done === "function") done(null);
    return true;
  };
}

let engine: End;
let server: End;
const allow: PolicyCheck = async () => {};

beforeEach(() => {
  engine = new End();
  server = new End();
  engine.other = server;
  server.other = engine;
});

it("carries the verdict to the engine", async () => {
  serveManagedPolicyIpc(server as never, async (action, { command }) => {
    if (command === "rm") throw new Error(`${action} refused`);
  });
  const check = createManagedPolicyIpcClient(engine as never);
  await expect(check("shell", { command: "ls" })).resolves.toBeUndefined();
  await expect(check("shell", { command: "rm" })).rejects.toThrow("shell refused");
});

it("ignores what is no request, and a request that is under check already", async () => {
  const check = vi.fn(allow);
  serveManagedPolicyIpc(server as never, check);
  const answers = vi.spyOn(server, "send");
  const message = { channel: "tidewell.managed-policy", id: crypto.randomUUID(), action: "sync", input: {} };
  // The first three have no valid form: null, an unknown action, and an id that is no UUID. The
  // last two are the same request, and the second arrives while the first is still under check.
  for (const odd of [null, { ...message, action: "odd" }, { ...message, id: "1" }, message, message]) {
    server.emit("message", odd);
  }
  // Listening only now is early enough, as the answer waits for the promise of the check.
  await once(engine, "message");
  expect(check).toHaveBeenCalledOnce();
  expect(answers).toHaveBeenCalledOnce();
});

it("refuses when there are too many questions, and when the server goes", async () => {
  // This check never settles, so the questions below stay open and fill the limit of 256.
  serveManagedPolicyIpc(server as never, () => new Promise(() => {}));
  const check = createManagedPolicyIpcClient(engine as never);
  const waiting = Array.from({ length: 256 }, () => check("sync", {}));
  await expect(check("sync", {})).rejects.toThrow(UNAVAILABLE);
  // A second client on the same channel is refused too, so it can't be used to get round the
  // limit.
  const other = createManagedPolicyIpcClient(engine as never);
  await expect(other("sync", {})).rejects.toThrow(UNAVAILABLE);
  engine.emit("disconnect");
  const ended = await Promise.allSettled(waiting);
  expect(ended.every(({ status }) => status === "rejected")).toBe(true);
  engine.connected = false;
  await expect(check("sync", {})).rejects.toThrow(UNAVAILABLE);
});

it("refuses when no answer comes in time", async () => {
  vi.useFakeTimers();
  // Nothing serves the other end here, so no answer can come. The expectation is attached before
  // the clock moves, so that the rejection is handled when it occurs.
  const answer = expect(createManagedPolicyIpcClient(engine as never)("sync", {})).rejects.toThrow(
    UNAVAILABLE,
  );
  vi.advanceTimersByTime(15_000);
  await answer;
  vi.useRealTimers();
});
