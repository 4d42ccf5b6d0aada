// Tasks that a restart of the whole server interrupts, with real engine processes.
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "libsql";
import { beforeEach, expect, test, vi } from "vitest";
import { type EmbeddedServerHandle, startEmbeddedServer } from "../apps/server/embedded.ts";
import {
  createDevEngineHome,
  DEV_ENGINE_BIN,
  type DevEngineHome,
} from "../apps/server/engine/process/dev-engine.fixture.ts";
import { DEV_ENGINE_V2_BIN } from "../apps/server/engine/v2/dev-engine.fixture.ts";
import { startEmbeddedProgram } from "./support/embedded-program.ts";
import { isAlive } from "./support/program.ts";
import { call as callServer } from "./support/server.ts";
import { until } from "./support/until.ts";

/**
 * The part of a logged call that these tests read. `at` is compared with BETWEEN_TWO_MS, so it
 * counts milliseconds. A call can come without a body, so readers go through optional chaining.
 */
interface EngineCall {
  at: number;
  path: string;
  query: [string, string][];
  body: { parts?: { text: string }[] } | null;
}

const CONTINUATION = "Continue the interrupted task";
const BETWEEN_TWO_MS = 2000;

let engineHome: DevEngineHome;
let folder: string;
let server: EmbeddedServerHandle | undefined;

// The returned function cleans up after the test. The server has to stop first, because its engine
// works in these folders; clearing `server` keeps the next test from stopping it again.
beforeEach(async () => {
  engineHome = await createDevEngineHome();
  folder = await mkdtemp(join(tmpdir(), "task-recovery-"));
  vi.stubEnv("DEV_ENGINE_DIR", engineHome.path);
  return async () => {
    await server?.stop();
    server = undefined;
    vi.unstubAllEnvs();
    await Promise.all([engineHome.remove(), rm(folder, { recursive: true, force: true })]);
  };
});

/**
 * The first call only starts a server, as there is none to stop. A later one reuses the same
 * folders and configuration path, so the new server finds what the earlier one has stored.
 */
async function restart(): Promise<void> {
  await server?.stop();
  server = await startEmbeddedServer({
    workspaces: [join(folder, "work")],
    configPath: join(folder, "state", "server.json"),
    host: "127.0.0.1",
    port: 0,
    token: "client",
    hostToken: "host",
    approvalMode: "auto",
    logRequests: false,
    manageOpencode: true,
    opencodeBin: DEV_ENGINE_BIN,
    resumeInterruptedTasks: true,
  });
}

/** A client's call below the workspace; with a body it is a POST. */
function call(path: string, body?: unknown): Promise<Response> {
  // Reads `server` at the time of the call, because port 0 can give the next server another
  // address. An empty object counts as a body, so `call(path, {})` sends a POST.
  return fetch(`${server?.url}/workspace/${server?.config.workspaces[0]?.id}${path}`, {
    headers: { authorization: "Bearer client", "content-type": "application/json" },
    ...(body !== undefined && { method: "POST", body: JSON.stringify(body) }),
  });
}

test("two of six interrupted tasks go on after a restart, and none that the user had stopped", async () => {
  vi.stubEnv("TIDEWELL_ENGINE_V2_PREVIEW", "off");
  await restart();
  const sessions: string[] = [];
  for (let count = 0; count < 7; count++) {
    const { id } = JSON.parse(await (await call("/opencode/session", {})).text());
    const parts = [{ type: "text", text: "/slow 60000" }];
    expect((await call(`/opencode/session/${id}/prompt_async`, { parts })).status).toBe(204);
    sessions.push(id);
  }
  const busy = async () => Object.keys(Object(await (await call("/opencode/session/status")).json()));
  // A restart before the tasks run would interrupt nothing, so the test waits until seven are
  // busy.
  await until(async () => (await busy()).length === sessions.length);
  // Taking the stopped session off the list makes the membership check below fail if it goes on
  // after the restart.
  const stopped = sessions.pop();
  expect((await call(`/opencode/session/${stopped}/abort`, {})).status).toBe(200);
  await restart();

  // The log lies outside the server and grows across the restart. Its order lets `resumed.length`
  // serve as the index of the next continuation.
  const continuations = async () =>
    (await engineHome.log<EngineCall>("calls")).filter(({ body }) =>
      body?.parts?.[0]?.text.startsWith(CONTINUATION),
    );
  const resumed: EngineCall[] = [];
  while (resumed.length < 2) {
    const next = await until("a task goes on", async () => (await continuations())[resumed.length]);
    resumed.push(next);
    // Keep the session busy: the development engine answers at once, which would make room for the other tasks.
    await call("/opencode/__dev/session", { id: next.path.split("/")[2], type: "busy" });
  }
  const [first, second] = resumed;
  expect((second?.at ?? 0) - (first?.at ?? 0)).toBeGreaterThanOrEqual(BETWEEN_TWO_MS);
  for (const { path, query } of resumed) {
    expect(sessions).toContain(path.split("/")[2]);
    expect(query).toContainEqual(["directory", join(folder, "work")]);
  }
  const waiting = sessions.filter((id) => !resumed.some(({ path }) => path.includes(id)));
  // Counting right away would prove little, as a third task might merely be late. With the second
  // at 7000, only a call about a waiting session after 11000 ends this wait, and by then another
  // turn would have been due.
  await until("the server has looked at one that waits when its turn could have come", async () =>
    (await engineHome.log<EngineCall>("calls")).some(
      ({ at, path }) =>
        at > (second?.at ?? 0) + 2 * BETWEEN_TWO_MS && waiting.some((id) => path.includes(id)),
    ),
  );
  expect(await continuations()).toHaveLength(2);
});

test("a task of the second generation's engine goes on after a restart, once", async () => {
  vi.stubEnv("TIDEWELL_ENGINE_V2_PREVIEW", "chat");
  vi.stubEnv("TIDEWELL_OPENCODE2_BIN", DEV_ENGINE_V2_BIN);
  // The second engine may begin to serve later than the server itself, so this is needed after
  // both starts.
  const untilReady = () => until(async () => (await call("/opencode2/api/session/active")).ok);
  await restart();
  await untilReady();
  const created = JSON.parse(await (await call("/opencode2/api/session", {})).text());
  const session = `/opencode2/api/session/${created.data.id}`;
  expect((await call(`${session}/prompt`, { text: "/slow 60000" })).status).toBe(200);
  await restart();
  await untilReady();

  // Splitting yields one piece more than there are matches: no continuation gives 1, one gives 2,
  // a repeated one gives 3. The closing quote is left out because more words may follow.
  const continuations = async () =>
    (await (await call(`${session}/message`)).text()).split(`"text":"${CONTINUATION}`);
  await until("the task goes on", async () => (await continuations()).length > 1);
  // Opens the database that the running server is using; the timeout lets a read wait for a lock
  // instead of failing at once.
  const journal = new Database(join(folder, "state/runtime.sqlite"), { timeout: 5000 });
  const tasks = journal.prepare("SELECT state_json FROM desktop_task_recovery").pluck();
  // `pluck` returns bare column values, which `String` joins into one text. Counting only after
  // the id is gone from it gives a repeated continuation the time to show up.
  await until("the server is done with the task", () => !String(tasks.all()).includes(created.data.id));
  journal.close();
  expect(await continuations()).toHaveLength(2);
});

test.each([
  ["only the server was killed, and the next start ended its engine", "SIGKILL", false],
  ["the engine was gone when the server was told to end, as at a log-out", "SIGTERM", true],
] as const)("a task goes on although %s", async (_case, signal, isEngineGone) => {
  const program = await startEmbeddedProgram();
  const { body } = await program.request(0, "POST", "/opencode/session", {});
  const prompt = { parts: [{ type: "text", text: "/slow 60000" }] };
  const { status } = await program.request(0, "POST", `/opencode/session/${body.id}/prompt_async`, prompt);
  expect(status).toBe(204);
  // SIGKILL leaves no time for a last write, so the task has to be on record before.
  await program.taskIsRecorded();

  // The engines die before the server gets its signal, so it has to shut down with its tasks
  // already cut off.
  if (isEngineGone) for (const pid of await program.engines()) process.kill(pid, "SIGKILL");
  await program.kill(signal);
  await program.start();
  await until(async () => {
    const calls: EngineCall[] = await program.engineLog("calls");
    return calls.some(({ body }) => body?.parts?.[0]?.text.startsWith(CONTINUATION));
  });
});

test("tasks go on after the engines of both generations have died under a living server", async () => {
  const program = await startEmbeddedProgram({
    env: { TIDEWELL_ENGINE_V2_PREVIEW: "chat", TIDEWELL_OPENCODE2_BIN: DEV_ENGINE_V2_BIN },
  });
  const post = async (path: string, body: unknown) => (await program.request(0, "POST", path, body)).body;
  const first = `/opencode/session/${(await post("/opencode/session", {})).id}`;
  await post(`${first}/prompt_async`, { parts: [{ type: "text", text: "/slow 60000" }] });
  // The engine accepts a prompt before it has stored it.
  await until(async () => (await program.request(0, "GET", `${first}/message`)).body.length > 1);
  // Until the second engine serves, an answer may lack `data`; `until` takes that as not yet and
  // posts again.
  const created = await until(async () => (await post("/opencode2/api/session", {})).data);
  const second = `/opencode2/api/session/${created.id}`;
  await post(`${second}/prompt`, { text: "/slow 60000" });
  const { body: preview } = await callServer(`${program.url}/experimental/engine-v2-preview/status`, "GET");
  for (const pid of [...(await program.engines()), preview.pid]) process.kill(pid, "SIGKILL");
  for (const session of [first, second]) {
    await until(async () => {
      const { body } = await program.request(0, "GET", `${session}/message`);
      return JSON.stringify(body).includes(CONTINUATION);
    });
  }
});

test("a stop ends in time for the desktop, which waits ten seconds, although the engines hang", async () => {
  const program = await startEmbeddedProgram({
    env: { TIDEWELL_ENGINE_V2_PREVIEW: "chat", TIDEWELL_OPENCODE2_BIN: DEV_ENGINE_V2_BIN },
  });
  const { body } = await program.request(0, "POST", "/opencode/session", {});
  const prompt = { parts: [{ type: "text", text: "/slow 60000" }] };
  await program.request(0, "POST", `/opencode/session/${body.id}/prompt_async`, prompt);
  await until(async () => (await program.request(0, "GET", "/opencode2/api/session/active")).status === 200);
  const engines = [...(await program.engines()), ...(await program.secondEngines())];
  // One engine for each generation. With fewer, the stop would have less to overcome and the time
  // would say nothing about a hanging engine.
  expect(engines).toHaveLength(2);
  // A process suspended by SIGSTOP can't answer requests or handle SIGTERM, but SIGKILL still ends
  // it.
  for (const pid of engines) process.kill(pid, "SIGSTOP");

  const begin = performance.now();
  await program.kill("SIGTERM");
  expect(performance.now() - begin).toBeLessThan(10_000);
  expect(engines.filter(isAlive)).toEqual([]);
});
