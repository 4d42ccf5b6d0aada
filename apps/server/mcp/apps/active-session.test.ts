/*
 * Runs `assertAppSessionActive` against a local HTTP server that plays the second engine. `answer`
 * decides what that server returns next and `asked` keeps the URL of its latest request, so the
 * checks must run one after another. Two accepted answers come first, then the ones that must be
 * refused.
 */
import { expect, onTestFinished, test } from "vitest";
import { serve } from "../../platform/http/listener.ts";
import { testConfig } from "../../platform/model/config.fixture.ts";
import type { WorkspaceInfo } from "../../platform/model/types.ts";
import { assertAppSessionActive } from "./active-session.ts";

test("a conversation of the second engine counts while it is the workspace's and not archived", async () => {
  let answer: unknown;
  let asked: URL | undefined;
  const engine = await serve({
    hostname: "127.0.0.1",
    port: 0,
    fetch(request) {
      asked = new URL(request.url);
      // An `undefined` answer becomes a 404, which the code under test refuses without parsing a
      // body.
      return answer === undefined ? new Response(null, { status: 404 }) : Response.json(answer);
    },
  });
  onTestFinished(() => engine.stop());
  const workspace: WorkspaceInfo = {
    ...{ id: "ws", name: "ws", path: "/work", preset: "starter", workspaceType: "local" },
  };
  const url = `http://127.0.0.1:${engine.port}`;
  const check = (given: unknown) => {
    answer = given;
    return assertAppSessionActive({
      ...{ sessionId: "a/b", engine: "v2", config: testConfig(), workspace },
      engineV2: () => ({ url, username: "opencode", password: "p" }),
    });
  };
  const location = { directory: "/work" };
  await check({ id: "a/b", location });
  // The same conversation wrapped twice, with `sessionID` in place of `id`. An `archived` of null
  // counts as not archived.
  await check({ data: { info: { sessionID: "a/b", location, time: { archived: null } } } });
  expect([asked?.pathname, asked?.searchParams.get("location[directory]")]).toEqual([
    "/api/session/a%2Fb",
    "/work",
  ]);
  const inactive = [
    undefined,
    [],
    { id: "other", location },
    { id: "a/b" },
    { id: "a/b", location: { directory: "/elsewhere" } },
    { id: "a/b", location, time: { archived: 1 } },
  ];
  for (const session of inactive) {
    await expect(check(session)).rejects.toMatchObject({ code: "inactive_session" });
  }
});
