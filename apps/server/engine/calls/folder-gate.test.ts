/*
 * Checks which requests to an engine wait for the examination of a folder, which go on at once and
 * which never arrive. Mocks stand for the examination and the engine: `look` records examinations,
 * `send` the requests under test, `list` and `built` the questions that the gate asks by itself.
 * What the gate notes about folders lasts for a whole test, so the steps of a test build on each
 * other, and calls add up until a mock is cleared.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import type { ServerConfig } from "../../platform/model/types.ts";
import { ClosedFolderError, folderLook, guardEngine, passGate, requireOpenFolder } from "./folder-gate.ts";
import { readEngineRequest } from "./path.ts";

const config = {} as ServerConfig;
const look = vi.fn(async (_folder: string, _isLoaded: boolean, _isPatient?: boolean) => {});

function setUp() {
  look.mockReset();
  folderLook.set(config, look);
  // `/home` is the folder meant by requests that name none. The returned function takes the engine
  // off the gate when the test ends.
  onTestFinished(guardEngine(config, "http://127.0.0.1:1", { startedIn: "/home", rulesMark: "ours" }));
  const send = vi.fn(async () => Response.json("sent"));
  const sessions = { ses_1: "/a", ses_2: "/b" };
  const list = vi.fn(async () =>
    Response.json(Object.entries(sessions).map(([id, directory]) => ({ id, directory }))),
  );
  /** What the engine tells of its agents: the rules of permission in each instance that it builds. */
  const built = vi.fn(async () => Response.json([{ permission: [{ pattern: "ours" }] }]));
  const ask = (method: string, path: string, folder?: string, answer: () => Promise<Response> = send) => {
    const headers = new Map(folder === undefined ? [] : [["x-opencode-directory", folder]]);
    const url = new URL(`http://127.0.0.1:1${path}`);
    const request = { url: url.href, facts: readEngineRequest(method, url.pathname), headers };
    return passGate(request, (sent) => {
      // The gate sends its own questions through this callback, too, but with other facts. Their
      // identity tells the request under test from them.
      if (sent.facts === request.facts) return answer();
      return sent.facts.plain === "/agent" ? built() : list();
    });
  };
  return { ask, send, list, built };
}

it("looks before each time that an engine loads a folder, and not again while it keeps it", async () => {
  const { ask } = setUp();
  // Both come before the first examination ends, so they share it.
  await Promise.all([ask("GET", "/session", "/a"), ask("GET", "/event", "/a")]);
  await ask("GET", "/agent", "/a");
  await ask("GET", "/agent", "/%C3%A4");
  expect(look.mock.calls).toEqual([
    ["/a", false],
    ["/ä", false],
  ]);
  // Routes below `/api` count as not loaded even in a loaded folder, and the capital letter must
  // not hide that.
  await ask("GET", "/Api/permission/request?x=/y", "/a");
  expect(look).toHaveBeenCalledTimes(3);
  // It loads more with the first turn, which not every write begins.
  await ask("POST", "/session/ses_1/fork", "/a");
  await ask("GET", "/skill", "/a");
  for (const _turn of [1, 2]) await ask("POST", "/session/ses_1/prompt_async", "/a");
  // A turn has begun by now, so this adds no look. The seven are three from above, one for the
  // fork, one for the first `/skill` and two for the turns.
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

it("has messages wait for the person's answer, and what is asked for them, but not those of an Automation", async () => {
  setUp();
  for (const [method, path, recovery] of [
    ["POST", "/session", "on"],
    ["GET", "/command", "on"],
    ["POST", "/session", "off"],
  ] as const) {
    const headers = new Headers({ "x-tidewell-task-recovery": recovery });
    // Each case needs a folder of its own. In a shared one, the later calls would come within the
    // 1000 ms for which an examination for a new session counts, and `look` would not be called.
    const folder = `${path}/${recovery}`;
    await requireOpenFolder("http://127.0.0.1:1", folder, readEngineRequest(method, path), headers);
  }
  expect(look.mock.calls.map(([, , isPatient]) => isPatient)).toEqual([true, true, false]);
});

it("looks once for a new conversation and its first message, and again after whatever comes between", async () => {
  const { ask } = setUp();
  const refused = async () => Response.json({}, { status: 400 });
  const begin = async () => {
    look.mockClear();
    await ask("POST", "/session", "/a");
    await ask("GET", "/command", "/a");
    // A refused message marks no turn as begun, yet it uses up the examination made for the
    // session. So the next message is examined again, which makes two looks.
    await ask("POST", "/session/ses_1/message", "/a", refused);
    return look.mock.calls.length;
  };
  expect(await begin()).toBe(1);
  await ask("POST", "/session/ses_1/message", "/a");
  expect(look).toHaveBeenCalledTimes(2);
  await ask("POST", "/instance/dispose", "/a");
  expect(await begin()).toBe(1);
  await ask("POST", "/instance/dispose", "/a");
  look.mockClear();
  await ask("POST", "/session/ses_1/message", "/a");
  expect(look).toHaveBeenCalledOnce();
});

it("counts a folder as loaded only after an answer for which the engine needs the folder", async () => {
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
  // The gate reads its count of drops just before it sends. Unless the turn was sent by now, the
  // drop below could come before that reading and go unnoticed.
  await expect.poll(() => working).toHaveBeenCalled();
  await ask("POST", "/global/dispose", "/b");
  end(Response.json({}));
  await turn;
  look.mockClear();
  await ask("GET", "/session", "/a");
  expect(look).toHaveBeenCalledOnce();
});

it("ends no instance while a program may be starting there", async () => {
  const { ask, send } = setUp();
  let started: ((answer: Response) => void) | undefined;
  const start = () => new Promise<Response>((resolve) => (started = resolve));
  void ask("POST", "/mcp/law/connect", "/a", start);
  // `started` is set once the start was passed on. Until it is called, the program counts as
  // starting, and the end of the instance has to wait.
  await expect.poll(() => started).toBeDefined();
  const end = ask("POST", "/instance/dispose", "/a");
  expect(send).not.toHaveBeenCalled();
  started?.(Response.json(true));
  await end;
  expect(send).toHaveBeenCalledOnce();
});

it("sends nothing about a closed folder, also if a request names none and so means the engine's own", async () => {
  const { ask, send } = setUp();
  look.mockImplementation(async (folder) => {
    throw new ClosedFolderError("It is closed", folder);
  });
  await expect(ask("GET", "/session", "/a")).rejects.toThrow("It is closed");
  await expect(ask("POST", "/session/ses_1/abort")).rejects.toMatchObject({ details: { path: "/home" } });
  // This `true` comes from the gate itself. The folder was never loaded, so there is nothing to
  // end.
  expect(await (await ask("POST", "/instance/dispose", "/a")).json()).toBe(true);
  expect(send).not.toHaveBeenCalled();
  await ask("GET", "/global/health");
  await ask("PUT", "/auth/openai");
  expect(send).toHaveBeenCalledTimes(2);
});

it("sends nothing about a session whose own folder is closed", async () => {
  const { ask, send, list } = setUp();
  look.mockImplementation(async (folder) => {
    if (folder === "/b") throw new ClosedFolderError("It is closed", folder);
  });
  // The request names the open `/a`, but `ses_2` lies in `/b`, so the gate itself answers with
  // 404.
  for (const method of ["GET", "PATCH"]) expect((await ask(method, "/session/ses_2", "/a")).status).toBe(404);
  expect(send).not.toHaveBeenCalled();
  list.mockClear();
  // The first request finds out that `ses_1` lies in `/a`. The gate keeps that, so the second one
  // needs no list.
  for (const _time of [1, 2]) await ask("GET", "/session/ses_1", "/a");
  expect(list).toHaveBeenCalledOnce();
  look.mockReset();
  await ask("GET", "/session/ses_2", "/a");
  expect(look.mock.calls).toEqual([["/b", false]]);
  expect(send).toHaveBeenCalledTimes(3);
});

it("has the engine build an instance anew that lacks the rules of permission, before anything reaches it", async () => {
  const { ask, send, list, built } = setUp();
  // The folder's own rules can have any name.
  const bare = async () => Response.json([{ permission: [{ permission: "external_director?" }] }]);
  built.mockImplementationOnce(bare).mockImplementationOnce(bare);
  // This third answer calls `built` once more for the usual rules, so three questions count as
  // four calls below.
  built.mockImplementationOnce(async () => {
    expect(send).not.toHaveBeenCalled();
    return built();
  });
  await Promise.all([ask("GET", "/session", "/a"), ask("GET", "/event", "/a")]);
  await ask("GET", "/session", "/a");
  // Besides, `list` answers the requests that end an instance.
  expect([built, list, send].map((one) => one.mock.calls.length)).toEqual([4, 2, 3]);
  // Nothing is asked right after the end of an instance, as that would load a resting folder again.
  await ask("POST", "/instance/dispose", "/a");
  expect(built).toHaveBeenCalledTimes(4);
  built.mockImplementation(bare);
  // A new session fails without the rules, so `send` stays at four: three requests from before and
  // the one that ended the instance.
  await expect(ask("POST", "/session", "/a")).rejects.toThrow(ClosedFolderError);
  expect(send).toHaveBeenCalledTimes(4);
  // Whoever looks for the reason can read on.
  expect((await ask("GET", "/mcp", "/a")).ok).toBe(true);
});
