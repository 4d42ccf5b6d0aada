/*
 * Asks mcpKeeper for arriving tools as a prompt does, against a fake engine, and checks how long a
 * turn waits and which requests go out. The tests steer this through the stored entries, the
 * engine's handlers, and the evidence that the state keeps for the workspace. Setup runs on the
 * real clock. Where a test fakes time, it fakes only the clocks that the waiting compares, so that
 * requests to the engine still get through.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { withEngineDirectoryFence } from "../../process/engine-directory-fence.ts";
import { clearEnginePoolForConfig } from "../../process/pool/for-config.ts";
import { createPool, sendJson, until } from "../../proxy/proxy.fixture.ts";
import { holdBackServers } from "./held-back-servers.ts";
import { mcpKeeper } from "./mcp-arrival.ts";
import { startMcpTestServer } from "./mcp-engine.fixture.ts";
import { syncRuntimeMcpToOpencodeEngine } from "./mcp-registration.ts";
import { invalidateEngineMcpWorkspace } from "./mcp-state.ts";

const entry = (url: string) => ({ type: "remote", url });

/** Starts an engine of our own. It never answers for the MCP server "hangs". */
async function start() {
  const server = await startMcpTestServer();
  const { config, workspace, engine, state } = server;
  // Without a pool or a refresh under way, a new instance isn't given its entries by a turn, as
  // the last test shows.
  const pool = createPool(config, engine);
  onTestFinished(async () => {
    clearEnginePoolForConfig(config);
    await pool.disposeAll();
  });
  // Wraps the fixture's handler, which must be there already. A registration that names "hangs"
  // gets no answer and adds no client, while the GET for the statuses still works.
  const usual = engine.on.get("/mcp");
  engine.on.set("/mcp", (request, response) => {
    if (!request.body.includes('"hangs"')) usual?.(request, response);
  });
  return {
    ...server,
    /** Waits as a prompt does. Returns how often there was something to wait for. */
    async turnMayBegin() {
      let waits = 0;
      // Asks anew after each wait, since one promise covers one stage only: first the delivery to
      // the instance, then the servers that are still starting or have to be restarted.
      for (let wait = next(); wait; wait = next()) {
        waits += 1;
        await wait;
      }
      return waits;
      function next() {
        return mcpKeeper.arrivingTools(config, workspace);
      }
    },
    rebuild: () => invalidateEngineMcpWorkspace(state, workspace.id),
  };
}

// The numbers are PATIENCE_MS for a remote server and START_PATIENCE_MS for a local program.
test.each([
  [entry("http://a"), 5000],
  [{ type: "local", command: ["slow"] }, 30_000],
])(
  "a turn waits for the servers of its workspace, but only once for one that hangs: %j",
  async (hangs, ms) => {
    const { setEntries, clients, turnMayBegin, rebuild, posted } = await start();
    await setEntries({ hangs, law: entry("http://b") });
    // The time left is computed from `performance`, so it has to move together with setTimeout.
    // setImmediate stays real for the race below.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
    onTestFinished(() => void vi.useRealTimers());
    const first = turnMayBegin();
    await until(() => clients.has("law") && posted().length === 2);
    vi.advanceTimersByTime(ms - 1);
    // Gives `first` one round of the event loop to settle. "waiting" wins only if the turn is
    // still held up 1 ms before the limit, such as at 4999 of 5000.
    const isWaiting = await Promise.race([first, new Promise((done) => setImmediate(done, "waiting"))]);
    expect(isWaiting).toBe("waiting");
    vi.advanceTimersByTime(1);
    await first;
    expect(await turnMayBegin()).toBe(0);

    // No timer advances from here on. The turn can end only if the fingerprint of `hangs` is still
    // known after the rebuild, although the new instance gets the entry again.
    rebuild();
    clients.clear();
    await turnMayBegin();
    expect(clients.get("law")).toEqual({ status: "connected" });
  },
);

test("servers of the engine's files come like the others, and again with each new instance", async () => {
  const { config, workspace, engine, state, clients, rebuild } = await start();
  const files = {
    mcp: { hangs: entry("http://a"), law: entry("http://b"), off: { ...entry("http://c"), enabled: false } },
  };
  // holdBackServers replaces `mcp` in its argument, so the clone keeps `files` as written for the
  // first answer and the comparison below.
  const held = structuredClone(files);
  holdBackServers(held, {});
  // The engine's first answer lacks its plugins, as if programs of the last instance were still ending.
  const answers: object[] = [files];
  // The first request pops `files`, where no entry is marked. Each later one finds the list empty
  // and gets `held`.
  engine.on.set("/config", (_request, response) => sendJson(response, answers.pop() ?? held));
  for (let instance = 0; instance < 2; instance++) {
    void syncRuntimeMcpToOpencodeEngine(config, workspace);
    await until(() => clients.has("law"));
    // Read before the rebuild. Awaiting its answer afterwards lets the old delivery end before the
    // next round begins.
    const hanging = state.evidenceByWorkspace.get(workspace.id)?.starting.get("hangs");
    rebuild();
    clients.clear();
    await hanging?.answer;
  }
  const given = engine.seen("/mcp").flatMap(({ body }) => (body ? [JSON.parse(body)] : []));
  // The entry must arrive without the mark and without the `enabled: false` that holding back
  // added.
  expect(given).toContainEqual({ name: "law", config: files.mcp.law });
  expect(given.some(({ name }) => name === "off")).toBe(false);
  // A disconnect would end the server that the new instance has just been given.
  expect(engine.requests.filter(({ path }) => path.endsWith("/disconnect"))).toEqual([]);
});

test("what a client has thrown away is brought back before the next turn", async () => {
  const { config, workspace, setEntries, clients, turnMayBegin } = await start();
  await setEntries({ law: entry("http://b") });
  await turnMayBegin();
  // Nothing reports this loss, so the evidence still counts the entries as handed over and the
  // turn has nothing to wait for. Only instanceLost makes the next turn deliver them again.
  clients.clear();
  expect(await turnMayBegin()).toBe(0);
  mcpKeeper.instanceLost(config, workspace);
  await turnMayBegin();
  expect([...clients.keys()]).toEqual(["law"]);
});

test("a server that has ended is started again for the next turn, and once if it ends each time", async () => {
  const { workspace, engine, state, setEntries, clients, turnMayBegin } = await start();
  await setEntries({ law: entry("http://b"), mail: entry("http://c") });
  await turnMayBegin();
  // Reports a change for both servers, but only `law` has failed. `mail` is still connected and
  // must not be restarted.
  const end = () => {
    clients.set("law", { status: "failed", error: "Connection closed" });
    for (const name of ["law", "mail"]) state.evidenceByWorkspace.get(workspace.id)?.changed.add(name);
  };
  engine.on.set("/mcp/law/connect", (_request, response) => {
    end();
    sendJson(response, true);
  });
  end();
  // The restart reports a change once more, but the next question comes within LOOK_AGAIN_MS of
  // it, so the turn doesn't wait twice.
  expect(await turnMayBegin()).toBe(1);
  expect(engine.seen("/mcp/law/connect")).toHaveLength(1);
  expect(engine.seen("/mcp/mail/connect")).toHaveLength(0);
});

test("a program that has ended, and not one that hung, is started once more each half minute, and no turn waits for it", async () => {
  const { config, workspace, engine, answerRegistrations, setEntries, clients, turnMayBegin } = await start();
  const program = { type: "local", command: ["law"] };
  // This text doesn't match HAS_ENDED, so `slow` counts as hung. "Connection closed" matches, but
  // `away` is remote and is left out for that.
  const errors: Record<string, string> = { slow: "Operation timed out after 30000ms" };
  const failed = (name: string) => ({ status: "failed", error: errors[name] ?? "Connection closed" });
  answerRegistrations((name) => ({ entry: failed(name) }));
  await setEntries({
    slow: program,
    law: program,
    away: entry("http://b"),
    off: { ...program, enabled: false },
  });
  await turnMayBegin();
  const starts = () => engine.requests.flatMap(({ path }) => /^\/mcp\/(\w+)\/connect$/.exec(path)?.[1] ?? []);
  // The failures are only a moment old, and those up to LOOK_AGAIN_MS old are left alone.
  expect(starts()).toEqual([]);

  // The age of a failure is measured with `Date`, the pause between tries with `performance`. Both
  // must move together.
  vi.useFakeTimers({ toFake: ["Date", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  // Keeps the answer to the connect request back until the test calls it, so that the settings can
  // change during the start.
  let finish = () => {};
  engine.on.set("/mcp/law/connect", (_request, response) => {
    finish = () => {
      clients.set("law", { status: "connected" });
      sendJson(response, true);
    };
  });
  // The first step makes the failure older than 1000 ms, so `law` is started. The second is within
  // 30,000 ms of that try. The third is beyond it, but the first start is still unanswered and
  // must stay the only one.
  for (const ms of [2000, 2000, 31_000]) {
    vi.advanceTimersByTime(ms);
    expect(await turnMayBegin()).toBe(0);
    await until(() => starts().length > 0);
    expect(starts()).toEqual(["law"]);
  }
  // What is switched off while it starts stays off.
  await setEntries({ law: { ...program, enabled: false } });
  await syncRuntimeMcpToOpencodeEngine(config, workspace, { onlyNames: ["law"] });
  engine.on.set("/mcp/law/disconnect", (_request, response) => {
    clients.set("law", { status: "disabled" });
    sendJson(response, true);
  });
  // The late start sets the client to connected although the entry is off by now. Only the
  // disconnect request can set it back to disabled.
  finish();
  await until(
    () => clients.get("law")?.status === "disabled" && engine.seen("/mcp/law/disconnect").length > 0,
  );
});

test("a server that hangs holds up neither the folder's other maintenance nor a new entry", async () => {
  const { config, workspace, setEntries, clients, turnMayBegin, posted } = await start();
  await setEntries({ hangs: entry("http://a") });
  // Not awaited, since this turn would last until the patience with `hangs` runs out.
  void turnMayBegin();
  await until(() => posted().length === 1);
  // Gets its turn only if the open registration doesn't occupy the folder's fence.
  await withEngineDirectoryFence(config, workspace, async () => {});
  await setEntries({ hangs: entry("http://a"), law: entry("http://b") });
  await syncRuntimeMcpToOpencodeEngine(config, workspace, { onlyNames: ["law"] });
  expect(clients.has("law")).toBe(true);
});

test("an engine that somebody else runs is not given everything anew", async () => {
  // Uses the fixture directly, so there is no pool for this config.
  const { config, workspace, setEntries, posted } = await startMcpTestServer();
  await setEntries({ law: entry("http://b") });
  expect(mcpKeeper.arrivingTools(config, workspace)).toBeUndefined();
  expect(posted()).toEqual([]);
});
