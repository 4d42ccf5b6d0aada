import { expect, onTestFinished, test } from "vitest";
import { testHome } from "../../platform/store/test-support.ts";
import { FakeEngine, until } from "../proxy/proxy.fixture.ts";
import { listThreadApprovals } from "./thread-approval-store.ts";
import { startThreadApprovalReplayer } from "./thread-approvals.ts";

async function startReplayer() {
  const { config } = testHome();
  const start = async (name: string) => {
    const started = await FakeEngine.start(name);
    onTestFinished(started.close);
    return started;
  };
  let engine = await start("first");
  const replayer = startThreadApprovalReplayer({
    config,
    primary: () => ({
      generationId: engine.password,
      role: "primary",
      baseUrl: engine.url,
      username: engine.username,
      password: engine.password,
    }),
    workspaceIdForDirectory: (directory) => (directory === "/work" ? "ws" : null),
    reconnectMs: 1,
  });
  onTestFinished(() => replayer.stop());
  await until(() => engine.streams.size === 1);

  const emit = (type: string, properties: object, directory = "/work") =>
    engine.emit({ directory, payload: { type, properties } });
  return {
    replayer,
    ask: (id: string, sessionID: string, command: string, directory?: string) => {
      const always = [`${command.split(" ")[0]} *`];
      emit("permission.asked", { id, sessionID, permission: "bash", patterns: [command], always }, directory);
    },
    reply: (requestID: string, reply: string) => emit("permission.replied", { requestID, reply }),
    grants: (sessionId: string) => listThreadApprovals(config, "ws", sessionId),
    answered: () => engine.requests.filter(({ method }) => method === "POST").map(({ path }) => path),
    lastAnswer: () => engine.requests.findLast(({ method }) => method === "POST"),
    replaceEngine: async () => {
      const old = engine;
      engine = await start("second");
      return old;
    },
    isFollowed: () => engine.streams.size === 1,
  };
}

test("gives an 'always' answer again, in the thread it was given in and for what it covers", async () => {
  const { ask, reply, grants, answered, lastAnswer } = await startReplayer();
  ask("once", "a", "rm x");
  reply("once", "once");
  ask("first", "a", "printf 1");
  reply("first", "always");
  ask("elsewhere", "a", "printf 2", "/other");
  ask("thread", "b", "printf 2");
  ask("command", "a", "rm y");
  ask("again", "a", "printf 2");
  await until(() => answered().length > 0);
  expect(answered()).toEqual(["/permission/again/reply"]);
  expect(lastAnswer()).toMatchObject({ body: '{"reply":"always"}' });
  expect(lastAnswer()?.query.get("directory")).toBe("/work");
  expect(await grants("a")).toEqual([{ permission: "bash", patterns: ["printf *"] }]);
  expect(await grants("b")).toEqual([]);
});

test("moves to the engine that has taken over, although the old one goes on, and ends when stopped", async () => {
  const { ask, reply, answered, replaceEngine, isFollowed, replayer } = await startReplayer();
  ask("first", "a", "printf 1");
  reply("first", "always");
  ask("again", "a", "printf 2");
  await until(() => answered().length > 0);
  const old = await replaceEngine();
  replayer.moveOn();
  await until(isFollowed);
  expect(old.streams.size).toBe(0);
  ask("again", "a", "printf 2");
  await until(() => answered().length > 0);
  replayer.stop();
  await until(() => !isFollowed());
});
