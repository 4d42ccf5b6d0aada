/*
 * Runs the approval readers against fake engines over real event streams, and checks which
 * requests they answer by themselves. A test emits "asked" and "replied" events, then waits for
 * the POST that the readers send back to the engine. Events of one engine are handled strictly in
 * order, so the tests put the request that should be answered last: once its answer arrives, the
 * earlier ones have been passed over. Grants are read directly from the store in the test's own
 * home.
 */
import { sleep } from "@tidewell/base/deadline.ts";
import { expect, onTestFinished, test } from "vitest";
import { testHome } from "../../platform/store/store.fixture.ts";
import { FakeEngine, until } from "../proxy/proxy.fixture.ts";
import { EngineFollower } from "./engine-follower.ts";
import { listThreadApprovals } from "./thread-approval-store.ts";
import { keepThreadApprovals } from "./thread-approvals.ts";

async function startFollower() {
  const { config } = testHome();
  const start = async (name: string) => {
    const started = await FakeEngine.start(name);
    onTestFinished(started.close);
    return started;
  };
  // `emit` and `answered` read this variable at each call, so after `addEngine` they concern the
  // second engine.
  let engine = await start("first");
  const running = [engine];
  const workspaceIdForDirectory = async (directory: string) => {
    // The delay makes the lookup truly asynchronous, so a reply arrives while its request may
    // still be in work. Only ordered handling lets the reply find the request.
    await sleep(1);
    return directory === "/work" ? "ws" : null;
  };
  const follower = new EngineFollower({
    // Built from `running` at each call, so engines that were added or retired show up the next
    // time the follower asks.
    engines: () =>
      running.map(({ url, username, password }) => ({
        generationId: password,
        role: "primary",
        baseUrl: url,
        username,
        password,
      })),
    readers: (connection, signal) =>
      keepThreadApprovals({ config, workspaceIdForDirectory }, connection, signal),
    reconnectMs: 1,
  });
  follower.update();
  onTestFinished(() => follower.stop());
  // Events emitted before the stream is open would have no listener.
  await until(() => engine.streams.size === 1);

  const emit = (type: string, properties: object, directory = "/work") =>
    engine.emit({ directory, payload: { type, properties } });
  return {
    follower,
    ask: (id: string, sessionID: string, command: string, directory?: string) => {
      // Drops a leading assignment and keeps the first word: "CI=1 rm *.md" gives "rm *", and
      // "printf 1" gives "printf *".
      const always = [`${command.replace(/^\w+=\S+ /, "").split(" ")[0]} *`];
      const patterns = command ? [command] : [];
      emit("permission.asked", { id, sessionID, permission: "bash", patterns, always }, directory);
    },
    reply: (requestID: string, reply: string) => emit("permission.replied", { requestID, reply }),
    grants: (sessionId: string) => listThreadApprovals(config, "ws", sessionId),
    answered: () => engine.requests.filter(({ method }) => method === "POST").map(({ path }) => path),
    lastAnswer: () => engine.requests.findLast(({ method }) => method === "POST"),
    /** Starts the next engine. Later events come from there, while the old engine finishes its work. */
    addEngine: async () => {
      engine = await start("second");
      running.push(engine);
    },
    retire: () => running.shift(),
    followed: () => running.map(({ streams }) => streams.size),
  };
}

test("gives an 'always' answer again, in the thread it was given in and for what it covers", async () => {
  const { ask, reply, grants, answered, lastAnswer } = await startFollower();
  ask("once", "a", "rm x");
  reply("once", "once");
  ask("first", "a", "printf 1");
  reply("first", "always");
  // This folder belongs to no workspace, so the request is ignored although thread and command
  // would fit.
  ask("elsewhere", "a", "printf 2", "/other");
  ask("thread", "b", "printf 2");
  ask("command", "a", "rm y");
  // An empty command sends no patterns, and no grant covers such a request.
  ask("for anything", "a", "");
  ask("again", "a", "printf 2");
  await until(() => answered().length > 0);
  expect(answered()).toEqual(["/permission/again/reply"]);
  expect(lastAnswer()).toMatchObject({ body: '{"reply":"always"}' });
  expect(lastAnswer()?.query.get("directory")).toBe("/work");
  expect(await grants("a")).toEqual([{ permission: "bash", patterns: ["printf *"] }]);
  expect(await grants("b")).toEqual([]);
});

test("a line that the engine's own patterns don't cover is allowed again only as it was", async () => {
  const { ask, reply, answered } = await startFollower();
  // The engine's pattern "rm *" does not match this line because of the assignment, so the whole
  // line is kept as a literal text.
  ask("first", "a", "CI=1 rm *.md");
  reply("first", "always");
  // Would match if the star in the remembered line were taken as a wildcard.
  ask("other command", "a", "CI=1 rm a.md");
  ask("other value", "a", "CI=2 rm *.md");
  ask("again", "a", "CI=1 rm *.md");
  await until(() => answered().length > 0);
  expect(answered()).toEqual(["/permission/again/reply"]);
});

test("follows every engine that conversations run on, and none any more when stopped", async () => {
  const { follower, ask, reply, answered, addEngine, retire, followed, grants } = await startFollower();
  ask("first", "a", "printf 1");
  await addEngine();
  follower.update();
  // Both engines must be followed before the old one leaves the list. The follower learns of that
  // only at the next `update`.
  await until(() => followed().join() === "1,1");
  // The old engine asked, and gets the answer while the next one already serves.
  const old = retire();
  old?.emit({
    directory: "/work",
    payload: { type: "permission.replied", properties: { requestID: "first", reply: "always" } },
  });
  await until(async () => (await grants("a")).length > 0);
  follower.update();
  await until(() => old?.streams.size === 0);
  // Asked on the second engine, in the same thread: the grant that was given through the first one
  // applies here.
  ask("again", "a", "printf 2");
  await until(() => answered().length > 0);
  reply("again", "always");
  follower.stop();
  await until(() => followed().join() === "0");
});
