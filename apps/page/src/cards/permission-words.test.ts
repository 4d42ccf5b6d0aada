/*
 * Sends raw permission requests through `readPermissionRequests` and hands the result to
 * `describePermission`, so the reading and the wording are checked together. The message behind a
 * request comes from a function that each test supplies, which lets it arrive late, fail or be
 * empty.
 */
import { expect, it } from "vitest";
import { readPermissionRequests } from "../server/read-request.ts";
import { describePermission } from "./permission-words.ts";

/**
 * The line break in the second name must come out as ⟨U+000A⟩, or one file would look like two
 * lines of the list.
 */
const files = [
  { filePath: "/w/a.md", type: "move", movePath: "/w/v.md" },
  { filePath: "/w/d\n.md", type: "delete" },
];

// Each row holds the request, the tool's arguments and the expected lines. Patterns such as
// "w/.env" lack the leading slash, which the message's root "/" supplies. For a directory outside,
// the pattern comes first, then an empty line and the command or path from the metadata; the path
// `/w/link.md` from the arguments isn't what is shown.
it.each([
  [
    { permission: "bash", patterns: ["rm *"], metadata: { command: "rm * > a.md" } },
    { workdir: "sub" },
    ["In sub:", "rm * > a.md"],
  ],
  [
    { permission: "edit", patterns: ["w/a.md", "w/d\n.md"], metadata: { files } },
    {},
    ["Move /w/a.md\n  to /w/v.md, replacing what is there", "Delete /w/d⟨U+000A⟩.md"],
  ],
  [{ permission: "read", patterns: ["w/.env"] }, {}, ["/w/.env"]],
  [
    { permission: "read", patterns: ["w/.env"], metadata: { isSending: true } },
    { path: ".env" },
    ["/w/.env"],
  ],
  [
    { permission: "external_directory", patterns: ["/etc/*"], metadata: { command: "rm /etc/x" } },
    {},
    ["/etc/*", "", "rm /etc/x"],
  ],
  [
    {
      permission: "external_directory",
      patterns: ["/home/ada/*"],
      metadata: { filepath: "/home/ada/.bashrc" },
    },
    { filePath: "/w/link.md" },
    ["/home/ada/*", "", "/home/ada/.bashrc"],
  ],
  [{ permission: "mail_send", patterns: ["*"] }, { to: "anna" }, ['{\n  "to": "anna"\n}']],
])("shows all that %j would allow", async (asked, input, details) => {
  // The engine stores the arguments a moment after it raises the request.
  const states = [{ status: "pending" }, { status: "running", input }];
  // Shared by both reads below, as it carries what the first has learnt over to the second.
  const known = new Map();
  // Each load of the message takes one state off the list. The first has no arguments yet, so "In
  // sub:" can only appear if the message is loaded again within the same read. A third load would
  // find no state at all.
  const read = () =>
    readPermissionRequests(
      [{ id: "per", sessionID: "ses", tool: { messageID: "msg", callID: "call" }, ...asked }],
      async () => ({ info: { path: { root: "/" } }, parts: [{ callID: "call", state: states.shift() }] }),
      known,
    );
  expect((await read()).map(describePermission)).toMatchObject([{ details }]);
  // Each further request lists all of them again, but no message is read twice.
  expect((await read()).map(describePermission)).toMatchObject([{ details }]);
});

// A failed load must not reject the whole read: the person still has to answer, and then sees the
// bare pattern.
it("shows a request whose message can't be read", async () => {
  const asked = { id: "per", permission: "grep", patterns: ["x"], tool: { messageID: "msg" } };
  const requests = await readPermissionRequests([asked], () => Promise.reject(new Error("Gone")));
  expect(requests.map(describePermission)).toMatchObject([{ details: ["x"] }]);
});

// Each row holds the patterns asked for, those that "Always allow" would cover, and the words. A
// lone "*" is put as all requests of this kind. In the last row the two patterns reach differently
// far, one for this conversation and one for the workspace, so each gets its own sentence.
it.each([
  [["ls a"], ["ls *"], "holds for ls *, in this workspace. Other conversations may ask again."],
  [
    ["w/a.md"],
    ["*"],
    "holds for all requests of this kind, in this workspace. Other conversations may ask again.",
  ],
  [
    ["_=tidewell-0f :", "CI=1 npm test"],
    ["_=tidewell-0f *", "npm test *"],
    "holds for this line, in this conversation. It also holds for npm test *, in this workspace. Other conversations may ask again.",
  ],
])("says for what an answer to %j holds", async (patterns, always, words) => {
  const asked = [{ id: "per", permission: "bash", patterns, always }];
  // The request names no tool call and the load gives nothing, so the words rest on `patterns` and
  // `always` alone.
  const requests = await readPermissionRequests(asked, async () => undefined);
  expect(requests.map(describePermission)).toMatchObject([{ always: `"Always allow" ${words}` }]);
});
