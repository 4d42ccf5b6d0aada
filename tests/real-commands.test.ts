// Tests commands, skills and an MCP server's prompts in the real engine. Only their own author's text may start
// programs, and text that people paste behind them must arrive unchanged.
import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { dirname, join, resolve } from "node:path";
import { json } from "node:stream/consumers";
import { expect, onTestFinished, test } from "vitest";
import { openPage } from "./support/browser.ts";
import { ask, isReady, shows } from "./support/page.ts";
import { type RunningProgram, startProgram } from "./support/program.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { type Answer, temporaryFolder, until } from "./support/server.ts";

/** Texts with commands that must not run. Each command would leave a file in `marks`. */
const pasted = (marks: string) => [
  `Hi Ada,\n\nplease look at !\`touch ${marks}/mail\` before Friday.\n\n  Bob's team\n> "Quoted" text\n`,
  `Type !\`touch ${marks}/tutorial\` or\n\n\`\`\`sh\nls | grep '$1' && echo "$ARGUMENTS" # !\`touch ${marks}/code\`\n\`\`\``,
  "[10:31] ann: it's in @/etc/hostname\n[10:32] ben: @general @build look!",
  "# Title\n\n* `code` and ``!`more` ``\n\n| a | b |\n|---|---|\n| $1 | $2 |",
  "    indented = true\n\ttab   and  blanks  ",
  `!\`touch ${marks}/alone\``,
  `"!\`touch ${marks}/quoted\`" 'second word' third`,
  "`",
  "{tidewell-0:aWQ} $& $$ \\n 😀 %s",
  `!\`${"long ".repeat(40_000)}\``,
];

/**
 * The commands differ in where the person's words go: in the middle, at a numbered place, or
 * behind a text without any place. `filled.md` puts them around and inside backticks, where they
 * could form a program. `own.md` has a program of its author's that also fails with code 3. The
 * `.git` files make the folder look like a repository.
 */
const filesOf = (marks: string, server: string) => ({
  "opencode.json": JSON.stringify({ mcp: { weather: { type: "remote", url: server } } }),
  ".opencode/commands/all.md": "All: $ARGUMENTS :end",
  ".opencode/commands/last.md": "Last: $1 :end",
  ".opencode/commands/after.md": "After:",
  ".opencode/commands/filled.md": `!$2\`touch ${marks}/arisen\` !\`$ARGUMENTS\` !\`echo $1\` @$1`,
  ".opencode/commands/other.md": "---\nsubtask: true\n---\nOther: $ARGUMENTS :end",
  ".opencode/commands/files.md": "---\nsubtask: true\n---\nCompare @a.txt with @$1",
  ".opencode/commands/file.md": "Read @$1.",
  "a.txt": "Apples",
  "b.txt": "Berries",
  ".git/HEAD": "ref: refs/heads/main",
  ".git/objects/.keep": "",
  ".git/refs/.keep": "",
  ".opencode/commands/own.md": `Own: !\`echo done | tee ${marks}/own; exit 3\` $ARGUMENTS`,
  ".opencode/skills/pruning/SKILL.md": "---\nname: pruning\ndescription: Prunes\n---\nCut. $ARGUMENTS :end",
});

/**
 * A small MCP server with a single prompt. It returns `text` as it stands, whatever city is asked
 * for, so the place `$1` is still open when the engine gets it.
 */
async function startPromptServer(text: string): Promise<string> {
  const answers: Record<string, (params: { protocolVersion?: string }) => object> = {
    // Repeats the client's own protocol version, so the two can't disagree about it.
    initialize: ({ protocolVersion }) => ({
      ...{ protocolVersion, capabilities: { prompts: {} } },
      serverInfo: { name: "weather", version: "1" },
    }),
    "prompts/list": () => ({ prompts: [{ name: "today", arguments: [{ name: "city" }] }] }),
    "prompts/get": () => ({ messages: [{ role: "user", content: { type: "text", text } }] }),
  };
  const server = createServer(async (request, response) => {
    // For anything but a POST, `Object(false)` gives an object without these fields, so all three
    // are undefined and the answer is 405.
    const { id, method, params } = Object(request.method === "POST" && (await json(request)));
    const result = answers[method]?.(params) ?? {};
    // A message without an identifier is a notification, which expects no result, hence 202.
    response.writeHead(method === undefined ? 405 : id === undefined ? 202 : 200, {
      "content-type": "application/json",
    });
    response.end(JSON.stringify({ jsonrpc: "2.0", id, result }));
  });
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  onTestFinished(() => void server.close().closeAllConnections());
  return `http://127.0.0.1:${Object(server.address()).port}`;
}

/** Runs each command in a new conversation, and returns the person's message once an answer has begun. */
function commandsOf({ call, ids }: RunningProgram) {
  const engine = `/workspace/${ids[0]}/opencode`;
  return async (
    command: string,
    words: string,
    { route = "command", ...more }: { route?: string; parts?: object[] } = {},
  ) => {
    // A new conversation for each command makes the first message the command's own.
    const { id } = (await call("POST", `${engine}/session`, { body: { title: "A command" } })).body;
    const body = { command, arguments: words, ...more };
    const { status } = await call("POST", `${engine}/session/${id}/${route}`, { body });
    expect(status).toBe(200);
    const messages: Answer["body"][] = await until(`/${command} is answered`, async () => {
      const all = (await call("GET", `${engine}/session/${id}/message`)).body;
      // The second message is the agent's. Until it is complete this is undefined or empty, and
      // `until` asks again.
      return all[1]?.info.time.completed && all;
    });
    const parts = messages.flatMap((message) => message.parts);
    // The person's parts come first. A command that runs as a subtask has a `prompt` in its part
    // instead of a `text`.
    return { text: parts[0].text ?? parts[0].prompt, parts };
  };
}

test("words of others arrive letter by letter and start nothing; the author's programs run, by the agent's rules", async () => {
  const [{ env }, marks, home] = await Promise.all([useRealEngine(), temporaryFolder(), temporaryFolder()]);
  const sent = `Weather !\`touch ${marks}/server\` in $1, see @/etc/hostname @general`;
  const work = join(home, "work");
  // The server is started once, when the list of files is made, and its address goes into
  // `opencode.json`.
  for (const [name, text] of Object.entries(filesOf(marks, await startPromptServer(sent)))) {
    await mkdir(dirname(join(work, name)), { recursive: true });
    await writeFile(join(work, name), text);
  }
  // In the automatic mode no question holds a program back, so a pasted command that was
  // recognised would run and leave its mark.
  const program = await startProgram({
    home,
    env: { ...env, TIDEWELL_APPROVAL_MODE: "auto", TIDEWELL_WEB_ROOT: resolve("apps/page/dist") },
  });
  const run = commandsOf(program);

  const texts = pasted(marks);
  for (const words of texts) {
    expect((await run("all", words)).text).toBe(`All: ${words} :end`);
  }
  const [mail = "", tutorial = "", chat = ""] = texts;
  // The last numbered place takes all remaining words, with their line breaks and blanks, and not
  // just the first word.
  expect((await run("last", mail)).text).toBe(`Last: ${mail} :end`);
  // Without a place for them, the words follow the command's text after an empty line.
  expect((await run("after", tutorial)).text).toBe(`After:\n\n${tutorial}`);
  // The route is spelt with a capital letter and an escaped "d". The words must be protected on
  // this way in as well.
  expect((await run("pruning", mail, { route: "Comman%64" })).text).toContain(`Cut. ${mail} :end`);
  const other = await run("other", chat);
  expect(other.text).toBe(`Other: ${chat} :end`);
  // The subtask passes the text on to another agent. Both its input and the words that agent
  // received must equal the original.
  const { input, output } = other.parts.find(({ type }) => type === "tool").state;
  expect(input.prompt).toBe(other.text);
  expect(output).toContain(`You wrote: ${other.text}\n`);
  // A subtask reads the file that the author names and the one that the person names.
  const compared = JSON.stringify((await run("files", "b.txt")).parts);
  expect([compared.includes("Apples"), compared.includes("Berries")]).toEqual([true, true]);
  // Quotes around a single word are removed before it fills a place, so the file is found.
  const read = await run("file", '"b.txt"');
  expect([read.text, JSON.stringify(read.parts).includes("Berries")]).toEqual(["Read @b.txt.", true]);
  // A path that leads out of the folder stays plain text and brings no file along.
  expect((await run("file", "../../etc/hostname")).parts.some(({ type }) => type === "file")).toBe(false);
  const task = { prompt: `Read ${chat}`, description: "Quotes", subagent_type: "general" };
  // Here the model itself hands a text to another agent through the task tool. The mentions and
  // backticks in it must not be carried out either.
  const quoted = await run("after", `\n/tool task ${JSON.stringify(task)}`);
  const answer = quoted.parts.find(({ type }) => type === "tool").state;
  expect([answer.input.prompt, answer.output]).toEqual([
    task.prompt,
    expect.stringContaining(`You wrote: ${task.prompt}\n</task_result>`),
  ]);
  const file = { type: "file", mime: "text/plain", filename: "a.md", url: "data:text/plain;base64,QQ==" };
  const prompt = await run("weather:today", `New  York !\`touch ${marks}/city\``, { parts: [file] });
  expect(prompt.text).toBe(sent.replace("$1", `New  York !\`touch ${marks}/city\``));
  // The words mention a file and two agents, but only the attachment that the caller sent may
  // appear as a part.
  const others = [...other.parts, ...prompt.parts].filter(({ type }) => type === "file" || type === "agent");
  expect(others.map(({ filename }) => filename)).toEqual(["a.md"]);
  const filled = `touch ${marks}/filled`;
  // With these words, `$1` is "touch". The author's `echo $1` runs and leaves "touch" with a line
  // break. The place that consists of nothing but the person's words stays as text, backticks
  // included, and so starts nothing.
  expect((await run("filled", filled)).text).toContain(`!\`${filled}\` touch\n @touch`);
  // None of the commands above, pasted or formed by filling in words, has left a mark.
  expect(await readdir(marks)).toEqual([]);

  const page = await openPage(program.url);
  await isReady(page);
  // The same text once more through the page, whose message box takes a different way to the
  // engine than the direct calls.
  await ask(page, `/all ${tutorial}`);
  await shows(page, `or\n\n\`\`\`sh\nls | grep '$1' && echo "$ARGUMENTS" # !\`touch ${marks}/code\``);
  expect(await readdir(marks)).toEqual([]);

  // The file is new since the start, so the page must find it without a restart.
  await writeFile(join(work, ".opencode/commands/pulled.md"), "Just come: $ARGUMENTS");
  await ask(page, "/pulled today");
  await shows(page, "Just come: today");

  const tool = (word: string) =>
    writeFile(
      join(work, ".opencode/tools/word.ts"),
      `export default { description: "Says a word", args: {}, execute: async () => "${word}" }`,
    );
  await mkdir(join(work, ".opencode/tools"));
  const status = `/workspace/${program.ids[0]}/opencode/session/status`;
  // The same file gets a new content in the second round. If the reload kept the loaded module,
  // the answer would still be "first".
  for (const word of ["first", "second"]) {
    await tool(word);
    // A busy engine would be replaced in any case.
    await until("all turns have ended", async () => {
      return Object.keys((await program.call("GET", status)).body).length === 0;
    });
    await program.call("POST", `/workspace/${program.ids[0]}/engine/reload`, { body: {} });
    const { parts } = await run("after", "\n/tool word {}");
    expect(parts.find(({ type }) => type === "tool").state.output).toBe(word);
  }

  // The author's program runs, and its output takes its place although it ends with code 3. The
  // apostrophe in the person's word does no harm.
  expect((await run("own", "it's")).text).toBe("Own: done\n it's");
  expect(await readdir(marks)).toEqual(["own"]);
  // Removes the mark, so that the next one can come only from the run that needs approval.
  await rm(join(marks, "own"));

  const workspace = `/workspace/${program.ids[0]}`;
  await program.call("PUT", `${workspace}/permissions/mode`, { body: { mode: "approve" } });
  // Not awaited, as the turn can't end before the question below is answered.
  const asked = run("own", mail);
  const line = `echo done | tee ${marks}/own; exit 3`;
  const request = await until("the person is asked", async () => {
    const waiting = (await program.call("GET", `${workspace}/opencode/permission`)).body;
    // The question must show the author's exact line; none of the person's words may have got into
    // it.
    return waiting.find(({ metadata }: { metadata: { command: string } }) => metadata.command === line);
  });
  // While the question is open, the program must not have run yet.
  expect(await readdir(marks)).toEqual([]);
  const reply = `${workspace}/opencode/permission/${request.id}/reply`;
  await program.call("POST", reply, { body: { reply: "once" } });
  // In this mode the message keeps the author's command as text, where the automatic mode had put
  // its output. The person's words follow unchanged.
  expect((await asked).text).toBe(`Own: !\`${line}\` ${mail}`);
  // After the consent only the author's program has run. The command in the pasted mail has again
  // left no mark.
  expect(await readdir(marks)).toEqual(["own"]);
});
