/*
 * Covers servers whose start outlasts the 15,000 ms that a delivery waits for answers. `starting`
 * holds the first POST open until the test calls `connect`, and `pass` moves a fake clock on
 * before real timers return for polling. In between, the tests change or remove the stored entry,
 * and then check what the late answer leads to.
 */
import type { JsonRecord } from "@tidewell/base/values.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { until } from "../../../../../tests/support/until.ts";
import { sendJson } from "../../proxy/proxy.fixture.ts";
import { startMcpTestServer } from "./mcp-engine.fixture.ts";
import { inspectEngineMcpRegistration } from "./mcp-evidence.ts";
import { syncRuntimeMcpToOpencodeEngine } from "./mcp-registration.ts";

const SLOW = { type: "local", command: ["slow"] };

/** Starts an engine that has been given a server. It answers for the server when `connect` is called. */
async function starting() {
  const server = await startMcpTestServer();
  const { config, workspace, engine } = server;
  const usual = engine.on.get("/mcp");
  let connect = (_status?: number) => {};
  const arrived = new Promise<void>((done) => {
    engine.on.set("/mcp", (request, response) => {
      // The request at hand is already counted, so only the first POST is held. Status requests
      // and later posts get the usual answer.
      if (request.method === "GET" || server.posted().length > 1) return void usual?.(request, response);
      connect = (status) => sendJson(response, { slow: { status: "connected" } }, status);
      done();
    });
  });
  await server.setEntries({ slow: SLOW });
  // Faked before the pass begins, so that its wait runs on the fake clock.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const sync = () => syncRuntimeMcpToOpencodeEngine(config, workspace, { onlyNames: ["slow"] });
  const first = sync();
  await arrived;
  return {
    ...server,
    sync,
    connect: (status?: number) => connect(status),
    async pass(ms: number) {
      vi.advanceTimersByTime(ms);
      vi.useRealTimers();
      // With 0 ms the pass is still waiting for the held answer, and awaiting it here would block
      // the test.
      if (ms > 0) await first;
    },
    status: (entry: JsonRecord) => inspectEngineMcpRegistration(config, workspace, "slow", entry),
  };
}

test("a server that takes long to start is started once, and its outcome is kept", async () => {
  const { pass, sync, connect, status, posted, state, workspace } = await starting();
  await pass(18_000);
  const again = sync();
  // Empty work in the same chain ends after the hand-over of `again`, so the second pass has
  // joined the open start before it is answered.
  await state.registrationChain.run(workspace.id, async () => {});
  connect();
  await again;
  await until(() => status(SLOW) === "connected");
  expect(posted()).toEqual(["slow"]);
});

test.each([200, 503])(
  "a server whose entry is corrected works at once, and after the start that hung has ended with %i",
  async (end) => {
    vi.stubEnv("TIDEWELL_MCP_SYNC_RETRY_DELAY_MS", "0");
    onTestFinished(() => void vi.unstubAllEnvs());
    const { pass, sync, connect, status, setEntries, engine } = await starting();
    await pass(0);
    const corrected = { ...SLOW, command: ["quick"] };
    await setEntries({ slow: corrected });
    // A changed entry doesn't join the open start, so this ends while `slow` still hangs.
    await sync();
    expect(status(corrected)).toBe("connected");
    connect(end);
    const given = () =>
      engine.seen("/mcp").flatMap(({ body }) => (body ? [JSON.parse(body).config.command] : []));
    // The third post comes from the late answer: its entry differs from the stored one, which is
    // sent again so that it's the last to start.
    await until(() => given().length === 3);
    expect(given()).toEqual([["slow"], ["quick"], ["quick"]]);
  },
);

test("a server that is switched off while it starts ends switched off", async () => {
  const { pass, sync, connect, status, setEntries } = await starting();
  await pass(18_000);
  const off = { ...SLOW, enabled: false };
  await setEntries({ slow: off });
  await sync();
  connect();
  await until(() => status(off) === "disabled");
});

test.each([0, 18_000])(
  "a server that is removed after %i ms is disconnected once it has started",
  async (ms) => {
    const { pass, connect, setEntries, engine } = await starting();
    await pass(ms);
    await setEntries({});
    const disconnects = () => engine.seen("/mcp/slow/disconnect").length;
    // Removing the entry from the store sends nothing by itself. The disconnect follows the late
    // answer, when no stored entry is found.
    expect(disconnects()).toBe(0);
    connect();
    await until(() => disconnects() === 1);
  },
);

test("an engine that tells no status while a server of its files starts is asked until it does", async () => {
  const { config, workspace, engine, state, setEntries } = await startMcpTestServer();
  await setEntries({ slow: SLOW });
  // Resolves with the next request and leaves it unanswered.
  const probe = () => new Promise((done) => engine.on.set("/mcp", done));
  const isPlanned = () => state.evidenceByWorkspace.get(workspace.id)?.deferredSync !== undefined;
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  void syncRuntimeMcpToOpencodeEngine(config, workspace, { throwOnFailure: false });
  for (let round = 0; round < 2; round++) {
    await probe();
    vi.advanceTimersByTime(15_000);
    await until(isPlanned);
    // Fires the deferred pass after its default delay. The timer clears `deferredSync` first, so
    // in the second round `isPlanned` can only see a new plan.
    if (round === 0) vi.advanceTimersByTime(12_000);
  }
});
