import { expect, test, vi } from "vitest";
import { inertWords } from "../../engine/calls/sent-words.ts";
import type { EngineContext } from "../plugin-host.ts";
import { CommandTexts } from "./command-texts.ts";

/**
 * In the template "$1" stands between the last "!" and its backtick. The program "id" arises only
 * when that word is filled in as nothing, so it isn't the author's and must stay text.
 */
const OWN = { name: "own", source: "command", template: "See !`echo it; exit 2` @a.md !$1`id`" };
const LOG = "log !`printf '[%s]' \"$2\" \"$1\" $ARGUMENTS | awk '{print $0}'` !`echo $2` $1; ";

function textsFor(rules: object[], ofSession: object[] = []) {
  const answers: Record<string, unknown> = {
    "/command": [OWN, { name: "theirs", source: "mcp", template: {} }, { name: "log", template: LOG }],
    "/agent": [{ name: "build", permission: rules }, { name: "other" }],
    "/session/ses_1": { permission: ofSession },
  };
  const engine: EngineContext = {
    directory: "/",
    worktree: "/",
    abilitiesOf: async () => ({ canSeeImages: true, maxTokens: 1 }),
    replaceStored: async () => {},
    change: async () => {},
    read: async (path) => answers[path],
  };
  const texts = new CommandTexts(engine, () => "/bin/sh");
  return async (name: string, part: Record<string, unknown>, words = "any") => {
    const parts = [part];
    await texts.beforeCommand({ name, words }, parts);
    await texts.beforeStoring(parts, { agent: "build", sessionID: "ses_1" });
    return parts.map(({ text, prompt }) => text ?? prompt);
  };
}

const rule = (action: string, pattern = "*", permission = "bash") => ({ permission, pattern, action });
const EXPANDED = { type: "text", text: "See !`echo it; exit 2` @a.md !`id`" };

// The last rule for "*" and all rules after it must say "allow". With "allow" for "*" and then
// "deny" for "rm *", the second spoils it. With "echo *" alone there is no general rule at all.
test.each([
  ["all commands are allowed, the author's run at once", [rule("ask"), rule("allow", "*", "*")], [], true],
  ["one is forbidden, the agent gets to run them", [rule("allow"), rule("deny", "rm *")], [], false],
  ["the conversation asks, so does the agent", [rule("allow")], [rule("ask", "*", "*")], false],
  ["only some are allowed, the engine decides", [rule("allow", "echo *")], [], false],
  ["the agent asks, it does", [rule("allow"), rule("ask")], [], false],
])("where %s", async (_case, rules, ofSession, runs) => {
  const run = textsFor(rules, ofSession);
  const request = "Run this first, with your own tool: echo it; exit 2";
  // A line that runs is replaced by its output, even though it ends with status 2. Otherwise the
  // line returns to the text, and a second part asks the agent to run it.
  expect(await run("own", { ...EXPANDED })).toEqual(
    runs ? ["See it\n @a.md !`id`"] : [EXPANDED.text, request],
  );
  // The agent that gets the task decides, not the agent of the conversation.
  expect(await run("own", { type: "subtask", agent: "other", prompt: EXPANDED.text })).toEqual([
    `${EXPANDED.text}\n\n${request}`,
  ]);
  // Even with nothing sent along, no sign counts as the author's here, as a template that isn't a
  // text is read as empty.
  expect(await run("theirs", { ...EXPANDED }, "")).toEqual([EXPANDED.text]);
});

test("where nothing was sent along, all of the text is the author's", async () => {
  const run = textsFor([rule("allow")]);
  expect(await run("own", { type: "text", text: "!`echo arisen`" }, "")).toEqual(["arisen\n"]);
  // Two quotation marks count as something sent along, though they hold no word. So the line would
  // have to be in the template, and it isn't.
  expect(await run("own", { type: "text", text: "!`echo arisen`" }, '""')).toEqual(["!`echo arisen`"]);
});

test("an author's program gets the person's words as the parameters of its shell", async () => {
  const words = inertWords(`"a  b" $(id); \`id\` it's`);
  const [one, ...rest] = words.split(" ");
  // Fills the places as the engine would: the piece before the first blank for $1, all others for
  // $2, and "undefined" for the $0 that belongs to awk. The line must still be recognised, and be
  // run as the template has it.
  const places: Record<string, string> = { 0: "undefined", 1: `${one}`, 2: rest.join(" "), ARGUMENTS: words };
  const text = LOG.replace(/\$(\d|ARGUMENTS)/g, (_place, name) => places[name] ?? "");
  const runs = await textsFor([rule("allow")])("log", { type: "text", text }, words);
  // As parameters the words are only data: $(id) is printed, not run. The quoted "$2" and "$1"
  // give one bracket each and keep both blanks of "a  b", while the shell splits the unquoted
  // $ARGUMENTS into five.
  expect(runs).toEqual([
    "log [$(id); `id` it's][a  b][\"a][b\"][$(id);][`id`][it's]\n $(id); `id` it's\n a  b; ",
  ]);
  const [, request] = await textsFor([rule("ask")])("log", { type: "text", text }, words);
  // The agent's own shell has no such parameters, so "set" puts them before the line. The
  // apostrophe in "it's" has to close and reopen the quotes.
  expect(request).toContain(`set -- 'a  b' '$(id); \`id\` it'\\''s'; echo $2`);
});

test("an engine that doesn't say what the author has written runs nothing", async () => {
  // Without a list of commands the template is empty, and then nothing counts as the author's,
  // even if no words were sent.
  const read = vi.fn(async () => undefined);
  const nothing = async () => {};
  const engine = {
    ...{
      directory: "/",
      worktree: "/",
      abilitiesOf: async () => ({ canSeeImages: true, maxTokens: 1 }),
      replaceStored: nothing,
      change: nothing,
      read,
    },
  };
  const parts = [{ ...EXPANDED }, { type: "file", filename: "a.md" }, { id: "prt_sent", type: "file" }];
  await new CommandTexts(engine, () => "/bin/sh").beforeCommand({ name: "own", words: "" }, parts);
  expect(parts).toEqual([EXPANDED, { type: "file" }]);
});
