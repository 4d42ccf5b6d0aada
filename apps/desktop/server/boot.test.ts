/*
 * Runs the boot against a stubbed workspace store and runtime manager, so no real engine or disk
 * takes part. `setUp` builds a separate boot for one list of workspaces and returns its methods
 * beside the spies, because a boot keeps its first result and its disposal for good. The cases
 * follow the path through the boot: the choice of a workspace, the start without a local one, the
 * fallback, the check of the server, the shared result and the end.
 */
import type { DesktopEngineInfo, DesktopServerInfo, DesktopWorkspaceList } from "@tidewell/types";
import { expect, it, vi } from "vitest";
import { createRuntimeBoot } from "./boot.ts";
import { describeEngine, describeServer } from "./info.ts";

/**
 * The spaces around the path are deliberate: the boot trims it, so the cases below expect "/a".
 */
const a = { id: "a", path: " /a ", workspaceType: "local" } as const;
const b = { id: "b", path: "/b", workspaceType: "local" } as const;
const remote = { id: "r", path: "/r", workspaceType: "remote" } as const;
const READY = { running: true, baseUrl: "http://127.0.0.1:1", clientToken: "token" };

function setUp(
  list: Partial<DesktopWorkspaceList>,
  {
    broken = [],
    server = {},
    env = {},
    isNeededForRemotes = false,
  }: { broken?: string[]; server?: object; env?: NodeJS.ProcessEnv; isNeededForRemotes?: boolean } = {},
) {
  // Gets the path after trimming, so `broken` has to name "/a", not " /a ".
  const engineStart = vi.fn(async (path: string): Promise<DesktopEngineInfo> => {
    if (broken.includes(path)) throw new Error(`${path} is broken`);
    return { ...describeEngine(undefined), projectDir: path };
  });
  const startForRemotes = async () => (isNeededForRemotes ? describeEngine(undefined) : undefined);
  const tidewellServerInfo = async (): Promise<DesktopServerInfo> => ({
    ...describeServer(undefined),
    ...READY,
    ...server,
  });
  // Rejects on every call, so the quit test shows that the failure is caught and logged.
  const dispose = vi.fn(async () => {
    throw new Error("would not stop");
  });
  const setSelectedWorkspace = vi.fn(async () => state);
  // Fails after the selection was saved. A fallback start has to succeed all the same, as its
  // engine is already running.
  const setRuntimeActiveWorkspace = vi.fn(async () => {
    throw new Error("disk full");
  });
  // The closures above read this only when the boot runs, so it may be declared after them. `list`
  // is spread last, and a case names only the fields that matter to it.
  const state = { selectedId: "", watchedId: null, activeId: null, workspaces: [], ...list };
  const boot = createRuntimeBoot({
    workspaceStore: {
      readWorkspaceState: async () => state,
      setSelectedWorkspace,
      setRuntimeActiveWorkspace,
    },
    runtimeManager: { engineStart, startForRemotes, tidewellServerInfo, dispose },
    getWindow: () => undefined,
    env,
  });
  return { ...boot, engineStart, setSelectedWorkspace, setRuntimeActiveWorkspace, dispose };
}

// The last column is the folder that has to start, or undefined if the boot is to be skipped.
// Remote entries drop out before the id is looked up: with "r" selected among r, a and b, only a
// and b are left, none matches, and the first of them gives "/a".
it.each([
  ["an empty list", {}, undefined],
  ["none of this computer", { selectedId: "r", workspaces: [remote] }, undefined],
  ["the first one here for one elsewhere", { selectedId: "r", workspaces: [remote, a, b] }, "/a"],
  ["the first one for an id that names none", { selectedId: "gone", workspaces: [a, b] }, "/a"],
  ["the selected one", { selectedId: "b", activeId: "a", workspaces: [a, b] }, "/b"],
  ["the active one", { activeId: "b", workspaces: [a, b] }, "/b"],
  ["the first one", { workspaces: [a, remote, b] }, "/a"],
])("chooses the workspace: %s", async (_name, list, started) => {
  const { ensureRuntimeBootstrap, engineStart } = setUp(list);
  const result = await ensureRuntimeBootstrap();
  // The stubbed `startForRemotes` resolves to undefined here, which turns a boot without a local
  // workspace into a skipped one.
  if (!started) expect(result).toEqual({ ok: true, skipped: true, reason: "no-local-workspace" });
  else expect(engineStart).toHaveBeenCalledWith(started, { runtime: "direct", workspacePaths: ["/a", "/b"] });
  expect(engineStart).toHaveBeenCalledTimes(started ? 1 : 0);
});

it("starts the server even if all workspaces are on other computers", async () => {
  const { ensureRuntimeBootstrap } = setUp({}, { isNeededForRemotes: true });
  expect(await ensureRuntimeBootstrap()).toMatchObject({
    skipped: false,
    workspaceId: null,
    tidewellServer: READY,
  });
});

it("falls back to one other local workspace, once, and selects it", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // A third local workspace shows that the fallback is the next one in the list, and that no
  // second fallback follows it.
  const c = { ...b, id: "c", path: "/c" };
  const list = { selectedId: "a", workspaces: [remote, a, b, c] };
  const saved = setUp(list, { broken: ["/a"] });
  expect(await saved.ensureRuntimeBootstrap()).toMatchObject({ ok: true, workspaceId: "b" });
  // The fallback's own folder comes first and the failed one is left out: "/a", "/b", "/c" become
  // "/b", "/c".
  expect(saved.engineStart).toHaveBeenLastCalledWith("/b", {
    runtime: "direct",
    workspacePaths: ["/b", "/c"],
  });
  expect(saved.setSelectedWorkspace).toHaveBeenCalledWith("b");
  expect(saved.setRuntimeActiveWorkspace).toHaveBeenCalledWith("b");

  // With both broken, the error is that of the fallback, and "/c" is not tried.
  const lost = setUp(list, { broken: ["/a", "/b"] });
  expect(await lost.ensureRuntimeBootstrap()).toEqual({ ok: false, error: "/b is broken" });
  // A remote workspace is no fallback, so the first failure is thrown on as it was.
  const alone = setUp({ workspaces: [a, remote] }, { broken: ["/a"] });
  expect(await alone.ensureRuntimeBootstrap()).toEqual({ ok: false, error: "/a is broken" });
});

it.each([
  [{ running: false }, "Velmora server did not stay running after startup."],
  [{ baseUrl: null }, "Velmora server did not report a base URL after startup."],
  [{ clientToken: null }, "Velmora server did not report an access token after startup."],
])("refuses a server that is not usable: %j", async (server, error) => {
  expect(await setUp({ workspaces: [a] }, { server }).ensureRuntimeBootstrap()).toEqual({ ok: false, error });
});

it("boots once for all who ask, and reports a failure that was asked for", async () => {
  const { ensureRuntimeBootstrap, engineStart } = setUp({ workspaces: [a] });
  const results = await Promise.all([ensureRuntimeBootstrap(), ensureRuntimeBootstrap()]);
  // Compares by identity: both callers get the object of one shared promise, not two equal
  // results.
  expect(results[0]).toBe(results[1]);
  expect(engineStart).toHaveBeenCalledOnce();
  // The boot throws this variable's text before it reads the workspaces, and the shared promise
  // turns that into a result.
  const env = { TIDEWELL_EVAL_FATAL_DESKTOP_BOOTSTRAP_FAILURE: "" };
  expect(await setUp({ workspaces: [a] }, { env }).ensureRuntimeBootstrap()).toEqual({
    ok: false,
    error: "",
  });
});

it("ends the runtime once, and never fails the quit", async () => {
  const reported = vi.spyOn(console, "error").mockImplementation(() => {});
  const { disposeRuntimeBeforeQuit, showShutdownScreen, dispose } = setUp({});
  showShutdownScreen();
  // The second call returns at once, as the flag is set before the first one waits. If the
  // rejection got through, this line would throw.
  await Promise.all([disposeRuntimeBeforeQuit(), disposeRuntimeBeforeQuit()]);
  expect(dispose).toHaveBeenCalledOnce();
  expect(reported).toHaveBeenCalledOnce();
});
