// Conversations with the engine through the built program, as its clients hold them.
import { execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, readFile, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import Database from "libsql";
import { expect, test } from "vitest";
import { ASKS_FIRST } from "./support/agent.ts";
import { attachCopy } from "./support/attach.ts";
import { isAlive, type RunningProgram, startProgram } from "./support/program.ts";
import { temporaryFolder, until } from "./support/server.ts";

/**
 * Short intervals for the tests that wait for a heartbeat or for a replaced engine to end.
 */
const FAST = { TIDEWELL_ENGINE_DRAIN_POLL_MS: "50", TIDEWELL_ENGINE_EVENT_HEARTBEAT_MS: "100" };

/** A client's view of one workspace's engine. */
function engineOf({ call, ids }: RunningProgram, index = 0) {
  const mount = `/workspace/${ids[index]}/opencode`;
  const get = async (path: string) => (await call("GET", `${mount}${path}`)).body;
  const post = (path: string, body: unknown = {}) => call("POST", `${mount}${path}`, { body });
  // The engine accepts a prompt before it stores the prompt. Until then, the last answer belongs to the prompt before.
  const lastPrompts = new Map<string, string>();
  return {
    get,
    post,
    newSession: async (): Promise<string> => (await post("/session")).body.id,
    // The message gets its id here, so that answer can tell the reply to this prompt by its
    // parentID. The id is noted before the request goes out; otherwise an answer asked for
    // meanwhile would still accept the reply to the prompt before.
    prompt(session: string, text: string) {
      const messageID = `msg_${randomUUID()}`;
      lastPrompts.set(session, messageID);
      return post(`/session/${session}/prompt_async`, { messageID, parts: [{ type: "text", text }] });
    },
    /** The session's last message, once its turn is over. */
    answer: (session: string) =>
      until(async () => {
        // The last message counts when it replies to the latest prompt, has a completion time and
        // didn't finish with "tool-calls", after which another message follows. The callback then
        // gives the message itself. It needs a prompt sent through this same object, because the
        // ids are kept here.
        const last = (await get(`/session/${session}/message`)).at(-1);
        const { parentID, time, finish } = last?.info ?? {};
        return parentID === lastPrompts.get(session) && time.completed && finish !== "tool-calls" && last;
      }),
    reload: () => call("POST", `/workspace/${ids[index]}/engine/reload`),
  };
}

test("a prompt is taken at once, and its answer comes with the events", async () => {
  const program = await startProgram({ env: FAST });
  const { newSession, prompt } = engineOf(program);
  // The stream is opened before the prompt, so that no part of the answer can pass unheard.
  const events = await program.events(program.ids[0] ?? "");
  const session = await newSession();
  expect(await prompt(session, "Hello")).toMatchObject({ status: 204, body: "" });
  // One single delta has to contain the whole phrase; pieces spread over several events wouldn't
  // match.
  await until(() =>
    events.find(
      ({ type, properties }) =>
        type === "message.part.delta" &&
        properties.sessionID === session &&
        properties.delta.includes("You wrote: Hello"),
    ),
  );
  await until(() => events.some(({ type }) => type === "server.heartbeat"));
});

test("a viewer reads the engine's configuration without the credentials in it", async () => {
  const home = await temporaryFolder();
  await mkdir(join(home, "work"));
  const provider = { acme: { options: { apiKey: "sk-of-the-user" }, models: {} } };
  // Written before the program starts, so the engine finds it when it first reads its
  // configuration.
  await writeFile(join(home, "work/opencode.jsonc"), JSON.stringify({ provider, model: "acme/one" }));
  const { call, ids } = await startProgram({ home });
  const viewer = (await call("POST", "/tokens", { as: "host", body: { scope: "viewer" } })).body.token;
  // The engine can be reached under the workspace and under the bare /opencode, and the same
  // limits must hold on both.
  for (const mount of [`/workspace/${ids[0]}/opencode`, "/opencode"]) {
    const read = async (as: string, path: string) => (await call("GET", `${mount}${path}`, { as })).body;
    // The client still gets the key, so what is hidden depends on the sender and isn't missing
    // from the configuration.
    expect((await read("client", "/config")).provider).toEqual(provider);
    // %63 is an encoded "c", so both spell /config. The plain path must still show the model; for
    // the encoded one it is enough that the key is absent, so a refusal passes too.
    for (const path of ["/config", "/%63onfig"]) {
      const shown = await read(viewer, path);
      expect(JSON.stringify(shown)).not.toContain("sk-of-the-user");
      if (path === "/config") expect(shown.model).toBe("acme/one");
    }
    const status = async (path: string) => (await call("GET", `${mount}${path}`, { as: viewer })).status;
    for (const path of ["/session", "/session/status", "/provider", "/permission", "/question"]) {
      expect(await status(path), path).toBe(200);
    }
    // Reading files and searching would show the key by another way. %2F is an encoded slash:
    // /session/..%2Ffile leads to /file once decoded, and /file/..%2Fsession is refused although
    // it would lead to a path that is allowed.
    for (const path of [
      ...["/file", "/file/content?path=opencode.jsonc", "/find?pattern=sk", "/api/file", "/global/event"],
      ...["/session/ses_1/share", "/session/..%2Ffile", "/file/..%2Fsession", "//file", "/"],
    ]) {
      expect(await status(path), path).toBe(403);
    }
  }
});

test("a deleted conversation takes along what it was allowed, its place in a group and its files", async () => {
  const home = await temporaryFolder();
  const path = join(home, "runtime.sqlite");
  // A database keeps this mode once it was switched on.
  const settings = new Database(path);
  settings.pragma("journal_mode = WAL");
  settings.close();
  const program = await startProgram({ home, env: ASKS_FIRST });
  const { get, post, newSession, prompt } = engineOf(program);
  const { call, ids } = program;
  const [gone, other] = [await newSession(), await newSession()];
  const copies: string[] = [];
  // In each row the name is followed by the sessions that use the file: gone.txt belongs to one,
  // other.txt to both, draft.txt to none. After the removal just the first may be missing.
  for (const [name, ...holders] of [["gone.txt", gone], ["other.txt", gone, other], ["draft.txt"]]) {
    // Inside the loop, path is the attached copy and hides the database path of the same name
    // outside.
    const { path, part } = await attachCopy(program, new File(["MARKER"], name ?? ""));
    copies.push(path);
    for (const session of holders)
      await post(`/session/${session}/message`, { parts: [{ type: "text", text: "Read" }, part] });
  }
  // The marker is part of the command too, so the permission given below puts it into the
  // database.
  await prompt(gone, "/run MARKER now");
  const [asked] = await until(async () => {
    const waiting = await get("/permission");
    return waiting.length > 0 && waiting;
  });
  await post(`/permission/${asked.id}/reply`, { reply: "always" });
  // Written pages may still be in the -wal file, so both files are read. In latin1 each byte
  // becomes one character, which makes binary content searchable for plain text.
  const database = async () => (await readFile(path, "latin1")) + (await readFile(`${path}-wal`, "latin1"));
  // Without first seeing the marker there, its absence after the removal would prove nothing.
  await until(async () => (await database()).includes("MARKER"));
  const groups = `/workspace/${ids[0]}/session-groups`;
  const assignments = { [gone]: "g", [other]: "g" };
  await call("PUT", groups, { body: { state: { groups: [{ id: "g", label: "G" }], assignments } } });

  const remove = () => call("DELETE", `/workspace/${ids[0]}/opencode/session/${gone}`);
  expect((await remove()).status).toBe(200);
  // Checked right after the answer, in both files: the text must be gone from the bytes on disk,
  // not just from the rows.
  expect(await database()).not.toContain("MARKER");
  // The group itself and the other conversation's place in it stay.
  expect((await call("GET", groups)).body.state.assignments).toEqual({ [other]: "g" });
  // The last one belongs to a message that isn't sent yet.
  expect(copies.map((path) => existsSync(path))).toEqual([false, true, true]);
});

test("a permission that is given for always holds for its conversation, also in a fresh engine", async () => {
  const program = await startProgram({ env: ASKS_FIRST });
  const { get, post, newSession, prompt, answer, reload } = engineOf(program);
  const session = await newSession();
  await prompt(session, "/run printf one");
  // The callback gives false while the list is empty, then the list, from which the first request
  // is taken.
  const [asked] = await until(async () => {
    const waiting = await get("/permission");
    return waiting.length > 0 && waiting;
  });
  expect(asked).toMatchObject({ sessionID: session, permission: "bash", patterns: ["printf one"] });
  expect((await post(`/permission/${asked.id}/reply`, { reply: "always" })).body).toBe(true);
  // The parts are searched as text, so the tool's output is found wherever the answer holds it.
  const said = async () => JSON.stringify((await answer(session)).parts);
  expect(await said()).toContain("The tool answered: one");

  expect((await reload()).status).toBe(200);
  // The other conversation is the counter-check: the fresh engine does still ask, and the
  // permission given in the first conversation doesn't carry over.
  const other = await newSession();
  await prompt(other, "/run printf three");
  await until(async () =>
    (await get("/permission")).some((item: { sessionID: string }) => item.sessionID === other),
  );
  // The pattern that was shown was "printf one", yet "printf two" runs without a question. The
  // permission covers more than the exact command.
  await prompt(session, "/run printf two");
  expect(await said()).toContain("The tool answered: two");
});

test("a client reaches the folder and the sessions of the workspace that it names, and no others", async () => {
  const home = await temporaryFolder();
  const folders = [join(home, "a"), join(home, "b")];
  for (const folder of folders) await mkdir(folder);
  const program = await startProgram({ home, args: folders.flatMap((folder) => ["--workspace", folder]) });
  const [a, b] = [engineOf(program, 0), engineOf(program, 1)];
  // The answer is awaited so that the text is stored before the other workspace looks for it; a
  // 404 for a session without content would show less.
  const secret = await b.newSession();
  await b.prompt(secret, "secret");
  await b.answer(secret);

  const mount = `/workspace/${program.ids[0]}/opencode`;
  // The same session in several spellings: %73 is an encoded "s", the double slash and ..%2f hide
  // the route, and the last path names the right folder for it. The workspace in the mount has to
  // decide, whatever the rest says.
  for (const path of [
    `/session/${secret}`,
    `/session/${secret}/message`,
    `/%73ession/${secret}/message`,
    `//session/${secret}/message`,
    `/api/session/${secret}/permission`,
    `/x/..%2fsession/${secret}/message`,
    `/session/${secret}?directory=${folders[1]}`,
  ]) {
    const foreign = await program.call("GET", `${mount}${path}`);
    expect(foreign.status, path).toBe(404);
    expect(JSON.stringify(foreign.body)).not.toContain("secret");
  }

  const own = await a.newSession();
  // The header and two directory values in the query name other folders. The extra word "forged"
  // marks the request, so that it can be found among the engine's calls.
  const forged = { "X-OpenCode-Directory": "/etc", Connection: "keep-alive" };
  const listed = await program.call("GET", `${mount}/session?directory=/etc&directory=${folders[1]}&forged`, {
    headers: forged,
  });
  expect(listed.body.map(({ id }: { id: string }) => id)).toEqual([own]);
  const call = (await program.engineCalls()).find(({ query }) => query.some(([name]) => name === "forged"));
  // Both values are replaced by a single one, the workspace's own folder, and the header likewise.
  // Adding the right value beside the others would leave the choice to the engine.
  expect(call?.query.filter(([name]) => name === "directory")).toEqual([["directory", folders[0]]]);
  expect(call?.headers["x-opencode-directory"]).toBe(folders[0]);
});

test("a busy engine finishes its turn beside the next one", async () => {
  const program = await startProgram({ env: FAST });
  const { newSession, prompt, answer, reload } = engineOf(program);
  const session = await newSession();
  // The command runs until a file named go appears, so the test decides when this turn ends.
  await prompt(session, "/run until [ -e go ]; do sleep 0.05; done");
  // The reload answers while the turn is still running, so it can't be waiting for the old engine.
  expect((await reload()).status).toBe(200);
  // The older engine comes first. The rest must be empty, which makes it exactly two.
  const [busy, fresh, ...more] = await program.engines();
  expect(more).toEqual([]);
  expect([busy, fresh].map((engine) => isAlive(engine?.pid ?? 0))).toEqual([true, true]);
  // The command looks in the workspace's folder, so the file goes there.
  await writeFile(join(program.home, "work/go"), "");
  expect((await answer(session)).info).toMatchObject({ finish: "stop" });
  // The old engine ends after its turn and not before; the new one has to outlive it.
  await until(() => !isAlive(busy?.pid ?? 0));
  expect(isAlive(fresh?.pid ?? 0)).toBe(true);
});

test("a stop and an answer don't wait for the engine that takes up changed settings", async () => {
  const home = await temporaryFolder();
  // git init also creates the work folder, which the first write needs.
  execFileSync("git", ["init", "-q", join(home, "work")]);
  const write = (permission: object) =>
    writeFile(join(home, "work/opencode.json"), JSON.stringify({ permission }));
  await write({ bash: "ask" });
  const env = { ...FAST, TIDEWELL_GLOBAL_ENGINE_CONFIG: "1" };
  // The first engine starts normally, once. Later ones wait for a file named go, which keeps the
  // change of engines open for as long as the test needs.
  const program = await startProgram({ home, env, engineStarts: [{ times: 1 }, { waitsFor: "go" }] });
  const { newSession, prompt, answer, get, post } = engineOf(program);
  const sessions = [await newSession(), await newSession()];
  for (const session of sessions) await prompt(session, "/run sleep 600");
  // Both commands must be waiting for permission before the settings change. The second session's
  // request is picked, because the first session is stopped instead.
  const asked = await until(async () => {
    const requests = await get("/permission");
    return (
      requests.length === 2 && requests.find((one: { sessionID: string }) => one.sessionID === sessions[1])
    );
  });
  await write({ bash: "ask", edit: "ask" });
  let isSettled = false;
  // A request after the change of settings makes the program start another engine, and waits for
  // it. The flag is set on success and on failure, so that false later means still waiting.
  const settled = newSession().finally(() => {
    isSettled = true;
  });
  // The second engine has been started but is held, so what follows happens in the middle of the
  // change.
  await until(async () => (await program.engines()).length === 2);
  expect((await post(`/session/${sessions[0]}/abort`)).status).toBe(200);
  expect((await post(`/permission/${asked.id}/reply`, { reply: "reject" })).status).toBe(200);
  // A prompt has to wait, but is stopped all the same.
  const waiting = prompt(sessions[0] ?? "", "/slow 600000");
  // The round trip gives the prompt sent just before time to arrive ahead of the abort. The same
  // is done after the next prompt.
  await program.call("GET", "/health");
  expect((await post(`/session/${sessions[0]}/abort`)).status).toBe(200);
  const next = prompt(sessions[0] ?? "", "Hello");
  await program.call("GET", "/health");
  // The stop, the rejection and the second stop were all answered while the new engine was still
  // held.
  expect(isSettled).toBe(false);
  await writeFile(join(home, "engine/go"), "");
  await Promise.all([settled, waiting, next]);
  // The helper waits for the reply to the latest prompt, "Hello", so the stopped one before it
  // can't be mistaken for it. It shows that the session still works after two stops.
  expect((await answer(sessions[0] ?? "")).info).toMatchObject({ finish: "stop" });
});

test("with its workspace the agent's work ends, also in an engine that is on its way out", async () => {
  const program = await startProgram({ env: FAST });
  const { newSession, prompt, reload } = engineOf(program);
  // Ten minutes in milliseconds, far longer than the test can wait, so the turn won't end by
  // itself.
  await prompt(await newSession(), "/slow 600000");
  // The running turn keeps the old engine alive beside the new one. The removal has to reach that
  // old engine too, not just the current one.
  expect((await reload()).status).toBe(200);
  const [busy] = await program.engines();
  await program.call("DELETE", `/workspaces/${program.ids[0]}`, { as: "host" });
  // The old engine ends once it has no running turns.
  await until(() => !isAlive(busy?.pid ?? 0));
});

test("a folder that is open under two names works on when one of them is removed", async () => {
  const program = await startProgram({ env: FAST });
  const { newSession, prompt, answer } = engineOf(program);
  const link = join(program.home, "link");
  await symlink(join(program.home, "work"), link);
  const body = { folderPath: link };
  const { activeId } = (await program.call("POST", "/workspaces/local", { as: "host", body })).body;
  const session = await newSession();
  // The turn lasts long enough for the link to be removed while it runs.
  await prompt(session, "/slow 1500");
  await program.call("DELETE", `/workspaces/${activeId}`, { as: "host" });
  expect((await answer(session)).info).toMatchObject({ finish: "stop" });
  // Both names lead to one folder, and the engine keeps one part for it. Disposing of that part
  // for the removed name would break off the turn under the other.
  const disposed = (await program.engineCalls()).filter(({ path }) => path === "/instance/dispose");
  expect(disposed).toEqual([]);
});

test("a prompt that comes while its folder's part of the engine is rebuilt is carried out", async () => {
  const program = await startProgram();
  const { post, newSession, prompt, answer, reload } = engineOf(program);
  const session = await newSession();
  // The hold stretches the rebuilding by 300 ms, so that a prompt can be sent in the middle of it.
  await post("/__dev/hold", { path: "/instance/dispose", ms: 300 });
  // Not awaited, because the prompt has to arrive before the reload is done. The wait below makes
  // sure that the rebuilding has begun.
  const reloaded = reload();
  await until(async () => (await program.engineCalls()).some(({ path }) => path === "/instance/dispose"));
  expect((await prompt(session, "/slow 400")).status).toBe(204);
  expect((await answer(session)).info).toMatchObject({ finish: "stop" });
  expect((await reloaded).status).toBe(200);
  // An idle engine is rebuilt in place: there is one process, unlike after the reload of a busy
  // one.
  expect(await program.engines()).toHaveLength(1);
});

test.each([
  "config",
  // This route reads from every live engine, which is another way through the code.
  "session/status",
])(
  "an engine that was killed is replaced at the third failing call of %s, and events go on",
  async (path) => {
    const program = await startProgram({ env: FAST });
    const { get, newSession, prompt, answer } = engineOf(program);
    const [first] = await program.engines();
    // Opened before the engine is killed, so the same stream has to carry on with the events of
    // its replacement.
    const events = await program.events(program.ids[0] ?? "");
    process.kill(first?.pid ?? 0, "SIGKILL");
    // The three calls are sent together and all fail. They are the failures that bring about the
    // replacement.
    const calls = await Promise.all(
      [1, 2, 3].map(() => program.call("GET", `/workspace/${program.ids[0]}/opencode/${path}`)),
    );
    expect(calls.map(({ status }) => status)).toEqual([502, 502, 502]);
    // A failed call doesn't give an array, so the list of sessions shows that the new engine
    // answers.
    await until(async () => Array.isArray(await get("/session")));
    const session = await newSession();
    await prompt(session, "Hello again");
    await answer(session);
    // The list keeps engines that have ended: the killed one and a single replacement, although
    // three calls failed.
    expect(await program.engines()).toHaveLength(2);
    await until(() => events.some(({ properties }) => properties?.sessionID === session));
  },
);

test("no prompt is lost and no process left over, however often the engine is reloaded", async () => {
  const program = await startProgram({ env: FAST });
  const { newSession, prompt, answer, reload } = engineOf(program);
  const talk = async (slowMs: number) => {
    const session = await newSession();
    for (let turn = 0; turn < 5; turn += 1) {
      // Prompt and reload are sent together, so either may arrive first. Both must be accepted,
      // and the turn must finish before the next round.
      const [accepted, reloaded] = await Promise.all([prompt(session, `/slow ${slowMs}`), reload()]);
      expect([accepted.status, reloaded.status]).toEqual([204, 200]);
      expect((await answer(session)).info).toMatchObject({ finish: "stop" });
    }
  };
  // Three conversations of five turns make 15 reloads. Their turns last 0, 40 and 200 ms, so one
  // conversation's reload meets the turns of the others at different points.
  await Promise.all([0, 40, 200].map(talk));
  program.kill("SIGTERM");
  expect(await program.exit).toBe(0);
  // The list covers the engines of the whole run, so one that was replaced early and left behind
  // would show up here.
  expect((await program.engines()).filter(({ pid }) => isAlive(pid))).toEqual([]);
  expect(program.output.stderr).toBe("");
});
