/*
 * Runs one answer through `answerForActor` for different clients and looks for the secret in what
 * comes out. A viewer and an owner of a read-only server must lose it where the engine shows its
 * configuration, and keep the rest of the answer's meaning.
 */
import { expect, test } from "vitest";
import { readEngineRequest } from "../calls/path.ts";
import { answerForActor } from "./viewer-answers.ts";

const SECRET = "of the user";
const provider = { all: [{ id: "acme", key: SECRET }] };
const mistake = { name: "ConfigJsonError", data: { path: "/a/opencode.json", message: SECRET } };

// The last column says whether the secret survives. Capitals, a double slash and an escaped letter
// still lead to the provider route, while "config" below a session isn't the engine's
// configuration.
test.each([
  ["/opencode/config/providers", 200, provider, false],
  ["/opencode/global/config", 200, provider, false],
  ["/opencode/API//%50rovider", 200, provider, false],
  ["/opencode/session", 400, mistake, false],
  ["/opencode/session", 404, { name: "NotFoundError", data: { message: SECRET } }, true],
  ["/opencode/session/config", 200, provider, true],
])("who can change nothing reads %s (%d)", async (path, status, body, isWhole) => {
  const shows = async (scope: "viewer" | "owner", readOnly: boolean) => {
    // The body of a response can be read just once, so each client gets its own.
    const answer = Response.json(body, { status });
    const shown = await answerForActor(
      { readOnly },
      { type: "remote", scope },
      readEngineRequest("GET", path),
      answer,
    );
    return (await shown.text()).includes(SECRET);
  };
  expect(await shows("viewer", false)).toBe(isWhole);
  expect(await shows("owner", true)).toBe(isWhole);
  expect(await shows("owner", false)).toBe(true);
});

test("a viewer reads that a server failed, and not the reason, which can quote its command", async () => {
  const state = { own: { status: "failed", error: 'Executable not found in $PATH: "run --zork 1234"' } };
  const shown = async (scope: "viewer" | "owner") => {
    const facts = readEngineRequest("GET", "/opencode/mcp");
    const answer = Response.json(state);
    return (await answerForActor({ readOnly: true }, { type: "remote", scope }, facts, answer)).json();
  };
  expect(await shown("viewer")).toEqual({ own: { status: "failed" } });
  expect(await shown("owner")).toEqual(state);
});
