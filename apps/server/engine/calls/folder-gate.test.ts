import { expect, it, onTestFinished, vi } from "vitest";
import type { ServerConfig } from "../../platform/model/types.ts";
import { ClosedFolderError, folderLook, guardEngine, passGate, requireOpenFolder } from "./folder-gate.ts";
import { readEngineRequest } from "./path.ts";

const config = {} as ServerConfig;
const look = vi.fn(async (_folder: string, _isLoaded: boolean, _isPatient?: boolean) => {});

function setUp() {
  look.mockReset();
  folderLook.set(config, look);
  onTestFinished(guardEngine(config, "http://127.0.0.1:1", { startedIn: "/home" }));
  const send = vi.fn(async () => Response.json("sent"));
  const sessions = { ses_1: "/a", ses_2: "/b" };
  const list = vi.fn(async () =>
    Response.json(Object.entries(sessions).map(([id, directory]) => ({ id, directory }))),
  );
  const ask = (method: string, path: string, folder?: string, answer: () => Promise<Response> = send) => {
    const headers = new Map(folder === undefined ? [] : [["x-opencode-directory", folder]]);
    const url = new URL(`http://127.0.0.1:1${path}`);
    const request = { url: url.href, facts: readEngineRequest(method, url.pathname), headers };
    return passGate(request, (sent) => (sent === request ? answer() : list()));
  };
  return { ask, send, list };
}

it("looks before each time that an engine loads a folder, and not again while it keeps it", async () => {
  const { ask } = setUp();
  await Promise.all([ask("GET", "/session", "/a"), ask("GET", "/event", "/a")]);
  await ask("GET", "/agent", "/a");
  await ask("GET", "/agent", "/%C3%A4");
  expect(look.mock.calls).toEqual([
    ["/a", false],
    ["/ä", false],
  ]);
  await ask("GET", "/Api/permission/request?x=/y", "/a");
  expect(look).toHaveBeenCalledTimes(3);
  // It loads more with the first turn, which not every write begins.
  await ask("POST", "/session/ses_1/fork", "/a");
  await ask("GET", "/skill", "/a");
  for (const _turn of [1, 2]) await ask("POST", "/session/ses_1/prompt_async", "/a");
  await ask("GET", "/skill", "/a");
  // Each further turn reads the instructions anew.
  expect(look).toHaveBeenCalledTimes(7);
  expect(look).toHaveBeenLastCalledWith("/a", true, true);
  await ask("POST", "/session", "/a");
  expect(look).toHaveBeenCalledTimes(8);
  for (const [method, path] of [
    ["POST", "/instance/dispose"],
    ["POST", "/Instance/%64ispose/"],
    ["POST", "/project/git/init"],
    ["PATCH", "/config"],
  ] as const) {
    await ask(method, path, "/a");
    look.mockClear();
    await ask("GET", "/session", "/a");
    expect(look.mock.calls, path).toEqual([["/a", false]]);
  }
});

it("has messages wait for the person's answer, but not those of an Automation", async () => {
  setUp();
  for (const recovery of ["on", "off"]) {
    const headers = new Headers({ "x-tidewell-task-recovery": recovery });
    await requireOpenFolder("http://127.0.0.1:1", "/a", readEngineRequest("POST", "/session"), headers);
  }
  expect(look.mock.calls.map(([, , isPatient]) => isPatient)).toEqual([true, false]);
});

it("takes a folder for loaded by nothing but an answer for which the engine needs it", async () => {
  const { ask } = setUp();
  const refused = vi.fn(async () => Response.json({}, { status: 400 }));
  await ask("GET", "/doc", "/a");
  await ask("GET", "/session", "/a", refused);
  // The answer to a long turn comes after the engine has dropped the folder.
  let end = (_: Response) => {};
  const working = vi.fn(
    () =>
      new Promise<Response>((resolve) => {
        end = resolve;
      }),
  );
  const turn = ask("POST", "/session/ses_1/message", "/a", working);
  await expect.poll(() => working).toHaveBeenCalled();
  await ask("POST", "/global/dispose");
  end(Response.json({}));
  await turn;
  look.mockClear();
  await ask("GET", "/session", "/a");
  expect(look).toHaveBeenCalledOnce();
});

it("sends nothing about a closed folder, nor what names none and so is about the engine's own", async () => {
  const { ask, send } = setUp();
  look.mockImplementation(async (folder) => {
    throw new ClosedFolderError("It is closed", folder);
  });
  await expect(ask("GET", "/session", "/a")).rejects.toThrow("It is closed");
  await expect(ask("POST", "/session/ses_1/abort")).rejects.toMatchObject({ details: { path: "/home" } });
  expect(await (await ask("POST", "/instance/dispose", "/a")).json()).toBe(true);
  expect(send).not.toHaveBeenCalled();
  await ask("GET", "/global/health");
  await ask("PUT", "/auth/openai");
  expect(send).toHaveBeenCalledTimes(2);
});

it("sends nothing that would have the engine load a closed folder for the sake of its session", async () => {
  const { ask, send, list } = setUp();
  look.mockImplementation(async (folder) => {
    if (folder === "/b") throw new ClosedFolderError("It is closed", folder);
  });
  for (const method of ["GET", "PATCH"]) expect((await ask(method, "/session/ses_2", "/a")).status).toBe(404);
  expect(send).not.toHaveBeenCalled();
  list.mockClear();
  for (const _time of [1, 2]) await ask("GET", "/session/ses_1", "/a");
  expect(list).toHaveBeenCalledOnce();
  look.mockReset();
  await ask("GET", "/session/ses_2", "/a");
  expect(look.mock.calls).toEqual([["/b", false]]);
  expect(send).toHaveBeenCalledTimes(3);
});

it("ends a folder's MCP servers before its instance, but not in an engine that others have started", async () => {
  setUp();
  onTestFinished(guardEngine(config, "http://127.0.0.1:2"));
  for (const [origin, expected] of [
    ["http://127.0.0.1:1", ["GET /mcp", "POST /mcp/a%20b/disconnect", "POST /instance/dispose"]],
    ["http://127.0.0.1:2", ["POST /instance/dispose"]],
  ] as const) {
    const sent: string[] = [];
    const facts = readEngineRequest("POST", "/instance/dispose");
    const headers = new Map([["x-opencode-directory", "/a"]]);
    await passGate({ url: `${origin}/instance/dispose`, facts, headers }, async (request) => {
      sent.push(`${request.facts.method} ${new URL(request.url).pathname}`);
      return Response.json({ "a b": { status: "connected" } });
    });
    expect(sent).toEqual(expected);
  }
});
