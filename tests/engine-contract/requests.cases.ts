// Permissions and questions.
import { existsSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect } from "vitest";
import { until } from "../support/until.ts";
import { CAREFUL, type Cases, text } from "./contract.fixture.ts";

const QUESTIONS = [
  { question: "Which?", header: "Flower", options: [{ label: "Rose", description: "Red" }] },
];
const ASK = `/tool question ${JSON.stringify({ questions: QUESTIONS })}`;

export const REQUESTS: Cases = {
  async "a write asks for the other folder first, then with its diff; a no ends the turn"(scene) {
    const { engine, home } = scene;
    const filepath = join(home.path, "outside.md");
    await scene.begin("/write ../outside.md Tulips", CAREFUL);
    const first = await scene.hear("permission.asked");
    expect(first).toMatchObject({ permission: "external_directory", patterns: [`${home.path}/*`] });
    await scene.reply(first, "once");
    const second = await scene.hear("permission.asked", 1);
    const [{ messageID, callID }] = await scene.toolParts();
    expect(await engine.ask("GET", "/permission")).toEqual([second]);
    expect(second).toMatchObject({
      permission: "edit",
      patterns: [filepath.slice(1)],
      always: ["*"],
      metadata: { filepath, diff: expect.stringContaining(`+++ ${filepath}\n@@ -0,0 +1,1 @@\n+Tulips\n`) },
      tool: { messageID, callID },
    });
    expect(await engine.ask("GET", "/api/permission/request")).toMatchObject({ data: [] });

    await scene.reply(second, "reject");
    expect(await scene.hear("permission.replied", 1)).toMatchObject({
      requestID: second.id,
      reply: "reject",
    });
    await scene.hear("session.idle");
    const [, { info, parts }, ...more] = await scene.messages();
    expect([info.finish, info.error, more]).toEqual(["tool-calls", undefined, []]);
    const error = "The user rejected permission to use this specific tool call.";
    expect(parts[1].state).toMatchObject({ status: "error", error });
    expect((await scene.reply(second, "once")).status).toBe(404);
  },

  async "a line asks for its simple commands, and 'always' holds in the whole folder until a dispose"(scene) {
    const { engine } = scene;
    const command = "printf a && echo b";
    await scene.begin(`/run ${command}`, CAREFUL);
    const asked = await scene.hear("permission.asked");
    const shape = { patterns: ["printf a", "echo b"], always: ["printf *", "echo *"], metadata: { command } };
    expect(asked).toMatchObject({ permission: "bash", ...shape });
    await scene.reply(asked, "always");
    await scene.hear("session.idle");
    const { id } = await engine.ask("POST", "/session", { title: "Another" });
    const { parts } = await engine.ask("POST", `/session/${id}/message`, {
      ...text("/run printf c"),
      ...CAREFUL,
    });
    expect(parts[1].text).toBe("The tool answered: c");

    await engine.ask("POST", "/instance/dispose");
    await scene.begin("/run printf d", CAREFUL);
    await scene.reply(await scene.hear("permission.asked", 1), "reject");
  },

  async "a request outlives a stop and its conversation, and a late yes still writes"(scene) {
    const { engine, session } = scene;
    await scene.begin("/write late.md x", CAREFUL);
    const asked = await scene.hear("permission.asked");
    await engine.ask("POST", `${session}/abort`);
    expect(await scene.toolParts()).toMatchObject([
      { state: { status: "error", error: "Tool execution aborted" } },
    ]);
    await engine.ask("DELETE", session);
    expect(await engine.ask("GET", "/permission")).toEqual([asked]);
    await scene.reply(asked, "once");
    await until(() => existsSync(join(scene.folder, "late.md")));
  },

  async "deleting a conversation doesn't end its turn"(scene) {
    await scene.begin("/write never.md x", CAREFUL);
    const asked = await scene.hear("permission.asked");
    await scene.engine.ask("DELETE", scene.session);
    expect(await scene.status()).toEqual({ type: "busy" });
    await scene.engine.ask("POST", `${scene.session}/abort`);
    await scene.reply(asked, "reject");
  },

  async "the list fails while a search waits, but its event is whole and a reply works"(scene) {
    await scene.begin('/tool glob {"pattern":"*.none"}', CAREFUL);
    const asked = await scene.hear("permission.asked");
    expect(asked).toMatchObject({ permission: "glob", patterns: ["*.none"] });
    expect((await scene.engine.call("GET", "/permission")).status).toBe(400);
    expect((await scene.reply(asked, "reject")).body).toBe(true);
    expect(await scene.engine.ask("GET", "/permission")).toEqual([]);
  },

  async "a text in UTF-16 is refused as a program, but not before the rules have allowed to read it"(scene) {
    const path = join(scene.folder, "utf16.txt");
    await writeFile(path, "\ufeffTulips", "utf16le");
    await scene.say(`/read ${path}`);
    await scene.begin(`/read ${path}`, CAREFUL);
    await scene.reply(await scene.hear("permission.asked"), "reject");
    await scene.hear("session.idle", 1);
    expect((await scene.toolParts()).map(({ state }) => state.error)).toEqual([
      `Cannot read binary file: ${path}`,
      expect.stringMatching(/^The user rejected permission/),
    ]);
  },

  async "a rule that denies fails the tool, and the turn goes on"(scene) {
    const { parts } = await scene.say("/run forbidden now");
    expect(parts[1].text).toContain("The user has specified a rule which prevents you");
  },

  async "a question is answered with lists of labels, which may be empty, or dismissed"(scene) {
    const { engine } = scene;
    await scene.begin(`${ASK}\n${ASK}\n${ASK}`);
    const asked = await scene.hear("question.asked");
    expect(await engine.ask("GET", "/question")).toMatchObject([{ id: asked.id, questions: QUESTIONS }]);
    await engine.ask("POST", `/question/${asked.id}/reply`, { answers: [["Rose"]] });
    expect(await scene.hear("question.replied")).toMatchObject({ requestID: asked.id });
    const second = await scene.hear("question.asked", 1);
    await engine.ask("POST", `/question/${second.id}/reply`, { answers: [[]] });
    const again = await scene.hear("question.asked", 2);
    await engine.ask("POST", `/question/${again.id}/reject`);
    expect(await scene.hear("question.rejected")).toMatchObject({ requestID: again.id });
    await scene.hear("session.idle");
    expect((await scene.toolParts()).map(({ state }) => state)).toMatchObject([
      { status: "completed", output: expect.stringContaining('"Which?"="Rose"') },
      { status: "completed", output: expect.stringContaining('"Which?"="Unanswered"') },
      { status: "error", error: "The user dismissed this question" },
    ]);
  },

  async "an agent of the configuration isn't offered questions"(scene) {
    const tools = async (agent: string) => (await scene.say("/tools", { agent })).parts[1].text.split("\n");
    expect(await tools("build")).toContain("question");
    expect(await tools("careful")).not.toContain("question");
  },

  async "a dispose ends the folder's turns and streams, and drops its requests without a word"(scene) {
    const { engine } = scene;
    const { events, ended } = await engine.listen("/event");
    await scene.begin("/write never.md x", CAREFUL);
    await scene.hear("permission.asked");
    await engine.ask("POST", "/instance/dispose");
    await ended;
    expect([events[0]?.type, events.at(-1)?.type]).toEqual(["server.connected", "server.instance.disposed"]);
    expect(events.map(({ type }) => type)).not.toContain("permission.replied");
    await until(async () => (await scene.messages())[1].info.error?.name === "MessageAbortedError");
    expect(await engine.ask("GET", "/permission")).toEqual([]);
  },
};
