// Conversations and their turns.
import { execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { PNG } from "pngjs";
import { expect } from "vitest";
import { folderOfSession } from "../../apps/server/engine/calls/session-folder.ts";
import { OPENCODE_VERSION } from "../../apps/server/platform/model/versions.ts";
import { AUTHORIZATION } from "../support/engine.ts";
import { until } from "../support/until.ts";
import { type Cases, text } from "./contract.fixture.ts";

/**
 * The answer's info holds these two fields at its top level, the user's message under `model`. A
 * command takes them as one text instead, "scripted/demo".
 */
const MODEL = { providerID: "scripted", modelID: "demo" };
const typesOf = (parts: { type: string }[]) => parts.map(({ type }) => type);

/**
 * The cases compare what the routes give back with the events that the scene has heard. `say`
 * waits for the answer; `begin` is for turns that have to be watched or disturbed on their way,
 * and is followed by `hear` or `until`.
 */
export const TURNS: Cases = {
  async "an answer names its prompt and its model, and the turn goes from busy to idle"(scene) {
    const { info, parts } = await scene.say("/say Hello", {
      model: MODEL,
      variant: "high",
      messageID: "msg_0",
    });
    expect(info).toMatchObject({
      ...MODEL,
      role: "assistant",
      parentID: "msg_0",
      agent: "build",
      finish: "stop",
    });
    expect(info.time.completed).toBeGreaterThanOrEqual(info.time.created);
    // Other cases rely on this order when they read the text of an answer from `parts[1]`.
    expect(typesOf(parts)).toEqual(["step-start", "text", "step-finish"]);
    const [user] = await scene.messages();
    expect(user.info).toMatchObject({ role: "user", agent: "build", model: { ...MODEL, variant: "high" } });
    // The answer may arrive before the last events do, so the statuses are read after
    // "session.idle".
    await scene.hear("session.idle");
    const statuses = scene.heard("session.status").map(({ status }) => status.type);
    // A status may be told more than once. The set drops repeats and keeps the order of first
    // appearance, so busy, busy, idle passes, and idle before busy doesn't.
    expect([...new Set(statuses)]).toEqual(["busy", "idle"]);
    expect(scene.heard("message.updated").map((event) => event.info)).toContainEqual(info);
    // An idle conversation has no entry among the statuses, rather than one that says "idle".
    expect(await scene.status()).toBeUndefined();
  },

  async "a message keeps the id that its sender gives, and its place comes from the engine's clock alone"(
    scene,
  ) {
    const { engine, session, id } = scene;
    // The engine refuses ids without "msg_", as the last case shows. The conversation's id at the
    // end lets the case tell its own messages from the answers.
    const own = (beginning: string) => `msg_${beginning}${id}`;
    // Sorted as text, the ids would come as "00", "ZZ", "zz". They are sent as "zz", "00", "ZZ",
    // so a list that went by the id would show the wrong order.
    const first = await scene.say("/say One", { messageID: own("zz") });
    const second = await scene.say("/run echo Two", { messageID: own("00") });
    const third = await engine.ask("POST", `${session}/command`, {
      ...{ command: "greet", arguments: "Ada", messageID: own("ZZ") },
    });
    expect([first, second, third].map(({ info }) => info.parentID)).toEqual(["zz", "00", "ZZ"].map(own));
    const messages = await scene.messages();
    const ids = messages.map(({ info }) => info.id);
    expect(ids.filter((one) => one.endsWith(id))).toEqual(["zz", "00", "ZZ"].map(own));
    expect(scene.heard("message.updated").map(({ info }) => info.id)).toContain(own("zz"));
    expect(await engine.ask("GET", `${session}/message/${own("zz")}`)).toEqual(messages[0]);
    expect((await engine.call("GET", `${session}/message/${own("none")}`)).status).toBe(404);
  },

  async "text is stored empty, comes as deltas, and is stored as far as it got when it is stopped"(scene) {
    await scene.begin("/talk 60000");
    // Index 1 is the second delta, so the text already has at least two pieces when it is stopped.
    const { partID } = await scene.hear("message.part.delta", 1);
    const stored = async () => (await scene.messages())[1];
    // Whoever reads the messages during a turn finds no text yet; the words so far are in the
    // deltas alone.
    expect((await stored()).parts[1]).toMatchObject({
      id: partID,
      text: "",
      time: { start: expect.any(Number) },
    });
    expect(await scene.status()).toEqual({ type: "busy" });
    await scene.engine.ask("POST", `${scene.session}/abort`);
    const updates = () => scene.heard("message.part.updated").filter(({ part }) => part.id === partID);
    // The first update announces the empty part, the second stores its text. The deltas are
    // counted after that, because more of them can come between the request to stop and the stop.
    await until(() => updates().length > 1);
    const deltas = scene.heard("message.part.delta");
    const whole = deltas.map(({ delta }) => delta).join("");
    const { info, parts } = await stored();
    expect(deltas[0]).toMatchObject({ messageID: info.id, field: "text" });
    // The joined deltas must equal the stored text exactly: nothing that was sent may be lost by
    // stopping.
    expect(updates().map(({ part }) => part.text)).toEqual(["", whole]);
    expect(parts[1]).toMatchObject({ text: whole, time: { end: expect.any(Number) } });
    expect(info.error).toEqual({ name: "MessageAbortedError", data: { message: "Aborted" } });
  },

  async "each step is a message, and tools work without a question"(scene) {
    await scene.say("/write new/a.md Tulips\n/run cat new/a.md; exit 3\n/cut The end");
    const finishes = (await scene.messages()).map(({ info }) => info.finish);
    // The first entry is the prompt, which has no finish. Each tool call ends its own message, and
    // "/cut" ends the last one with "length".
    expect(finishes).toEqual([undefined, "tool-calls", "tool-calls", "length"]);
    // A command that exits with 3 still counts as completed; the code is found in the metadata.
    expect(await scene.toolParts()).toMatchObject([
      { tool: "write", state: { status: "completed", input: { filePath: "new/a.md", content: "Tulips" } } },
      { tool: "bash", state: { status: "completed", output: "Tulips", metadata: { exit: 3 } } },
    ]);
    expect(await readFile(join(scene.folder, "new/a.md"), "utf8")).toBe("Tulips");
  },

  async "messages that come during a turn are stored at once and answered together"(scene) {
    // The command keeps the turn open until the file "go" exists, which leaves time to send more.
    await scene.begin("/run until [ -e go ]; do sleep 0.05; done");
    await until(async () => (await scene.toolParts()).length > 0);
    for (const [index, words] of ["/say Two", "/say Three"].entries()) {
      await scene.begin(words);
      // The prompt and the first answer make two messages, so the next ones bring the count to 3
      // and then 4. Waiting for each fixes their order.
      await until(async () => (await scene.messages()).length === 3 + index);
    }
    await scene.home.put({ "work/go": "" });
    await scene.hear("session.idle");
    const messages = await scene.messages();
    expect(messages.map(({ info }) => info.role)).toEqual(["user", "assistant", "user", "user", "assistant"]);
    // The single answer to both prompts names the later one as its parent.
    expect(messages[4].info.parentID).toBe(messages[3].info.id);
  },

  async "an unknown model leaves no answer, a broken picture not even the prompt"(scene) {
    const model = { providerID: "none", modelID: "such" };
    // The type claims a picture, but the engine can't decode this one, and it fails while the
    // user's message is being made. That is why nothing at all is stored.
    const url = `data:image/svg+xml;base64,${btoa("<svg/>")}`;
    await scene.begin("", { parts: [{ type: "file", mime: "image/svg+xml", url }] });
    expect((await scene.hear("session.error")).error.data.message).toMatch(
      /^ImageDecodeError[\s\S]*\bcreateUserMessage\b/,
    );
    expect(await scene.messages()).toEqual([]);
    const refused = await scene.engine.call("POST", `${scene.session}/message`, { ...text("x"), model });
    expect(refused).toMatchObject({ status: 500, body: { name: "UnknownError" } });
    // Index 1, as the error of the picture was the first. This one comes after the prompt has been
    // stored, so the user's message remains, without an answer.
    expect((await scene.hear("session.error", 1)).error).toEqual({
      name: "UnknownError",
      data: { message: expect.stringMatching(/^Model not found: none\/such/) },
    });
    expect((await scene.messages()).map(({ info }) => info.role)).toEqual(["user"]);
  },

  async "a refusal of the model stands on the answer; one that is overloaded is asked again"(scene) {
    const { info } = await scene.say("/fail 401");
    // Not retryable, so the turn ends and `say` returns with the error on the answer.
    expect(info.error).toMatchObject({ name: "APIError", data: { statusCode: 401, isRetryable: false } });
    // Started with `begin`, since the engine goes on trying and the case needs to see just the
    // first "retry".
    await scene.begin("/fail 429");
    const retry = await until(() =>
      scene.heard("session.status").find(({ status }) => status.type === "retry"),
    );
    const message = "The scripted model refuses with 429";
    expect(retry.status).toEqual({ type: "retry", attempt: 1, message, next: expect.any(Number) });
  },

  async "a picture of at most 2000 pixels stays as it is, behind words that only the model gets"(scene) {
    // 2000 is the largest width that is left alone, so this picture is right at the limit. An
    // unchanged data url shows that it was not encoded anew.
    const png = PNG.sync.write(new PNG({ width: 2000, height: 1 })).toString("base64");
    const words = { type: "text", synthetic: true, text: "It lies elsewhere" };
    const picture = { type: "file", mime: "image/png", url: `data:image/png;base64,${png}` };
    await scene.say("", { parts: [words, picture] });
    // Matching an array also checks its length, so the engine may not add a part of its own, and
    // the words must stay before the picture.
    expect((await scene.messages())[0].parts).toMatchObject([words, picture]);
  },

  async "an attached text is read into the prompt, any other file is taken in as it is"(scene) {
    await scene.home.put({ "work/a.txt": "Roses", "work/a.pdf": "%PDF" });
    const file = (name: string, mime: string) => ({
      type: "file",
      mime,
      url: pathToFileURL(join(scene.folder, name)).href,
    });
    const note = (words: string) => ({ type: "text", synthetic: true, text: expect.stringContaining(words) });
    const attached = [file("a.txt", "text/plain"), file("a.pdf", "application/pdf")];
    // With `noReply` no turn starts, and what comes back is the stored user message, not an
    // answer.
    const { parts } = await scene.say("", { parts: attached, noReply: true });
    // The text file becomes three parts: a note of the reading, the content, and the file with its
    // own url. The PDF becomes a note and a file whose url holds the content itself.
    expect(parts).toMatchObject([
      note(`Called the Read tool with the following input: {"filePath":"${scene.folder}/a.txt"}`),
      note("Roses"),
      attached[0],
      note("a.pdf"),
      { type: "file", url: `data:application/pdf;base64,${btoa("%PDF")}` },
    ]);
  },

  async "commands and skills are listed, and a command takes its model as a text"(scene) {
    const { engine, session } = scene;
    expect(await engine.ask("GET", "/command")).toEqual(
      expect.arrayContaining([
        expect.objectContaining({ name: "init", source: "command" }),
        expect.objectContaining({ name: "greet", source: "command", description: "Greets" }),
        expect.objectContaining({ name: "pruning", source: "skill" }),
      ]),
    );
    // `body` is spread last, so that a call below can put another command in place of "greet".
    const run = (body: object) => engine.call("POST", `${session}/command`, { command: "greet", ...body });
    // The same model is fine as an object for a message, but a command refuses it. `arguments` is
    // required too, even if it is empty.
    expect((await run({ arguments: "", model: MODEL })).status).toBe(400);
    expect((await run({})).status).toBe(400);
    expect((await run({ arguments: "", command: "unknown" })).status).toBe(500);
    // Only the event gives the reason.
    expect(await run({ arguments: "", model: "none/such" })).toMatchObject({
      status: 500,
      body: { data: { message: expect.stringMatching(/^Unexpected server error/) } },
    });
    // Index 1, because the unknown command above has already caused an error event.
    const { error } = await scene.hear("session.error", 1);
    expect(error.data.message).toMatch(/^Model not found: none\/such/);
    const { body } = await run({ arguments: "Ada", model: "scripted/demo" });
    expect(body.parts[1].text).toContain("You wrote: Greet Ada.");
  },

  async "older messages come with `before`, for as long as there is a cursor"(scene) {
    // `noReply` keeps answers out, so the conversation is just these three messages and the pages
    // are easy to predict.
    for (const words of ["a", "b", "c"]) await scene.say(words, { noReply: true });
    const page = async (query: string) => {
      const { body, headers } = await scene.engine.call("GET", `${scene.session}/message?limit=2${query}`);
      return [
        body.map(({ parts }: ReturnType<typeof text>) => parts[0]?.text).join(""),
        headers.get("x-next-cursor"),
      ];
    };
    // Two of the three fit: the newest ones, with the older first, and a cursor for the rest. "a"
    // is then the last page and brings no cursor.
    const [newest, cursor] = await page("");
    expect(newest).toBe("bc");
    expect(await page(`&before=${cursor}`)).toEqual(["a", null]);
    // `cursor` as a parameter has no effect: it gives the newest page again instead of an error.
    expect(await page(`&cursor=${cursor}`)).toEqual(["bc", cursor]);
  },

  async "a folder lists its hundred newest conversations, also those of a former repository"(scene) {
    const { engine, home } = scene;
    await home.put({ "many/a": "" });
    const place = scene.scope("many");
    const begin = async (title: string) => (await engine.ask("POST", `/session${place}`, { title })).id;
    const newRepository = async () => {
      await rm(join(home.path, "many/.git"), { recursive: true, force: true });
      // Name and address are given here so that the commit doesn't depend on the git settings of
      // the machine. The random message below gives it another hash than the commit of the former
      // repository, even within the same second.
      const commit = ["-c", "user.name=A", "-c", "user.email=a@b.example", "commit", "-q", "--allow-empty"];
      for (const args of [
        ["init", "-q"],
        [...commit, "-m", randomUUID()],
      ])
        execFileSync("git", args, { cwd: join(home.path, "many") });
      // Makes the engine let go of what it knows of the folder, so that it meets the new
      // repository on the next call.
      await engine.ask("POST", `/instance/dispose${place}`);
    };
    await newRepository();
    // From 0 to 100 these are 101 conversations, one more than the list shows. "Last" makes 102,
    // and it belongs to the new repository.
    for (let index = 0; index <= 100; index++) await begin(`Number ${index}.`);
    await newRepository();
    const last = await begin("Last");

    const list = `/experimental/session${place}`;
    const newest = await engine.ask("GET", list);
    expect([newest.length, newest[0].id, newest[0].directory]).toEqual([100, last, join(home.path, "many")]);
    // The search ignores case, and the full stop matters: without it, "number 7" would also find
    // "Number 70." to "Number 79.".
    expect(await engine.ask("GET", `${list}&search=number 7.`)).toMatchObject([{ title: "Number 7." }]);
    await engine.ask("PATCH", `/session/${last}`, { time: { archived: 5 } });
    // 102 less the one just archived. That it is more than one proves that those of the former
    // repository are counted.
    expect(await engine.ask("GET", `${list}&limit=200`)).toHaveLength(101);
    // Here, unlike in "/session", these two don't widen the list.
    const wider = "&scope=project&path=";
    // With archived ones the list is back at 102. If `scope` or `path` had widened it, the scene's
    // own conversation would be in it too.
    expect(await engine.ask("GET", `${list}&limit=200&archived=true${wider}`)).toHaveLength(102);
    // Without a folder in the query, whatever the header says, it has those of all folders.
    const headers = { "x-opencode-directory": join(home.path, "many") };
    const { body } = await engine.call("GET", "/experimental/session?limit=1000", undefined, headers);
    // The scene's conversation lies in another folder than the one in the header, so finding it
    // shows that the header doesn't narrow the list.
    expect(body.map(({ id }: { id: string }) => id)).toContain(scene.id);
  },

  async "a conversation is found by its id in a list that loads no folder"({ engine, home, folder }) {
    await home.put({ "elsewhere/a": "" });
    const { id } = await engine.ask("POST", `/session?directory=${join(home.path, "elsewhere")}`, {});
    const asked: string[] = [];
    // The header names the scene's folder, not "elsewhere", so the right folder can only come from
    // the conversation that was found.
    const headers = new Map([
      ["authorization", AUTHORIZATION.Authorization],
      ["x-opencode-directory", folder],
    ]);
    const found = await folderOfSession(id, { url: engine.url, headers }, async ({ url }) => {
      asked.push(new URL(url).pathname);
      // As if a hundred others had come since.
      if (asked.length === 1) return Response.json([]);
      return fetch(url, { headers: Object.fromEntries(headers) });
    });
    // The paths prove that two requests were enough.
    expect([found, asked]).toEqual([join(home.path, "elsewhere"), ["/session", "/api/session"]]);
  },

  async "a conversation is renamed and deleted, and can be stopped after that"(scene) {
    const { engine, session } = scene;
    await engine.ask("PATCH", session, { title: "Other", time: { archived: 5 } });
    expect(await engine.ask("GET", session)).toMatchObject({ title: "Other", time: { archived: 5 } });
    await until(() => scene.heard("session.updated").some(({ info }) => info.title === "Other"));
    await scene.begin("/run sleep 600");
    // There may be no tool part yet, hence the `?.`. Deleting has to meet a command that really
    // runs.
    await until(async () => (await scene.toolParts())[0]?.state.status === "running");
    expect(await engine.ask("DELETE", session)).toBe(true);
    expect((await scene.hear("session.deleted")).info.id).toBe(scene.id);
    expect(await engine.call("GET", session)).toMatchObject({
      status: 404,
      body: { name: "NotFoundError", data: { message: `Session not found: ${scene.id}` } },
    });
    // Stopping a conversation that is gone must not fail, and no busy status may be left behind by
    // the command that was running.
    await engine.ask("POST", `${session}/abort`);
    expect(await scene.status()).toBeUndefined();
  },

  async "calls need the credentials, and writes must say that they are JSON"({ engine, session }) {
    // A bare `fetch` sends no credentials; `engine.ask` in the next line does.
    expect((await fetch(`${engine.url}/global/health`)).status).toBe(401);
    expect(await engine.ask("GET", "/global/health")).toEqual({ healthy: true, version: OPENCODE_VERSION });
    const prompt = (body: unknown) => engine.call("POST", `${session}/prompt_async`, body);
    // The prompt is the same but is handed over as a string. Its text is JSON, so the 415 is about
    // the declared type and not the content.
    expect((await prompt(JSON.stringify(text("x")))).status).toBe(415);
    // The first body has no parts, the second an id without the "msg_" at its beginning. The
    // message is left open, as its wording doesn't matter here.
    for (const body of [{}, { ...text("x"), messageID: "mine" }]) {
      const refusal = { name: "BadRequest", data: { message: expect.any(String) } };
      expect(await prompt(body)).toMatchObject({ status: 400, body: refusal });
    }
  },
};
