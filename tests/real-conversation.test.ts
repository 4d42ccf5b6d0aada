// Tests conversations on the page with the real engine, which streams some parts, stores others late, drops or repeats
// messages, and doesn't report everything.
import { mkdir, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import Database from "libsql";
import { expect, test } from "vitest";
import { MODEL, PROVIDER } from "../tools/scripted-model/model.mjs";
import { type BrowserPage, openPage } from "./support/browser.ts";
import { ask, click, isReady, shows, startClock } from "./support/page.ts";
import { type RunningProgram, startProgram } from "./support/program.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

// All journeys share one program, one home folder and one page, so whatever a journey changes in
// the page lasts into the next ones until a reload. `silence` replaces `fetch` there, for example,
// and has to let held requests go before it ends, or later requests to abort would wait too.
test("a day of conversations", async () => {
  const home = await temporaryFolder();
  const commands = join(home, "work/.opencode/commands/from-a-plugin");
  await mkdir(commands, { recursive: true });
  // The command goes by the name in its front matter, not by that of its file: `droppedMessages`
  // sends "/weekly May" and gets "Report on May".
  await writeFile(join(commands, "report.md"), "---\nname: weekly\n---\nReport on $ARGUMENTS");
  const { env } = await useRealEngine();
  const program = await startProgram({
    home,
    env: { ...withSmallModel(env), TIDEWELL_WEB_ROOT: resolve("apps/page/dist") },
  });
  const page = await openPage(program.url);
  await isReady(page);
  for (const journey of [
    streaming,
    silence,
    quickSuccession,
    droppedMessages,
    oddEnds,
    longConversation,
    longOutput,
    repeatedSteps,
    smallModel,
  ]) {
    await journey(page, program);
    // An empty conversation between the journeys lets each compare everything that `.prompt` or
    // `.stopped` matches, without finding what an earlier one has left.
    await click(page, "New conversation");
  }
});

/** Adds a model that takes less than any request of the agent has. */
function withSmallModel(env: Record<string, string>) {
  const config = JSON.parse(env.OPENCODE_CONFIG_CONTENT ?? "");
  const { models } = config.provider[PROVIDER];
  models.small = { ...models[MODEL], limit: { context: 100, output: 10 } };
  return { ...env, OPENCODE_CONFIG_CONTENT: JSON.stringify({ ...config, model: `${PROVIDER}/${MODEL}` }) };
}

const texts = async (page: BrowserPage, selector: string): Promise<string[]> =>
  Object(
    await page.evaluate(`[...document.querySelectorAll("${selector}")].map((one) => one.textContent.trim())`),
  );
const answer = async (page: BrowserPage) => (await texts(page, ".answer .text")).join("");
/**
 * This holds before any work has begun as well, so a caller first waits for something that the
 * work itself brings to the page.
 */
const rests = (page: BrowserPage) =>
  until("nobody works", async () => (await texts(page, ".working")).length === 0);
const draft = (page: BrowserPage) => page.evaluate(`document.querySelector(".composer textarea").value`);
const openId = async (page: BrowserPage) =>
  String(await page.evaluate("__tidewellControl.context().conversationId"));
const open = (page: BrowserPage, id: string) =>
  page.evaluate(`void __tidewellControl.execute("conversation.open", { id: "${id}" })`);
const mount = ({ ids }: RunningProgram) => `/workspace/${ids[0]}/opencode`;

async function streaming(page: BrowserPage, program: RunningProgram) {
  await ask(page, "/talk 600000");
  await shows(page, "Word after word. Word after word.");
  // In "Word after word." the offsets 5 to 10 enclose "after". The selection hangs on the text
  // node itself, so it would be lost if the page replaced that node with each new piece instead of
  // extending it.
  await page.evaluate(`{
    const words = document.createTreeWalker(document.querySelector(".answer .text"), NodeFilter.SHOW_TEXT).nextNode();
    getSelection().setBaseAndExtent(words, 5, words, 10);
  }`);
  const { length } = await answer(page);
  await until("more has come", async () => (await answer(page)).length > length + 100);
  expect(await page.evaluate("String(getSelection())")).toBe("after");
  expect((await texts(page, "[role=log] p"))[0]).toMatch(/^The agent: Word after word\./);

  // The id has to be read first, as "New conversation" changes which one is open. Text longer than
  // `before` shows that the page has the beginning and also what came while it looked elsewhere.
  const id = await openId(page);
  const before = await answer(page);
  await click(page, "New conversation");
  await open(page, id);
  await until("it goes on from its beginning", async () => (await answer(page)).length > before.length);
  await page.reload();
  await isReady(page);
  await ask(page, "And then?");
  const stored = async () => (await program.call("GET", `${mount(program)}/session/${id}/message`)).body;
  // Three messages are the first question, the answer still under way and "And then?". Stopping
  // before the engine has the third would leave nothing to be marked as not answered.
  await until("it waits in the engine", async () => (await stored()).length === 3);
  await click(page, "Stop");
  await shows(page, "Stopped");
  await shows(page, "Not answered.");
  // Index 1 is the interrupted answer as the engine stored it. The page must come to the same text
  // after the reload and the stop; `trim` matches what `texts` does to the page's side.
  const whole = (await stored())[1].parts.find(({ type }: { type: string }) => type === "text").text;
  await until("nothing is lost", async () => (await answer(page)) === whole.trim());
}

/** Whoever asks a silent model again, and turns to another conversation meanwhile, has nothing begun there. */
async function silence(page: BrowserPage, program: RunningProgram) {
  await ask(page, "/slow 600000");
  await until("the agent works", () => page.evaluate("__tidewellControl.snapshot().isWorking"));
  const id = await openId(page);
  const conversations = async () => (await program.call("GET", `${mount(program)}/session`)).body.length;
  const count = await conversations();
  // After three real seconds the page believes that sixty have passed, so the notice about the
  // silence comes soon. Requests that end in "abort" wait for `letGo`, which is on `globalThis`
  // because the other names end with the block and a later `evaluate` has to reach it.
  await page.evaluate(`{
    // Each second counts for twenty.
    const now = performance.now.bind(performance);
    const start = now();
    performance.now = () => start + 20 * (now() - start);
    const { fetch } = globalThis;
    const way = new Promise((resolve) => { globalThis.letGo = resolve; });
    globalThis.fetch = async (url, options) => {
      if (/abort$/.test(url)) await way;
      return fetch(url, options);
    };
  }`);
  await shows(page, "Nothing has come from the model");
  // With the usual clock the silence would be over at the next look.
  await click(page, "Try again");
  await startClock(page);
  // The held request keeps "Try again" halfway, between stopping the agent and asking again.
  // Leaving now and letting go afterwards is the moment at which a message could land in the wrong
  // conversation; the count of sessions at the end would show a new one.
  await click(page, "New conversation");
  await page.evaluate("letGo()");
  await until("the agent has stopped", async () => (await texts(page, ".sidebar .working-dot")).length === 0);
  await open(page, id);
  await click(page, "Try again");
  await shows(page, "You wrote: Continue");
  expect(await conversations()).toBe(count);
}

async function quickSuccession(page: BrowserPage) {
  // Two equal messages in a row would become one if the page told messages apart by their text.
  const sent = ["/say Ready", "Yes", "Yes", ...Array.from({ length: 10 }, (_, index) => `Number ${index}`)];
  for (const [index, text] of sent.entries()) {
    await ask(page, text);
    // An empty draft means the message is taken, not answered, so the next can go out while the
    // agent still works on earlier ones.
    await until("it is shown", async () => (await draft(page)) === "");
    expect(await texts(page, ".prompt")).toEqual(sent.slice(0, index + 1));
  }
  await shows(page, "You wrote: Number 9");
  await rests(page);
  expect(await texts(page, ".prompt")).toEqual(sent);
  expect(await texts(page, ".stopped")).toEqual([]);
}

async function droppedMessages(page: BrowserPage, program: RunningProgram) {
  await page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(["No picture"], "broken.png", { type: "image/png" }));
    document.querySelector(".composer textarea").dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }));
  }`);
  await ask(page, "What is this?");
  await shows(page, "An attached picture can't be read.");
  expect([await draft(page), await texts(page, ".attachments .title")]).toEqual([
    "What is this?",
    ["broken.png"],
  ]);
  await page.evaluate(`document.querySelector(".attachments button").click()`);
  await page.press("Enter");
  await shows(page, "You wrote: What is this?");
  await ask(page, "/weekly May");
  await shows(page, "You wrote: Report on May");
  await rests(page);

  const body = {
    parts: [{ type: "text", text: "Anybody?" }],
    model: { providerID: "gone", modelID: "gone" },
  };
  await program.call("POST", `${mount(program)}/session/${await openId(page)}/prompt_async`, { body });
  await shows(page, "This model is gone.");
}

async function oddEnds(page: BrowserPage) {
  await ask(page, "/odd Once is enough");
  await shows(page, "Once is enough");
  await rests(page);
  // `answer` joins all text, so a repeated part would give "Once is enoughOnce is enough" and
  // fail.
  expect([await answer(page), await texts(page, ".stopped")]).toEqual(["Once is enough", []]);
  await ask(page, "/run exit 3\n/run true\n/cut Half of it");
  await shows(page, "was cut off");
  expect(await texts(page, ".step .unseen")).toEqual(["failed", "done"]);
  await ask(page, "/read ../outside.txt");
  await click(page, "Reject");
  await shows(page, "The agent has stopped at your no.");
  await ask(page, "/fail 429");
  await shows(page, "The scripted model refuses with 429. Trying again");
  await click(page, "Stop");
  await shows(page, "Stopped");
  await rests(page);
  await ask(page, "/overflow");
  await shows(page, "There is room again.");
  expect((await texts(page, ".prompt")).slice(-2)).toEqual(["/fail 429", "/overflow"]);
  // One entry each from `/cut`, the Stop during the retries and `/overflow`. The rejected
  // permission is told elsewhere and isn't in this list.
  expect(await texts(page, ".stopped")).toEqual([
    "The answer became too long and was cut off.",
    "Stopped",
    expect.stringContaining("summary"),
  ]);
  const task = { description: "Look", prompt: "/odd All is well", subagent_type: "general" };
  await ask(page, `/tool task ${JSON.stringify(task)}`);
  await shows(page, "The tool answered: All is well");
}

async function longConversation(page: BrowserPage, program: RunningProgram) {
  const sessions = `${mount(program)}/session`;
  const { body: session } = await program.call("POST", sessions, { body: { title: "Long" } });
  const sent = Array.from({ length: 80 }, (_, index) => `Number ${index}`);
  for (const text of sent) {
    const body = { parts: [{ type: "text", text }], noReply: true };
    await program.call("POST", `${sessions}/${session.id}/message`, { body });
  }
  await open(page, session.id);
  await shows(page, "Number 79");
  // A single click has to bring all the rest, and the comparison finds a gap, a double or a wrong
  // order where the two portions meet.
  await page.evaluate(`document.querySelector(".earlier").click()`);
  await until("there are no earlier ones", async () => (await texts(page, ".earlier")).length === 0);
  expect(await texts(page, ".prompt")).toEqual(sent);
}

/** The engine stores the whole output so far with each line, which would fill the disk in time. */
async function longOutput(page: BrowserPage, program: RunningProgram) {
  await ask(page, "/run for i in $(seq 200); do echo line $i; sleep 0.001; done\nBuilt");
  await shows(page, "Built");
  await rests(page);
  const id = await openId(page);
  // The engine has this file open too. The timeout lets a query wait up to five seconds for a lock
  // instead of failing at once.
  const engineFile = new Database(join(program.home, "data/opencode/opencode.db"), { timeout: 5_000 });
  const events = engineFile.prepare(
    "SELECT type FROM event WHERE aggregate_id = ? AND type LIKE 'message.%'",
  );
  await until("only the conversation itself stays stored", () => events.all(id).length === 0);
  engineFile.close();
  // The last line is still in the stored message, so what was removed are the events, not the
  // output they led to.
  const { body } = await program.call("GET", `${mount(program)}/session/${id}/message`);
  expect(JSON.stringify(body)).toContain("line 200");
}

async function repeatedSteps(page: BrowserPage) {
  await ask(page, "/read gone.md\n".repeat(70));
  await shows(page, "The agent has repeated the same steps without getting on, and was stopped.");
  await rests(page);
  await ask(page, "Something else");
  await shows(page, "You wrote: Something else");
}

/** After each answer the engine sums up, and asks again, as that is still too long. */
async function smallModel(page: BrowserPage, program: RunningProgram) {
  const sessions = `${mount(program)}/session`;
  const { id } = (await program.call("POST", sessions, { body: { title: "Small" } })).body;
  const model = { providerID: PROVIDER, modelID: "small" };
  // Sent directly, since the request has to name the small model. The page opens the conversation
  // only afterwards, so it must find the reason in what is stored.
  await program.call("POST", `${sessions}/${id}/message`, {
    body: { parts: [{ type: "text", text: "Hello" }], model },
  });
  await open(page, id);
  await shows(page, "the model takes too little text at once");
}
