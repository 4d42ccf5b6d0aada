/*
 * Runs the recovery coordinator against a fake engine and a journal in a database, and checks
 * which turns are sent again after a restart. Calling `startRecovery` again with the same config
 * and engine stands for the next run of the server, which finds what the last one journalled. The
 * tests drive the passes by hand and then compare `engine.writes`, where a request stands as its
 * session and action, such as "a abort". Many empty that list between two runs, so that it shows
 * what the later run sent.
 */
import { isRecord } from "@tidewell/base/values.ts";
import { RECOVERY_PROMPT } from "@tidewell/types/recovery-prompt.ts";
import { beforeEach, describe, expect, test } from "vitest";
import type { ServerConfig } from "../../platform/model/types.ts";
import { byHand, type TestHome, testHome } from "../../platform/store/store.fixture.ts";
import { FakeEngine, model, startRecovery, testWorkspace } from "./recovery.fixture.ts";

let home: TestHome;
let config: ServerConfig;
let engine: FakeEngine;

beforeEach(() => {
  home = testHome();
  config = home.config;
  config.workspaces = [testWorkspace(home.folder)];
  engine = new FakeEngine();
});

/** Prompts the sessions, then stops the server and its engine while the turns run. */
async function interrupt(...sessions: string[]): Promise<void> {
  const { write, recovery } = await startRecovery(config, engine);
  for (const id of sessions) await write(id, "prompt_async");
  // The order matters: `stop` looks at the running turns to note their state, so the engine must
  // still answer then.
  await recovery.stop();
  engine.shutDown();
  engine.writes.length = 0;
}

/**
 * The whole journal is one JSON list in one row, and turning the list of one row into a string
 * gives its text. With no row, the text would be empty and the parsing would throw, so a save must
 * have come before.
 */
const readJournal = (): { sessionId: string; phase: string }[] =>
  byHand(home.database, (database) =>
    JSON.parse(String(database.prepare("SELECT state_json FROM desktop_task_recovery").pluck().all())),
  );

/** Makes writes fail as the database does when the disk is full. */
const fillDisk = () =>
  byHand(home.database, (database) => {
    // The triggers are kept in the database itself, so they also hold for connections that are
    // opened later. Reading still works.
    for (const event of ["INSERT", "UPDATE"]) {
      database.exec(
        `CREATE TRIGGER full_${event} BEFORE ${event} ON desktop_task_recovery
         BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`,
      );
    }
  });

test("journals only requests that are answered before the work is done, as clients see how all others end", async () => {
  const { write } = await startRecovery(config, engine);
  const later = ["prompt_async", "prompt", "command"];
  // Each session is named after its route, so the session ids in the journal tell which routes
  // were noted.
  for (const route of [...later, "message", "shell", "init", "summarize"]) await write(route, route);
  await write("longer", "prompt_async/more");
  expect(readJournal().map(({ sessionId }) => sessionId)).toEqual(later);
});

describe("after a restart", () => {
  test("two of many interrupted tasks go on, 2 s apart, and the next ones as soon as there is room", async () => {
    const interrupted = [..."abcdefghijkl"];
    const before = await startRecovery(config, engine);
    for (const id of [...interrupted, "stopped"]) await before.write(id, "prompt_async");
    await before.write("stopped", "abort");
    await before.recovery.stop();
    engine.shutDown();
    engine.writes.length = 0;

    const startTimes: number[] = [];
    // Noted before the engine answers, on the fake engine's clock, so the difference is the pause
    // between two continuations.
    engine.beforeAnswer = () => startTimes.push(engine.now);
    const after = await startRecovery(config, engine);
    await after.passes(20);
    expect(startTimes).toHaveLength(2);
    expect((startTimes[1] ?? 0) - (startTimes[0] ?? 0)).toBeGreaterThanOrEqual(2000);
    expect(engine.bodies.at(-1)).toEqual({
      parts: [{ type: "text", text: RECOVERY_PROMPT }],
      model,
      agent: "build",
    });

    // Two tasks run already. Each round ends them and leaves room for two more, so five rounds
    // bring the count from 2 to 12.
    for (let done = 2; done < interrupted.length; done += 2) {
      for (const [id, { active }] of engine.sessions) if (active) engine.finish(id);
      await after.passes(4);
    }
    // Each id stands here once: no task was resumed twice, and the one that the user stopped was
    // left alone.
    expect(engine.writes.toSorted()).toEqual(interrupted.map((id) => `${id} prompt_async`));
  });

  test("a prompt that the engine had only accepted when the server stopped goes on", async () => {
    // With a list here, the engine accepts a prompt without showing it. The functions that gather
    // in the list let those turns begin later.
    engine.unseen = [];
    const { write, recovery } = await startRecovery(config, engine);
    await write("a", "prompt_async");
    const looked = new Promise<void>((resolve) => {
      engine.onRead = resolve;
    });
    // Not awaited, as the turn must begin while the stop is under way. Its first look finds
    // nothing, so `stop` has to look again until the accepted prompt shows.
    const stopped = recovery.stop();
    await looked;
    for (const begin of engine.unseen) begin();
    await stopped;
    engine.shutDown();
    engine.unseen = undefined;
    const { passes } = await startRecovery(config, engine);
    await passes(2);
    // The list wasn't emptied: the first entry is the user's prompt, the second its continuation.
    expect(engine.writes).toEqual(["a prompt_async", "a prompt_async"]);
  });

  test.each([
    ["the engine had not confirmed the continuation", () => new Promise(() => {})],
    ["the confirmation was lost", () => Promise.reject(new Error("cut"))],
  ])(
    "a task is not resumed twice, but given up, when the server died again and %s",
    async (_case, confirm) => {
      await interrupt("a");
      const arrived = new Promise<void>((resolve) => {
        // Resolves `arrived` once the continuation has reached the engine, and then leaves the
        // coordinator without a confirmation.
        engine.beforeAnswer = () => {
          resolve();
          return confirm();
        };
      });
      const second = await startRecovery(config, engine);
      const pass = second.recovery.tick();
      await arrived;
      // In the first case the pass never ends, so the test waits for one turn of the event loop at
      // most. In the second, this gives the coordinator time to handle the error.
      await Promise.race([pass, new Promise(setImmediate)]);
      // There is no `stop` before the crash, so the next run has to rely on what was stored when
      // the continuation was claimed.
      engine.crash();

      const third = await startRecovery(config, engine);
      await third.passes(5);
      expect(engine.writes).toEqual(["a prompt_async"]);
      expect(await third.lastError("a")).toBe("TaskInterruptedError");
      // The end stays until the user goes on, in later runs as well.
      const { lastError, write } = await startRecovery(config, engine);
      // Without this, the writes below would hang or fail as the continuation did.
      engine.beforeAnswer = () => {};
      await write("a", "", { method: "PATCH" });
      await write("a", "abort");
      expect(await lastError("a")).toBe("TaskInterruptedError");
      // A prompt begins a new turn, so `forward` forgets the note here. It keeps the note for a
      // new title and for an abort.
      await write("a", "prompt_async");
      expect(await lastError("a")).toBeUndefined();
    },
  );

  test.each([
    ["no engine answers any more", () => Promise.reject(new Error("gone"))],
    ["the engine has ended and another one answers", (end: () => void) => end()],
  ])("a task goes on that nobody could look at when the server stopped: %s", async (_case, onRead) => {
    const { write, recovery, passes } = await startRecovery(config, engine);
    await write("a", "prompt_async");
    await passes(1);
    // Set after the first pass, so this strikes the look that `stop` takes. In the second case
    // that look is answered by an engine that doesn't know the task, which must not count as the
    // end of its turn.
    engine.onRead = () =>
      onRead(() => {
        engine.crash();
        recovery.noteEnginesEnded("v1");
      });
    await recovery.stop();
    engine.crash();
    engine.onRead = () => {};
    await (await startRecovery(config, engine)).passes(2);
    expect(engine.writes).toEqual(["a prompt_async", "a prompt_async"]);
  });

  test("nothing goes on once the person has stopped all, not even what is sent just then or later", async () => {
    await interrupt("waiting");
    const { write, recovery } = await startRecovery(config, engine);
    await write("running", "prompt_async");
    // Not awaited: the prompt is journalled, but may still be on its way when everything is
    // stopped. The abort is then repeated after it has been sent.
    const prompt = write("sent", "prompt_async");
    await recovery.abortAll();
    await prompt;
    expect([...engine.sessions.values()].filter(({ active }) => active)).toEqual([]);
    // The list of tasks is closed by now, so this prompt is sent without being journalled.
    await write("late", "prompt_async");
    // After `abortAll`, this waits for the same promise and makes no checkpoint, which could note
    // the late turn as running.
    await recovery.stop();
    engine.shutDown();
    engine.writes.length = 0;
    await (await startRecovery(config, engine)).passes(5);
    expect(engine.writes).toEqual([]);
  });

  test("a task that waited for a person does not go on, and counts as interrupted, not as stopped", async () => {
    engine.permissions = [{ sessionID: "a" }];
    await interrupt("a");
    // The next run can't learn from the engine any more that the task waited. It has to know from
    // the journal.
    engine.permissions = [];
    const { passes, lastError } = await startRecovery(config, engine);
    await passes(3);
    expect(engine.writes).toEqual([]);
    expect(await lastError("a")).toBe("TaskInterruptedError");
  });

  test("a task that ends the server each time is given up after three continuations", async () => {
    await (await startRecovery(config, engine)).write("a", "prompt_async");
    for (let run = 0; run < 5; run++) {
      engine.crash();
      await (await startRecovery(config, engine)).passes(3);
    }
    // Five restarts could bring five continuations. The limit leaves the user's prompt and three
    // more.
    expect(engine.writes).toHaveLength(1 + 3);
    expect(await (await startRecovery(config, engine)).lastError("a")).toBe("TaskInterruptedError");
  });

  test("a crash leaves resumable what it cut off, and not what the user had stopped in another way", async () => {
    const first = await startRecovery(config, engine);
    for (const id of ["cut", "stopped"]) await first.write(id, "prompt_async");
    // A new title must not cost the task its place in the journal, so `forward` sends it on before
    // it takes the task out.
    await first.write("cut", "", { method: "PATCH" });
    await first.passes(2);
    // Goes straight to the engine, past the coordinator, which still counts the turn as running.
    // The next run can find out about the stop only by looking at the session.
    await engine.answer("/session/stopped/abort", new Request("http://engine", { method: "POST" }));
    await first.write("new", "prompt_async");
    engine.crash();
    engine.writes.length = 0;

    await (await startRecovery(config, engine)).passes(10);
    expect(engine.writes.toSorted()).toEqual(["cut prompt_async", "new prompt_async"]);
  });

  test("a turn goes on although a message that was sent while it ran was refused", async () => {
    const { write, passes } = await startRecovery(config, engine);
    await write("a", "prompt_async");
    await passes(1);
    engine.status = 400;
    // This prompt takes the place of the running task in the journal. Once the engine refuses it,
    // `withdraw` puts the earlier task back. Otherwise the crash would leave nothing to resume.
    await write("a", "prompt_async");
    engine.status = 200;
    engine.crash();
    engine.writes.length = 0;
    await (await startRecovery(config, engine)).passes(1);
    expect(engine.writes).toEqual(["a prompt_async"]);
  });

  test("a prompt that never reached the engine is marked so", async () => {
    const first = await startRecovery(config, engine);
    await first.write("a", "prompt_async");
    engine.finish("a");
    // Moves the clock on, so that the message of the finished turn is older than the next prompt
    // and can't be taken for it.
    engine.now += 1000;
    engine.status = 599;
    const sent = new Promise<void>((resolve) => {
      // The promise never settles, so the prompt stays journalled without an answer.
      engine.beforeAnswer = () => new Promise(() => resolve());
    });
    void first.write("a", "prompt_async");
    await sent;
    engine.status = 200;
    const second = await startRecovery(config, engine);
    await second.passes(2);
    // Both writes are the user's own. The lost prompt isn't sent again, and the user is told of it
    // instead.
    expect(engine.writes).toHaveLength(2);
    expect(await second.lastError("a")).toBe("PromptLostError");
  });

  test("nothing goes on before the policy allows it", async () => {
    await interrupt("a");
    let allowed = false;
    const { passes } = await startRecovery(config, engine, async () => {
      // A failure here must only postpone the task: the journal keeps it, and a later pass resumes
      // it.
      if (!allowed) throw new Error("policy unavailable");
    });
    await passes(3);
    expect(engine.writes).toEqual([]);
    allowed = true;
    await passes(1);
    expect(engine.writes).toEqual(["a prompt_async"]);
  });

  test("nothing goes on whose claim cannot be stored, since another restart would resume it again", async () => {
    await interrupt("a");
    // The disk fills up after the task was saved. The next run thus finds the task, but can't
    // store that it takes it up.
    fillDisk();
    await (await startRecovery(config, engine)).passes(3);
    expect(engine.writes).toEqual([]);
  });

  test("nothing goes on in a workspace that has moved", async () => {
    await interrupt("a");
    // `#isServed` compares the journalled directory with the workspace's present path, so the task
    // no longer belongs to it.
    config.workspaces = [testWorkspace(`${home.folder}/elsewhere`)];
    await (await startRecovery(config, engine)).passes(3);
    expect(engine.writes).toEqual([]);
    expect(readJournal()).toEqual([]);
  });

  test("an abort while the session is looked at cancels its continuation", async () => {
    await interrupt("a");
    const second = await startRecovery(config, engine);
    // Not awaited, so the abort arrives while the pass is still looking. It takes the task off the
    // list, and a continuation is sent only for a task that is still current.
    const pass = second.recovery.tick();
    await second.write("a", "abort");
    await pass;
    await second.passes(5);
    expect(engine.writes).toEqual(["a abort"]);
  });

  test("a damaged journal costs only what is damaged", async () => {
    await interrupt("a", "b");
    const damage = (sql: string) => byHand(home.database, (database) => database.exec(sql));

    // Damages the first record, that of "a". It costs one warning, and "b" is still resumed.
    damage("UPDATE desktop_task_recovery SET state_json = json_remove(state_json, '$[0].engine')");
    const second = await startRecovery(config, engine);
    expect(second.warnings).toHaveLength(1);
    await second.passes(3);
    expect(engine.writes).toEqual(["b prompt_async"]);

    // This isn't valid JSON, so no record can be read from it. The server must start all the same
    // and journal new prompts.
    damage("UPDATE desktop_task_recovery SET state_json = '[{'");
    const third = await startRecovery(config, engine);
    expect(third.warnings).toHaveLength(1);
    await third.write("c", "prompt_async");
    expect(readJournal()).toMatchObject([{ sessionId: "c" }]);
  });
});

test("a long turn is followed by its latest messages alone, and goes on after a restart all the same", async () => {
  const { write, passes, recovery } = await startRecovery(config, engine);
  await write("long", "prompt_async");
  await passes(1);
  for (let step = 0; step < 90; step++) engine.goOn("long");
  engine.messagesRead = 0;
  await passes(20);
  // Reading all 90 steps anew in each of 20 passes would come to 1800 messages.
  expect(engine.messagesRead).toBeLessThan(50);
  await recovery.stop();
  engine.shutDown();
  engine.writes.length = 0;
  await (await startRecovery(config, engine)).passes(1);
  expect(engine.writes).toEqual(["long prompt_async"]);
});

test("a turn goes on after a restart although the engine has summed up the conversation in its middle", async () => {
  const { recovery, write, passes } = await startRecovery(config, engine);
  // From here on the coordinator trusts events, so the summaries must be told to it through
  // `hear`.
  recovery.follow({}, true);
  await write("a", "prompt_async");
  const first = engine.sessions.get("a")?.messages[0]?.info;
  const hear = (message: unknown) => isRecord(message) && recovery.hear("a", message);
  hear(first);
  await passes(1);
  hear(engine.sumUp("a"));
  // The next one comes during a look.
  engine.onRead = () => {
    // Takes itself off first, so that it strikes a single look. The older message is then told
    // again after the summary, and neither may make the task lose its turn.
    engine.onRead = () => {};
    hear(engine.sumUp("a"));
    hear(first);
  };
  await passes(2);
  engine.crash();
  engine.writes.length = 0;
  await (await startRecovery(config, engine)).passes(1);
  expect(engine.writes).toEqual(["a prompt_async"]);
});

test("an engine whose events tell of its tasks is asked only after those that matter", async () => {
  const { recovery, write, passes } = await startRecovery(config, engine);
  const stream = {};
  recovery.follow(stream, true);
  let asked = 0;
  engine.onRead = () => asked++;
  const asksDuring = async (count: number) => {
    asked = 0;
    await passes(count);
    return asked > 0;
  };
  engine.unseen = [];
  await write("a", "prompt_async");
  const created = engine.now;
  // While a stream is read, a new prompt counts as known, so 40 passes pass without a question.
  expect(await asksDuring(40)).toBe(false);
  for (const begin of engine.unseen) begin();
  // The id is new to the task, so one look is due. That look reads one message and settles the
  // matter for the next 20 passes.
  recovery.hear("a", { id: "msg_0", role: "user", time: { created } });
  engine.messagesRead = 0;
  expect([await asksDuring(1), engine.messagesRead, await asksDuring(20)]).toEqual([true, 1, false]);
  expect(readJournal()).toMatchObject([{ phase: "running", userId: "msg_0" }]);
  // The engine tells of the same message again with each step.
  recovery.hear("a", { id: "msg_0", role: "user", time: { created } });
  expect(await asksDuring(1)).toBe(false);

  // Anything may have happened between two streams.
  recovery.follow(stream, true);
  expect([await asksDuring(1), await asksDuring(20)]).toEqual([true, false]);
  // With no stream left, nothing would tell of a change, so each pass has to ask again.
  recovery.follow(stream, false);
  expect([await asksDuring(1), await asksDuring(1)]).toEqual([true, true]);
  recovery.follow(stream, true);
  await passes(1);
  engine.finish("a");
  // An event without a message says just that the session changed. No answer of the turn was heard
  // before, so the next pass must look whether it has ended.
  recovery.hear("a");
  engine.messagesRead = 0;
  await passes(1);
  // Above the end may be whole pictures.
  expect([engine.messagesRead, readJournal()]).toEqual([1, []]);

  await write("b", "prompt_async");
  recovery.hear("b", { id: "msg_b", role: "user", time: { created: engine.now } });
  const answer = { role: "assistant", parentID: "msg_b", finish: "stop" };
  const hearAnswer = (time: object) => recovery.hear("b", { ...answer, time });
  // `hear` keeps the latest answer and judges it when an event without a message comes. The
  // unfinished answer that follows replaces this one, so that event doesn't end the task.
  hearAnswer({ completed: 1 });
  // Some providers end a step with "stop" although it calls tools, and the turn goes on.
  recovery.hear("b", { role: "assistant", parentID: "msg_b", time: {} });
  recovery.hear("b");
  // An answer alone never ends the task, not even a completed one, so the journal keeps its record
  // in both rounds.
  for (const time of [{}, { completed: 1 }]) {
    hearAnswer(time);
    expect(readJournal()).toHaveLength(1);
  }
  // Now the latest answer is completed with "stop", so this event removes the task at once and the
  // engine needn't be asked.
  recovery.hear("b");
  expect(await asksDuring(1)).toBe(false);
  expect(readJournal()).toEqual([]);
});

test("a task goes on after its engine has died, and a user's stop still holds", async () => {
  const { recovery, write, passes } = await startRecovery(config, engine);
  recovery.follow({}, true);
  for (const id of ["a", "stopped"]) await write(id, "prompt_async");
  await write("stopped", "abort");
  engine.shutDown();
  recovery.noteEnginesEnded("v1");
  await passes(5);
  // The first three writes are the two prompts and the abort. The abort took its task off the
  // list, so the engine's end had nothing to mark there.
  expect(engine.writes.slice(3)).toEqual(["a prompt_async"]);
});

describe("on the road to the engine", () => {
  test("aborts, answers, a new title and a deletion overtake the turn that other writes wait for", async () => {
    const { write } = await startRecovery(config, engine);
    let endTurn = () => {};
    const turn = new Promise<void>((resolve) => {
      endTurn = resolve;
    });
    // Holds back just the answer to "message", as an engine does that answers when the turn is
    // over.
    engine.beforeAnswer = (sent) => (sent === "a message" ? turn : undefined);
    const message = write("a", "message");
    const summary = write("a", "summarize");
    const passing = ["permission/p/reply", "permissions/p", "question/q/reject", "form/f/reply", "abort"];
    // Each write is awaited while the turn still runs. If one of them queued behind it, the test
    // would never get past this line.
    for (const action of passing) await write("a", action);
    for (const method of ["PATCH", "DELETE"]) await write("a", "", { method });
    // The two empty actions are the new title and the deletion. The summary isn't among them, as
    // it waits for the turn.
    expect(engine.writes.toSorted()).toEqual(
      ["message", ...passing, "", ""].map((action) => `a ${action}`).toSorted(),
    );

    endTurn();
    await Promise.all([message, summary]);
    expect(engine.writes.at(-1)).toBe("a summarize");
  });

  test("an abort that overtakes a prompt stops it all the same", async () => {
    const { write } = await startRecovery(config, engine);
    const prompt = write("a", "prompt_async");
    // The abort may reach the engine before there is a turn to stop. It marks the task as aborted,
    // and `#sendPrompt` then aborts again after the prompt.
    await Promise.all([prompt, write("a", "abort")]);
    expect(engine.sessions.get("a")?.active).toBe(false);
    expect(readJournal()).toEqual([]);
  });

  test("with a full disk no prompt starts, but the agent can be stopped", async () => {
    const { write, warnings } = await startRecovery(config, engine);
    await write("a", "prompt_async");
    fillDisk();
    // A prompt that can't be journalled is refused before it is sent. An abort is sent even if the
    // save fails, which leaves a warning.
    await expect(write("b", "prompt_async")).rejects.toThrow("disk is full");
    expect((await write("a", "abort")).status).toBe(200);
    expect((await write("a", "", { method: "PATCH" })).status).toBe(200);
    expect(engine.writes).toEqual(["a prompt_async", "a abort", "a "]);
    expect(warnings).not.toEqual([]);
  });

  test("only prompts that the engine took and that want recovery are journalled", async () => {
    const { write, passes } = await startRecovery(config, engine);
    for (const id of ["kept", "opted out", "done"]) await write(id, "prompt_async");
    expect(readJournal()).toHaveLength(3);
    // This prompt begins a new turn without recovery, so the record of the session's earlier
    // prompt goes as well.
    await write("opted out", "prompt_async", { headers: { "x-tidewell-task-recovery": "off" } });
    await write("kept", "permission/p/reply");
    // A message without a reply starts no turn. It is journalled while it is sent, and withdrawn
    // afterwards, like the refused one below.
    await write("a note", "prompt_async", { body: '{"noReply":true}' });
    engine.status = 409;
    expect((await write("refused", "prompt_async")).status).toBe(409);
    expect(readJournal().map(({ sessionId }) => sessionId)).toEqual(["kept", "done"]);

    await passes(1);
    expect(readJournal()).toMatchObject([{ phase: "running" }, { phase: "running" }]);
    engine.finish("done");
    await passes(1);
    expect(readJournal()).toMatchObject([{ sessionId: "kept" }]);
  });
});
