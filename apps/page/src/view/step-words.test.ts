/*
 * Checks the words for a step against states in the form in which the engine sends them. `step`
 * passes each state through readMessage first, so the cases cover the reading of a message and the
 * choice of words together. The table compares what describeStep returns, and the second test
 * compares the explanations from whyFailed and whyNotInBrowser. A change in how readMessage sets
 * the status, the output or the changes of a step can therefore fail cases here, even if the words
 * are the same.
 */
import { expect, it } from "vitest";
import { readMessage } from "../server/read-message.ts";
import type { ToolPart } from "../server/shapes.ts";
import { whyNotInBrowser } from "./browser-answers.ts";
import { describeStep, whyFailed } from "./step-words.ts";

/** Makes a step as the engine tells of it. */
function step(tool: string, state: object): ToolPart {
  // The default status comes before the spread, so a case that names its own status replaces it.
  const parts = [{ id: "p", type: "tool", tool, state: { status: "completed", ...state } }];
  // Going through readMessage matters, as some cases rest on what it derives. The bash case with
  // `exit: 2` keeps the status "completed", yet expects "A command failed", which deedOf says only
  // for the status "error".
  const [message] = readMessage({ info: { id: "m", role: "assistant" }, parts });
  const [part] = message?.parts ?? [];
  // This narrows the type to ToolPart, and stops with a clear message if readMessage has dropped
  // the step.
  if (part?.kind !== "tool") throw new Error("There is no step");
  return part;
}

// Each row holds the tool, the state laid over the default one, and the deed and subject joined by
// a space.
it.each<[string, object, string]>([
  ["write", { input: { filePath: "/home/a/letter.md", content: "Dear" } }, "Wrote letter.md"],
  ["write", { status: "running", input: { filePath: "letter.md" } }, "Writing letter.md"],
  ["edit", { status: "error", error: "Not found", input: { filePath: "a.md" } }, "Couldn't change a.md"],
  [
    "edit",
    { status: "error", error: "The user rejected permission", input: { filePath: "a.md" } },
    "Wasn't allowed to change a.md",
  ],
  [
    "apply_patch",
    { input: { patchText: "…" }, metadata: { files: [{ filePath: "/a.md" }, { filePath: "/b.md" }] } },
    "Changed 2 files",
  ],
  ["tidewell-direct-mail-2ad756_send", { input: { to: "ada@example.org" } }, "send ada@example.org"],
  ["bash", { input: { command: "ls", description: "List files" } }, "Ran a command List files"],
  ["bash", { input: { command: "ls" }, metadata: { exit: 2 } }, "A command failed ls"],
  [
    "bash",
    {
      status: "error",
      input: { command: "rm a" },
      error: "The user has specified a rule which prevents you",
    },
    "Wasn't allowed to run a command rm a",
  ],
  [
    "bash",
    { status: "error", error: "The bash tool was called with invalid arguments: SchemaError" },
    "Couldn't run a command ",
  ],
  ["grep", { input: { pattern: "rent", path: "/home/a" } }, "Searched in files rent"],
  ["todowrite", { input: { todos: [{ content: "x" }, { content: "y" }] } }, "Planned the work 2 steps"],
  [
    "tidewell_browser_click",
    { input: { ref: "e5" }, output: '{"clicked":"Buy"}' },
    "Clicked on the page Buy",
  ],
  [
    "tidewell_browser_type",
    { input: { text: "Dear Ann" }, output: '{"ok":true}' },
    "Filled in a field Dear Ann",
  ],
  [
    "tidewell_browser_type",
    { input: { text: "hunter2" }, output: '{"ok":true,"isSecret":true}' },
    "Filled in a field ",
  ],
  ["tidewell_browser_type", { status: "running", input: { text: "hunter2" } }, "Filling in a field "],
  [
    "tidewell_browser_observe",
    { input: { tabId: "7f" }, output: '{"title":"Shop"}' },
    "Looked at the page Shop",
  ],
  [
    "tidewell_browser_click",
    { status: "error", input: { ref: "e5" }, error: '{"ok":false,"code":"denied"}' },
    "Wasn't allowed to click on the page ",
  ],
  [
    "invalid",
    { input: { tool: "law_search", error: "Model tried to call unavailable tool 'law_search'." } },
    "Wanted a tool that isn't there law_search",
  ],
  [
    "invalid",
    { input: { tool: "write", error: "Invalid input for tool write: JSON parsing failed" } },
    "Couldn't write ",
  ],
  [
    "invalid",
    { input: { tool: "law_search", error: "Invalid input for tool law_search" } },
    "Couldn't use a tool law_search",
  ],
  ["law_search", { input: { limit: 3, question: "Rent?" } }, "law_search Rent?"],
])("tells of %s with %j in plain words", (tool, state, words) => {
  const { deed, subject } = describeStep(step(tool, state));
  // The space stays when the subject is empty, which is why some expected texts end in one, such
  // as "Couldn't write ". For a typed secret, that bare space is the point of the case: nothing of
  // "hunter2" may follow.
  expect(`${deed} ${subject}`).toBe(words);
});

it("explains failures that are told to the model only, and leaves others as they are", () => {
  // The last pair has the same text twice: a message that matches no pattern must come back
  // unchanged, as deedOf compares the two to tell whether a command has run.
  for (const [told, words] of [
    [
      "The read tool was called with invalid arguments: SchemaError(Missing key).",
      "The agent left out something that is needed for this.",
    ],
    [
      "Nothing was written: /a/letter.docx would be mere text, which most programs refuse.",
      "Most programs couldn't open this file.",
    ],
    [
      '"… rest …" would take the place of the text that it stands for: nothing was changed.',
      "The agent had left out a part of the text.",
    ],
    [
      "An empty text would take the place of the file's: nothing was changed. If you mean it so, write it.",
      "The agent had left out the text.",
    ],
    [
      "The numbers before the lines aren't in the file: nothing was changed. Leave them out.",
      "The agent had written numbers before the lines.",
    ],
    ["The drive with /a/b doesn't answer. Go on without it, and tell the user.", "The drive doesn't answer."],
    ["cat: notes.md: No such file", "cat: notes.md: No such file"],
  ] as const)
    expect(whyFailed(told)).toBe(words);
  // The sentence in `error` is meant for the model and must not appear. The expected words come
  // from `code` and from `mayHaveChangedState`, which adds the second sentence.
  const error = '{"code":"paused","error":"Go on only when they let you.","mayHaveChangedState":true}';
  expect(whyNotInBrowser(step("tidewell_browser_click", { status: "error", error }))).toBe(
    "You had taken over the browser. Some of it may have been done.",
  );
});
