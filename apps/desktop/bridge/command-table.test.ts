import { mkdir, mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { appCommands } from "../app/commands.ts";
import { createAutomations } from "../automation-runner/index.ts";
import { controlCommands } from "../control/commands.ts";
import { organisationCommands } from "../organisation/commands.ts";
import { serverCommands } from "../server/commands.ts";
import { createRuntimeManager } from "../server/manager.ts";
import { type DeskEvents, Emitter } from "../shell/index.ts";
import { workspaceCommands } from "../workspaces/commands.ts";
import { TRUSTS_ALL } from "../workspaces/folder-consent.fixture.ts";
import { createWorkspaceStore } from "../workspaces/index.ts";
import { createDesktopInvoke } from "./command-channel.ts";

let folder: string;
let invoke: (command: string, ...args: unknown[]) => Promise<unknown>;
const links: string[] = [];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "tidewell-commands-"));
  const app = { version: "1.2.3", userData: folder, appPath: folder, path: () => folder };
  const cloud = { baseUrl: "https://cloud.test", requireSignin: false };
  const workspaceStore = createWorkspaceStore({ consent: TRUSTS_ALL, app, ...cloud, env: {} });
  const { listLocalWorkspacePaths } = workspaceStore;
  const seeLink = async (link: string) => {
    links.push(link);
    return { ok: false, code: "invalid_token", message: "" } as const;
  };
  const nothing = async () => null;
  const runtimeManager = createRuntimeManager({
    consent: TRUSTS_ALL,
    userDataPath: folder,
    listLocalWorkspacePaths,
    followFolder: nothing,
  });
  const runtimeBoot = { ensureRuntimeBootstrap: async () => ({ ok: false, error: "not now" }) as const };
  const handlers = {
    ...appCommands({
      app,
      desk: {
        openDialog: nothing,
        saveDialog: nothing,
        notificationsSupported: async () => false,
        notify: async () => {},
      },
      createMainWindow: () => Promise.reject(new Error("No window here")),
      applyNativeTheme: async () => true,
      env: { TIDEWELL_DEV_MODE: "true" },
    }),
    ...workspaceCommands(workspaceStore),
    ...serverCommands(runtimeManager, runtimeBoot),
    ...organisationCommands(
      workspaceStore,
      { connectLinkVerify: seeLink, connectLinkAccept: seeLink },
      { read: nothing, keep: async () => false },
    ),
    ...controlCommands(app),
    ...createAutomations({
      workspaceStore,
      runtimeManager,
      runtimeBoot,
      desk: new Emitter<DeskEvents>(),
      tellPage: () => {},
    }).commands,
  };
  const page = createDesktopInvoke(handlers);
  invoke = (command, ...args) => Reflect.apply(page, undefined, [undefined, command, ...args]);
});
afterEach(() => rm(folder, { recursive: true, force: true }));

it("reads arguments as generously as the page gives them", async () => {
  const path = join(folder, "project");
  await mkdir(path);
  const { workspaces } = Object(await invoke("workspaceCreate", { folderPath: path }));
  expect(workspaces).toMatchObject([{ path, workspaceType: "local" }]);
  expect(await invoke("workspaceSetRuntimeActive", "  ")).toMatchObject({ watchedId: null });
  expect(await invoke("workspaceSetSelected", 5)).toMatchObject({ selectedId: "" });
  await expect(invoke("workspaceCreate")).rejects.toThrow(/^folderPath is required$/);

  await invoke("workspaceTidewellWrite", { workspacePath: ` ${path} ` });
  const written = JSON.parse(await readFile(join(path, ".opencode/tidewell.json"), "utf8"));
  expect(written).toEqual({ version: 1, workspace: null, authorizedRoots: [], reload: null });

  await invoke("connectLinkVerify");
  await invoke("connectLinkAccept", "tidewell://connect ");
  expect(links).toEqual(["", "tidewell://connect "]);
});

it("adds no workspace that the organisation forbids", async () => {
  const add = vi.fn(async () => ({ selectedId: "", watchedId: null, activeId: null, workspaces: [] }));
  const store = { createWorkspace: add, createRemoteWorkspace: add, importConfig: add };
  const refuse = () => Promise.reject(new Error("restricted"));
  const commands = workspaceCommands(Object.assign(Object.create(null), store), refuse);
  for (const name of ["workspaceCreate", "workspaceCreateRemote", "workspaceImportConfig"] as const) {
    await expect(Reflect.apply(commands[name], undefined, [undefined, {}])).rejects.toThrow("restricted");
  }
  expect(add).not.toHaveBeenCalled();
});

it("answers for the app, and names what it does not have yet", async () => {
  expect(await invoke("appBuildInfo")).toEqual({
    version: "1.2.3",
    gitSha: null,
    buildEpoch: null,
    tidewellDevMode: false,
  });
  expect(await invoke("__joinPath", "/a", undefined, "../b", 3)).toBe("/b/3");
  expect(await invoke("getUiControlBridgeInfo")).toBeNull();
  await expect(invoke("getTidewellUiMcpCommand")).rejects.toThrow("no UI control client");
  await expect(invoke("__evalRelaunch")).rejects.toThrow(
    "Desktop bridge method is not implemented yet: __evalRelaunch",
  );
});
