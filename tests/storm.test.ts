// Tests conversations while engines are reloaded and killed, and the whole server is killed. For a long run:
// STORM_ROUNDS=200 STORM_CONVERSATIONS=20 STORM_TURN_MS=20000 STORM_SEED=7, and STORM_PROGRAM to test another build
// than `dist/`.
import { expect, onTestFinished, test } from "vitest";
import { startEmbeddedProgram } from "./support/embedded-program.ts";
import { isAlive } from "./support/program.ts";
import { until } from "./support/until.ts";

const rounds = Number(process.env.STORM_ROUNDS ?? 20);
const conversations = Number(process.env.STORM_CONVERSATIONS ?? 16);
const longestTurnMs = Number(process.env.STORM_TURN_MS ?? 2000);
const seed = Number(process.env.STORM_SEED ?? 15);
/** The time limit of the short run, which has fewer rounds on a busy machine. */
const limitMs = process.env.STORM_ROUNDS ? Infinity : 10_000;
const program = process.env.STORM_PROGRAM ?? "dist/index.js";

/** Makes each engine delay a prompt for longer than a reload needs for its decisions. */
const SLOW_PROMPTS = [{ hold: [{ method: "POST", path: "/session/*/prompt_async", times: 0, ms: 400 }] }];

/**
 * The part of a stored message that the test reads. A message without a completed time is not
 * finished, and one with an error can be finished as well.
 */
interface Message {
  info: { id: string; role: string; time: { completed?: number }; error?: { name: string } };
}

/**
 * One connection to the events. The times tell which ends it had to see; closed stays Infinity
 * while it is open.
 */
interface Stream {
  opened: number;
  closed: number;
  /** Assistant messages whose end the stream has reported. */
  ended: Set<string>;
}

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

test("no prompt is lost and no stream misses the end of a turn, whatever is reloaded or killed", async () => {
  const random = seeded(seed);
  const server = await startServer();
  const streams = [0, 1].map((index) => followEvents(server, index));
  // Splits the conversations evenly between the two workspaces. Each has its own seed, so that its
  // choices don't depend on how the others are timed.
  const talks = Array.from({ length: conversations }, (_, index) =>
    converse(server, index % 2, seeded(seed + index + 1)),
  );

  const done = { reload: 0, engine: 0, server: 0 };
  const begin = performance.now();
  // Ends at whichever comes first, the number of rounds or the time limit. A round that has begun
  // is always finished.
  for (let round = 0; round < rounds && performance.now() - begin < limitMs; round += 1) {
    await pause(random() * 300);
    const kind = pick(random());
    done[kind] += 1;
    if (kind === "reload") await server.request(Math.floor(random() * 2), "POST", "/engine/reload", {});
    if (kind === "engine") await server.killEngine(random());
    if (kind === "server") await server.restart();
  }
  // Has to come before the wait below, as the conversations go on until they see it.
  server.over = true;
  const prompts = (await Promise.all(talks)).flat();
  await until(async () => (await server.busySessions()) === 0);
  // Compares what was sent with what was stored. A prompt is lost if no turn ended well for it and
  // its engine wasn't killed. One that no engine logged gets pid 0, which is never among the
  // killed, and so counts as lost.
  const outcome = async () => {
    const turns = await server.turns();
    const lost = prompts.filter(
      (id) => !turns.ended.has(id) && !server.killed.has(turns.handledBy.get(id) ?? 0),
    );
    const missed = turns.ends.filter(({ index, id, at, pid }) => {
      // Only a stream that was open well around the end must have reported it. For an end at
      // 10,000 it has to be opened before 9,950 and closed after 10,500, which leaves out events
      // that fell between two connections.
      const watching = streams[index]?.find(({ opened, closed }) => opened < at - 50 && closed > at + 500);
      return watching && !watching.ended.has(id) && !server.killed.has(pid);
    });
    return { turns, lost, missed };
  };
  // Wait until nothing is missing: an engine accepts a prompt before it begins the turn, and events may be late.
  let last = await outcome();
  const isWhole = async () => {
    last = await outcome();
    return last.lost.length + last.missed.length === 0;
  };
  // A timeout is ignored here, so that the check below fails with the ids that are missing.
  await until(isWhole).catch(() => {});
  const { turns, lost, missed } = last;
  if (process.env.STORM_ROUNDS)
    console.log({ done, prompts: prompts.length, ended: turns.ended.size, resumed: turns.resumed });
  expect({ lost, missed }).toEqual({ lost: [], missed: [] });
  // Without any accepted prompt the check above would hold for nothing.
  expect(prompts.length).toBeGreaterThan(0);

  await server.stop();
  expect(await server.living()).toEqual([]);
}, 1_000_000);

/**
 * Turns a number from 0 to 1 into 80% reloads, 13% killed engines and 7% killed servers.
 */
function pick(number: number): "reload" | "engine" | "server" {
  if (number < 0.8) return "reload";
  return number < 0.93 ? "engine" : "server";
}

type Server = Awaited<ReturnType<typeof startServer>>;

async function startServer() {
  const server = await startEmbeddedProgram({
    workspaces: 2,
    engineStarts: SLOW_PROMPTS,
    env: { TIDEWELL_ENGINE_MIN_SPAWN_INTERVAL_MS: "0", TIDEWELL_ENGINE_DRAIN_POLL_MS: "200" },
    program,
  });
  const { request, engines, engineLog } = server;
  const killed = new Set<number>();
  const living = async () => (await engines()).filter(isAlive);
  return {
    over: false,
    killed,
    living,
    request,
    eventsUrl: (index: number) => `${server.url}/workspace/${server.ids[index]}/opencode/event`,
    // The choice from 0 to 1 selects among the living engines: 0.5 of three gives index 1. With
    // none alive the round does nothing. The pid is noted because prompts of a killed engine may
    // stay without an end.
    async killEngine(choice: number) {
      const pids = await living();
      const pid = pids[Math.floor(choice * pids.length)];
      if (pid === undefined) return;
      killed.add(pid);
      process.kill(pid, "SIGKILL");
    },
    /** Kills and starts the server. The next start ends the remaining engines. */
    async restart() {
      // The order matters. Once the server is dead it starts no more engines, so the list is
      // complete, and it must be read before the next server ends them.
      await server.kill("SIGKILL");
      for (const pid of await living()) killed.add(pid);
      await server.start();
    },
    stop: () => server.kill("SIGTERM"),
    // Undefined, unlike 0, means that a workspace didn't answer properly, so a caller that waits
    // for 0 goes on waiting.
    async busySessions() {
      const answers = await Promise.all(
        [0, 1].map((index) => request(index, "GET", "/opencode/session/status")),
      );
      return answers.every(({ status }) => status === 200)
        ? answers.flatMap(({ body }) => Object.keys(body)).length
        : undefined;
    },
    /** Finds the result of every prompt, in the stored messages and the engines' logs. */
    async turns() {
      const calls = (await engineLog("calls")).filter(({ path }) => path.endsWith("/prompt_async"));
      const handledBy = new Map<string, number>(calls.map(({ pid, body }) => [body.messageID, pid]));
      const ended = new Set<string>();
      const ends: { index: number; id: string; at: number; pid: number }[] = [];
      for (const index of [0, 1]) {
        const { body: sessions } = await request(index, "GET", "/opencode/session");
        for (const { id } of sessions) {
          const { body: messages } = await request(index, "GET", `/opencode/session/${id}/message`);
          // Messages come in order, so an assistant message belongs to the last user message
          // before it.
          let user = "";
          for (const { info } of messages as Message[]) {
            if (info.role === "user") user = info.id;
            // Skip prompts that no engine got, so that no event exists. The server reports them, and their sender got
            // no success.
            if (info.error?.name === "PromptLostError") continue;
            const at = info.role === "assistant" ? info.time.completed : undefined;
            if (at === undefined) continue;
            // A turn that ended with an error doesn't count as an answer to its prompt, but the
            // streams must still have reported its end.
            if (!info.error) ended.add(user);
            ends.push({ index, id: info.id, at, pid: handledBy.get(user) ?? 0 });
          }
        }
      }
      // Conversations always send a messageID, so prompts without one came from the program
      // itself.
      return { handledBy, ended, ends, resumed: calls.filter(({ body }) => !body.messageID).length };
    },
  };
}

/** Sends one prompt after another. Returns those that were accepted. */
async function converse(server: Server, index: number, random: () => number): Promise<string[]> {
  const accepted: string[] = [];
  let session: string | undefined;
  while (!server.over) {
    await pause(random() * 100);
    try {
      // Made once and then kept for the whole conversation, also across restarts. If the request
      // fails, the next pass tries again.
      session ??= (await server.request(index, "POST", "/opencode/session", {})).body.id;
      if (!session) continue;
      // The padded time has a fixed length, so ids sort by when they were made. The random part
      // tells apart those of the same millisecond.
      const messageID = `msg_${Date.now().toString(36).padStart(9, "0")}${Math.floor(random() * 1e9).toString(16)}`;
      // The third power makes short turns common and long ones rare: 0.5 gives 0.125, so 250 of
      // 2000 ms.
      const parts = [{ type: "text", text: `/slow ${Math.floor(random() ** 3 * longestTurnMs)}` }];
      const path = `/opencode/session/${session}`;
      const { status } = await server.request(index, "POST", `${path}/prompt_async`, { messageID, parts });
      // Only a prompt that the server accepted may be counted as lost later.
      if (status !== 204) continue;
      accepted.push(messageID);
      // A turn whose engine was killed may never be completed. The limit lets the conversation go
      // on with its next prompt.
      const giveUp = Date.now() + 1000 + longestTurnMs;
      const isOver = async () => {
        const { body } = await server.request(index, "GET", `${path}/message`);
        return (body as Message[]).at(-1)?.info.time.completed !== undefined;
      };
      while (Date.now() < giveUp && !(await isOver().catch(() => false))) await pause(50);
    } catch {
      // Try again: the server is restarting.
    }
  }
  return accepted;
}

/** Follows the events, and opens each ended stream again, as browsers do. */
function followEvents(server: Server, index: number): Stream[] {
  const streams: Stream[] = [];
  const leaving = new AbortController();
  onTestFinished(() => leaving.abort());
  const follow = async () => {
    const response = await fetch(server.eventsUrl(index), {
      headers: { Authorization: "Bearer client-token" },
      signal: leaving.signal,
    });
    if (!response.ok) return;
    const stream: Stream = { opened: Date.now(), closed: Infinity, ended: new Set() };
    streams.push(stream);
    let text = "";
    try {
      for await (const chunk of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
        const frames = `${text}${chunk}`.split("\n\n");
        // A chunk can end in the middle of an event. The piece after the last blank line is kept
        // and put before the next chunk.
        text = frames.pop() ?? "";
        for (const frame of frames) {
          const { type, properties } = JSON.parse(frame.replace(/^data: /, ""));
          if (type === "message.updated" && properties.info.time.completed)
            stream.ended.add(properties.info.id);
        }
      }
    } finally {
      // Runs however the stream ends, also when the connection breaks. Otherwise a dead stream
      // would seem open and be blamed for every later end.
      stream.closed = Date.now();
    }
  };
  const followForGood = async () => {
    while (!leaving.signal.aborted) {
      // A refused connection is normal while the server restarts. The pause keeps the loop from
      // spinning until it is back.
      await follow().catch(() => {});
      await pause(20);
    }
  };
  void followForGood();
  return streams;
}

/** The same numbers for the same seed. */
function seeded(seed: number): () => number {
  let state = seed;
  return () => {
    // The product stays below 2^53, so it is exact. From a seed between 1 and 2,147,483,646 the
    // state never becomes 0, and the results lie strictly between 0 and 1. A seed of 0 would give
    // nothing but 0.
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}
