/*
 * Tables of paths run through `readEngineRequest`, and each row states only the facts that matter
 * to it, as `toMatchObject` ignores the others. The first table sends reads and expects that none
 * begins a turn. The second sends the same kinds of path as POST, where the turn is what counts.
 */
import { expect, test } from "vitest";
import { readEngineRequest } from "./path.ts";

// The escaped slashes show why ambiguity exists: "/session/a/%2E%2E%2Fb" decodes and normalises to
// "/session/b", which gives "b", while splitting first gives "a". "%E2%84%AA" is the Kelvin sign,
// whose lower case is a plain "k".
test.each([
  ["/opencode/session/a/message/", { text: "/session/a/message", sessionId: "a", rest: ["message"] }],
  ["/session/a", { sessionId: "a", rest: [], isApi: false, isAmbiguous: false }],
  ["/opencode/session/status", { sessionId: undefined, rest: ["session", "status"] }],
  ["/opencode", { text: "/", sessionId: undefined }],
  ["/opencode/%73ession//a%20b/command", { text: "/%73ession//a%20b/command", sessionId: "a b" }],
  ["/opencode/session/%E0%A4%A/message", { sessionId: "%E0%A4%A", rest: ["message"] }],
  ["/opencode2/api/session/ses_1/prompt", { isApi: true, sessionId: "ses_1", rest: ["prompt"] }],
  ["/opencode2/api/experimental/session/a/x", { isExperimental: true, sessionId: "a", rest: ["x"] }],
  ["/opencode/session/a/%2E%2E%2Fb", { isAmbiguous: true }],
  ["/opencode/session/a%2Fb", { isAmbiguous: true }],
  ["/opencode//Session/a%2F..%2Fb", { isAmbiguous: true }],
  ["/opencode/Global/%43onfig/", { plain: "/global/config" }],
  ["/opencode/s%E2%84%AAill", { plain: "/skill" }],
  [
    "/opencode/API/Session/ses_Ab/PERMISSION/per_Cd/Reply",
    { sessionId: "ses_Ab", rest: ["permission", "per_Cd", "reply"] },
  ],
  ["/opencode/session/session/Abort", { sessionId: "session", rest: ["abort"] }],
  ["/opencode/session/a/%2E%2E%2Fstatus", { isAmbiguous: true }],
])("%s names %o", (path, facts) => {
  expect(readEngineRequest("GET", path)).toMatchObject({ ...facts, isRead: true, turn: undefined });
});

// "abort" belongs to a session but begins nothing, and "status" is no session's id.
test.each([
  ["/opencode/session/a/prompt_async", { sessionId: "a", isResumed: true }],
  ["/opencode/API/%73ession/a/Shell/", { sessionId: "a" }],
  ["/session/a/command/x", { sessionId: "a" }],
  ["/session/a/abort", undefined],
  ["/session/status/prompt", undefined],
])("a POST request to %s begins the turn %o", (path, turn) => {
  expect(readEngineRequest("POST", path)).toMatchObject({ isRead: false, turn });
});
