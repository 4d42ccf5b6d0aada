/*
 * Sends session commands through a running server to a fake engine and checks what the client is
 * told against what the engine received. Commands are told apart by session and message ID, so the
 * count of the engine's requests shows which ones were held back as repeats. The last test skips
 * the network and drives the admission record directly, with a clock of its own. Each test that
 * uses the server gets a fresh config, and with it no earlier admissions of its own.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { testConfig } from "../../platform/model/config.fixture.ts";
import {
  admitSessionCommand,
  COMMAND_ADMISSION_CAPACITY,
  COMMAND_ADMISSION_TTL_MS,
} from "./command-admission.ts";
import { FakeEngine, type ProxyServer, sendJson, startProxyServer, until } from "./proxy.fixture.ts";

let engine: FakeEngine;
let server: ProxyServer;

beforeEach(async () => {
  engine = await FakeEngine.start();
  server = await startProxyServer(engine);
});

afterEach(async () => {
  // Real timers come back first, so that stopping the server can't hang on a faked one.
  vi.useRealTimers();
  await server.stop();
});

const ACCEPTED = [200, { ok: true, accepted: true }];

/**
 * A string is sent as it is, anything else as JSON. The result is a pair of status and body, to be
 * compared with `ACCEPTED`.
 */
async function command(session: string, body: unknown) {
  const response = await server.request(`/workspace/a/opencode/session/${session}/command`, {
    method: "POST",
    body: typeof body === "string" ? body : JSON.stringify(body),
  });
  return [response.status, await response.json()];
}

test("a command is acknowledged before the engine answers, and runs once", async () => {
  // The engine never answers.
  engine.on.set("/session/s/command", () => {});
  const body = { messageID: "msg_1", command: "init" };
  expect(await command("s", body)).toEqual(ACCEPTED);
  expect(await command("s", body)).toEqual(ACCEPTED);
  // The spaces don't make it another message: the ID still matches, but the input differs, hence a
  // conflict and not a second run.
  expect(await command("s", { ...body, messageID: " msg_1 " })).toEqual([
    409,
    {
      code: "command_admission_conflict",
      message: "This command message ID was already admitted with different input",
    },
  ]);
  expect(await command("other", body)).toEqual(ACCEPTED);
  // Four commands, two requests: the repeat and the conflict never reach the engine.
  await until(() => engine.requests.length === 2);
  expect(engine.requests.map(({ path }) => path)).toEqual(["/session/s/command", "/session/other/command"]);

  // Engines change their address; the workspace stays.
  server.config.opencodeBaseUrl = engine.url.replace("127.0.0.1", "localhost");
  // Still a repeat, as the scope names the workspace and not the address. Nothing is sent.
  expect(await command("s", body)).toEqual(ACCEPTED);
  // A blank ID can't be recognised again, so both of these are sent and the count goes from 2 to
  // 4.
  for (let n = 0; n < 2; n += 1) expect(await command("s", { messageID: " " })).toEqual(ACCEPTED);
  await until(() => engine.requests.length === 4);
});

test("a command that does not get to run is no success, and runs when it is sent again", async () => {
  // Only the time that a command has to be refused in: the machine may be slow.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const body = { messageID: "msg_1", command: "init" };
  const refusal = { message: "No such command" };
  engine.on.set("/session/s/command", (_request, response) => sendJson(response, refusal, 400));
  // The faked timeout never fires, so the early acknowledgement can't overtake the refusal.
  expect(await command("s", body)).toEqual([400, refusal]);

  await engine.close();
  expect(await command("s", body)).toMatchObject([502, { code: "opencode_unreachable" }]);

  const next = await FakeEngine.start();
  onTestFinished(next.close);
  server.config.opencodeBaseUrl = next.url;
  // The refusal and the failed connection both withdrew the admission, so the first try runs. The
  // second is a repeat, which leaves one request.
  for (let n = 0; n < 2; n += 1) expect(await command("s", body)).toEqual(ACCEPTED);
  expect(next.requests).toHaveLength(1);
});

test("admissions are forgotten after 24 hours, or when too many newer ones came", () => {
  vi.useFakeTimers();
  const config = testConfig();
  const admit = (messageId: string, fingerprint = "f") =>
    admitSessionCommand(config, "scope", { messageId, fingerprint });
  expect(admit("old")).toBe("accepted");
  // At exactly the time limit the admission still holds; one millisecond later it is gone.
  vi.advanceTimersByTime(COMMAND_ADMISSION_TTL_MS);
  expect([admit("old"), admit("old", "g")]).toEqual(["duplicate", "conflict"]);
  vi.advanceTimersByTime(1);
  expect(admit("old", "g")).toBe("accepted");
  // Starts at 1 because "old" already takes a place. The record is now full, and the next
  // admission pushes out the oldest.
  for (let n = 1; n < COMMAND_ADMISSION_CAPACITY; n += 1) admit(`msg_${n}`);
  expect(admit("old", "g")).toBe("duplicate");
  admit("one more");
  // Were "old" still known with "g", this would be a conflict.
  expect(admit("old")).toBe("accepted");
});
