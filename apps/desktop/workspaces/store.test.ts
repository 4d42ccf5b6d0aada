/*
 * Runs the workspace store against real files in a temporary folder, which stands for both the
 * person's home and the app's user data. Each test gets an empty folder, and `makeStore` builds a
 * store over it. Stores made in one test share the files but not their own variables, so a second
 * store shows what was really written to disk. Consent is given to everything unless a test passes
 * its own. The groups cover the list, a workspace's own configuration and the organisation's file.
 */
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  workspaceIdForPath,
  workspaceIdForTidewell,
} from "@tidewell/server/platform/model/workspace-records.ts";
import { ORGANIZATION_LINK_KEY } from "@tidewell/types";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { TRUSTS_ALL } from "./folder-consent.fixture.ts";
import { createFolderConsent } from "./folder-consent.ts";
import { createWorkspaceStore } from "./index.ts";

let root: string;
let home: string;
let userData: string;
let listPath: string;

// The paths are set anew for each test, so code that runs while the tests are being collected
// can't use them yet.
beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "tidewell-store-"));
  home = join(root, "home");
  userData = join(root, "profile");
  listPath = join(userData, "tidewell-workspaces.json");
  await Promise.all([mkdir(home), mkdir(userData)]);
  // Damaged lists are reported with `console.warn`, which would fill the test output.
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(root, { recursive: true, force: true });
});

/**
 * `env` is empty by default and not `process.env`, so variables of the machine that runs the tests
 * can't lead the store to real files.
 */
function makeStore(env: NodeJS.ProcessEnv = {}, requireSignin = false, consent = TRUSTS_ALL) {
  return createWorkspaceStore({
    consent,
    app: { path: (folder) => (folder === "userData" ? userData : home) },
    baseUrl: "https://cloud.example",
    requireSignin,
    env,
  });
}

it("asks anew about a folder in the place of one that was taken from the list", async () => {
  // Answers each question with 0, which counts as a yes here: the calls to `createWorkspace` below
  // go through.
  const messageBox = vi.fn(async () => 0);
  const consent = createFolderConsent({
    ownFolder: "/nowhere",
    desk: { messageBox },
    filePath: join(userData, "trusted.json"),
    isShown: async () => true,
  });
  const store = makeStore({}, false, consent);
  const folderPath = join(root, "download");
  await mkdir(join(folderPath, ".opencode/tools"), { recursive: true });
  await writeFile(join(folderPath, ".opencode/tools/a.ts"), "");
  await store.createWorkspace({ folderPath });
  // The second opening relies on the remembered answer, so the count stays at one.
  await store.createWorkspace({ folderPath });
  expect(messageBox).toHaveBeenCalledTimes(1);
  // The id follows from the path, so the list needn't be read for it. Forgetting drops the consent
  // along with the entry, which is why the next opening asks a second time.
  await store.forgetWorkspace(workspaceIdForPath(folderPath));
  await store.createWorkspace({ folderPath });
  expect(messageBox).toHaveBeenCalledTimes(2);
});

/**
 * The mask drops the file type from the mode and leaves the permission bits, e.g. 0o600.
 */
const modeOf = async (path: string) => (await stat(path)).mode & 0o777;
const readJson = async (path: string) => JSON.parse(await readFile(path, "utf8"));

describe("the list of workspaces", () => {
  it("opens folders, remembers labels and forgets, in a file of its owner alone", async () => {
    const store = makeStore();
    const path = join(root, "work");
    const id = workspaceIdForPath(path);
    // The folder doesn't exist yet and is named with a closing slash. The entry must hold the path
    // without it, or the same folder could get a second id.
    const opened = await store.createWorkspace({ folderPath: `${path}/` });
    expect(opened).toMatchObject({ selectedId: id, activeId: id, watchedId: id });
    expect(opened.workspaces).toEqual([
      { id, path, name: "work", workspaceType: "local", preset: "starter" },
    ]);
    expect(await store.readWorkspaceTidewellConfig(path)).toMatchObject({ authorizedRoots: [path] });

    await store.updateWorkspaceDisplayName({ workspaceId: id, displayName: "Mine" });
    // Opening a known folder again must neither add an entry nor lose the label: `toMatchObject`
    // also compares the length of the array below.
    await store.createWorkspace({ folderPath: path });
    await store.setRuntimeActiveWorkspace(" ");
    // Reads the raw file, in which the selection is stored as `selectedWorkspaceId`, while the
    // state in memory calls it `selectedId`.
    expect(await readJson(listPath)).toMatchObject({
      selectedWorkspaceId: id,
      watchedId: null,
      workspaces: [{ id, displayName: "Mine" }],
    });
    expect(await modeOf(listPath)).toBe(0o600);

    const empty = { selectedId: "", activeId: null, watchedId: null, workspaces: [] };
    expect(await store.forgetWorkspace(id)).toMatchObject(empty);
    // A stored list without entries is still a valid one, so a new store takes it as it is and
    // doesn't rebuild it from the server's settings.
    expect(await makeStore().readWorkspaceState()).toEqual(empty);
  });

  // A file named `.opencode` stands where a folder would have to be made, so nothing can be
  // written under that name. The workspace opens all the same.
  it("opens a folder in which nothing can be written, and makes none of a mistyped path", async () => {
    const store = makeStore();
    const folderPath = join(root, "work");
    await mkdir(folderPath);
    // As root, the tests may write everywhere else.
    await writeFile(join(folderPath, ".opencode"), "a file");
    const typed = { folderPath, mustExist: true };
    expect((await store.createWorkspace(typed)).workspaces).toMatchObject([{ path: folderPath }]);
    const slip = store.createWorkspace({ ...typed, folderPath: join(root, "wrok") });
    await expect(slip).rejects.toThrow(`There is no folder ${join(root, "wrok")}.`);
    const file = store.createWorkspace({ ...typed, folderPath: join(folderPath, ".opencode") });
    await expect(file).rejects.toThrow("is a file");
    // Shows that the refused `wrok` wasn't made: the check for `mustExist` runs before the folder
    // would be created.
    expect((await readdir(root)).sort()).toEqual(["home", "profile", "work"]);
  });

  it("loses none of the changes that are made at once", async () => {
    const store = makeStore();
    const names = Array.from({ length: 12 }, (_, index) => `w${index}`);
    // Each change loads and stores the list within one turn of `changeFile`. If two of them loaded
    // the same state, the later write would drop the entry of the earlier one.
    await Promise.all(names.map((name) => store.createWorkspace({ folderPath: join(root, name) })));
    // Both sides are sorted, because the order of the entries isn't what is tested, and as text
    // `w10` comes before `w2`.
    expect((await store.readWorkspaceState()).workspaces.map(({ name }) => name).sort()).toEqual(
      names.sort(),
    );
  });

  it("takes what is usable of a stored list", async () => {
    // Of these ten items three survive. `second` has the same folder as `first` and is dropped,
    // the other `first` gets an id from its path, and the remote one without an id gets one from
    // its address. The remote `r` has no address and goes.
    const stored = `{ "selectedId": "second", "watchedId": 7, "workspaces": [
      null, "text", { "id": "nowhere" }, { "id": "relative", "path": "x" }, { "path": 1 },
      { "id": "first", "path": "/work/", "name": 5, "future": { "kept": true }, "__proto__": { "bad": 1 } },
      { "id": "second", "path": "/work" },
      { "id": "first", "path": "/other" },
      { "workspaceType": "remote", "tidewellHostUrl": " https://far.example ", "tidewellWorkspaceId": "x" },
      { "workspaceType": "remote", "id": "r" } ] }`;
    // The file begins with a byte order mark, which must not make the list count as damaged.
    await writeFile(listPath, `\uFEFF${stored}`);
    const store = makeStore();
    const { workspaces, selectedId, watchedId } = await store.readWorkspaceState();
    // `second` was selected, but its folder is now listed as `first`, so the selection moves
    // there. A `watchedId` that is a number becomes null.
    expect({ selectedId, watchedId }).toEqual({ selectedId: "first", watchedId: null });
    expect(workspaces.map(({ id, path }) => [id, path])).toEqual([
      ["first", "/work"],
      [workspaceIdForPath("/other"), "/other"],
      [workspaceIdForTidewell("https://far.example", "x"), ""],
    ]);
    // The name 5 is no text and is left out, while the unknown field `future` is kept.
    expect(workspaces[0]).toEqual({
      id: "first",
      path: "/work",
      workspaceType: "local",
      future: { kept: true },
    });
    // `JSON.parse` makes an ordinary own key of `__proto__`, so copying unknown fields could carry
    // it along.
    expect(Object.keys(workspaces[0] ?? {})).not.toContain("__proto__");
    expect(await store.listLocalWorkspacePaths()).toEqual(["/work", "/other"]);
    expect(await store.listRemoteWorkspaceUrlPrefixes()).toEqual(["https://far.example"]);
  });

  // The first text breaks off and is no JSON. The second is valid JSON, but its `workspaces` is an
  // object and not an array, which counts as damage too.
  it.each(['{"workspaces": [{"id"', '{"workspaces": {"0": {}}}'])(
    "comes back from the server's configuration when it is missing or damaged: %s",
    async (damaged) => {
      await mkdir(join(home, ".config/tidewell"), { recursive: true });
      const server = { workspaces: [{ path: "/one" }, { path: "/two", opencodePassword: "engine" }] };
      await writeFile(join(home, ".config/tidewell/server.json"), JSON.stringify(server));
      await writeFile(listPath, damaged);
      const store = makeStore();
      const state = await store.readWorkspaceState();
      expect(state.workspaces.map(({ path }) => path)).toEqual(["/one", "/two"]);
      expect(state.selectedId).toBe(workspaceIdForPath("/one"));
      // The server's settings hold a password for `/two`, which must not get into the rebuilt
      // list.
      expect(await readFile(listPath, "utf8")).not.toContain("engine");
      const backup = (await readdir(userData)).find((name) => name.includes(".tidewell-backup-")) ?? "";
      expect(await readFile(join(userData, backup), "utf8")).toBe(damaged);
      expect(store.damagedList()).toBe(join(userData, backup));
      // A folder in the place of the list can't be read as a file. It is treated as a damaged
      // list: moved away, and the same state rebuilt.
      await rm(listPath);
      await mkdir(listPath);
      expect(await makeStore().readWorkspaceState()).toEqual(state);
    },
  );

  it("keeps remote workspaces under their ids, without the other host's token", async () => {
    const store = makeStore();
    const created = await store.createRemoteWorkspace({
      baseUrl: "https://far.example/w/ws_1/x",
      tidewellToken: "client",
      tidewellHostToken: "host",
    });
    expect(created.workspaces).toMatchObject([{ baseUrl: "https://far.example" }]);
    const id = created.workspaces[0]?.id;
    // The quotes in the search text make it match the token as a whole value, and not a part of
    // some longer word.
    expect(await readFile(listPath, "utf8")).not.toContain('"host"');
    // The new address names no workspace, so `ws_1` and the token stay from the known entry. The
    // id stays as well, although a new entry with this address would get another.
    const input = { workspaceId: id, baseUrl: "https://moved.example", displayName: "Far" };
    expect((await store.updateRemoteWorkspace(input)).workspaces).toMatchObject([
      {
        id,
        tidewellHostUrl: "https://moved.example",
        tidewellWorkspaceId: "ws_1",
        tidewellToken: "client",
        displayName: "Far",
      },
    ]);
    await expect(store.createRemoteWorkspace({ baseUrl: "file:///etc" })).rejects.toThrow("must start with");
    await expect(store.updateRemoteWorkspace({ workspaceId: "x" })).rejects.toThrow("Unknown workspaceId");
  });

  it("is taken over from an older version once", async () => {
    const store = makeStore();
    // There is no older file yet, so nothing is taken over.
    expect(await store.migrateLegacyDesktopWorkspaceStateIfNeeded()).toBe(false);
    await writeFile(join(userData, "workspace-state.json"), '{"workspaces":[{"path":"/old"}]}');
    expect(await store.migrateLegacyDesktopWorkspaceStateIfNeeded()).toBe(true);
    // The list exists by now, and an existing list is never overwritten by the older one.
    expect(await store.migrateLegacyDesktopWorkspaceStateIfNeeded()).toBe(false);
    expect(await modeOf(listPath)).toBe(0o600);
    expect(await store.listLocalWorkspacePaths()).toEqual(["/old"]);
  });

  it("begins with a folder to write in, unless something is in its way", async () => {
    const folderPath = join(home, "Velmora Chat");
    await writeFile(folderPath, "a file");
    // With a file in the way, the result names the folder that couldn't be opened. The attempt
    // isn't used up by this: once the file is gone, the next start opens the folder and returns
    // nothing.
    expect(await makeStore().bootstrapFirstLaunchWorkspace()).toMatchObject({ folderPath });
    await rm(folderPath);
    expect(await makeStore().bootstrapFirstLaunchWorkspace()).toBeUndefined();
    expect(await makeStore().listLocalWorkspacePaths()).toEqual([folderPath]);

    const { workspaces } = await makeStore().readWorkspaceState();
    await makeStore().forgetWorkspace(workspaces[0]?.id ?? "");
    // Someone who has forgotten the first workspace doesn't get it back at the next start.
    await makeStore().bootstrapFirstLaunchWorkspace();
    expect(await makeStore().listLocalWorkspacePaths()).toEqual([]);
  });
});

describe("a workspace's own configuration", () => {
  it("gains folders, and is never written outside the workspace", async () => {
    const store = makeStore();
    const workspacePath = join(root, "work");
    await store.createWorkspace({ folderPath: workspacePath });
    // `/a` is added twice and all three calls run at once, yet each folder must be there a single
    // time, beside the workspace's own.
    await Promise.all(
      ["/a", "/b", "/a"].map((folderPath) => store.addAuthorizedRoot({ workspacePath, folderPath })),
    );
    const { authorizedRoots } = await store.readWorkspaceTidewellConfig(workspacePath);
    expect(authorizedRoots.sort()).toEqual(["/a", "/b", workspacePath]);

    const linked = join(root, "linked");
    await mkdir(linked);
    // Leads `.opencode` out of the workspace and into `home`, so a configuration written through
    // the link would land there.
    await symlink(home, join(linked, ".opencode"));
    await store.createWorkspace({ folderPath: linked });
    const config = store.defaultWorkspaceTidewellConfig(linked);
    await expect(store.writeWorkspaceTidewellConfig(linked, config)).rejects.toThrow("escapes");
    // Neither the opening of the linked folder nor the refused write has left anything in `home`.
    expect(await readdir(home)).toEqual([]);
  });
});

describe("the organisation's configuration", () => {
  // Functions and not constants, because `root` has no value until `beforeEach` has run.
  const canonical = () => join(root, "config/tidewell/desktop-bootstrap.json");
  const env = () => ({ XDG_CONFIG_HOME: join(root, "config") });

  it("requires what it must, is its owner's alone, and has defaults without a file", async () => {
    const store = makeStore(env());
    const defaults = { baseUrl: "https://cloud.example", requireSignin: false, fromFile: false };
    expect(store.readDesktopBootstrapConfigSync()).toEqual(defaults);
    const given = { baseUrl: " https://own.example ", brandAppName: "x".repeat(70), brandIconUrl: " " };
    // `fromFile` isn't stored, "yes" doesn't count as true for `requireSignin`, the name of 70
    // characters is cut to 64, and the blank icon address is left out.
    const stored = await store.setDesktopBootstrapConfig({ ...given, fromFile: true, requireSignin: "yes" });
    expect(stored).toEqual({
      baseUrl: "https://own.example",
      requireSignin: false,
      brandAppName: "x".repeat(64),
      writtenAt: expect.stringMatching(/^\d{4}-.*Z$/),
    });
    expect(await readJson(canonical())).toEqual(stored);
    expect(await modeOf(canonical())).toBe(0o600);
    // The file says false here, and the option of the store overrules it.
    expect(makeStore(env(), true).readDesktopBootstrapConfigSync()).toMatchObject({ requireSignin: true });

    // A file that can't be parsed gives the same defaults as a missing one, and the reset below
    // removes it nevertheless.
    await writeFile(canonical(), "{");
    expect(await store.getDesktopBootstrapConfig()).toEqual(defaults);
    await store.resetTidewellState();
    expect(await store.debugDesktopBootstrapConfig()).toMatchObject({ exists: false, error: null });
  });

  it("follows a newer file of an older version, but not beside a file that was named", async () => {
    const legacy = join(home, ".config/tidewell/desktop-bootstrap.json");
    await mkdir(join(home, ".config/tidewell"), { recursive: true });
    await writeFile(legacy, '{"baseUrl":"https://old.example","claimLinks":[{"token":"once"}]}');
    // Readable by others, so that the check for 0o600 further down shows that the new file doesn't
    // take over this mode.
    await chmod(legacy, 0o644);
    const named = makeStore({ ...env(), TIDEWELL_DESKTOP_BOOTSTRAP_PATH: join(root, "named.json") });
    // The named file doesn't exist yet, and the older one in `home` must not stand in for it.
    expect(named.readDesktopBootstrapConfigSync().fromFile).toBe(false);
    // A file of somebody else must not be removed.
    await writeFile(join(root, "named.json"), '{"compilerOptions":{}}');
    await named.resetTidewellState();
    expect(await readJson(join(root, "named.json"))).toEqual({ compilerOptions: {} });

    const store = makeStore(env());
    expect(await store.getDesktopBootstrapConfig()).toMatchObject({
      baseUrl: "https://old.example",
      fromFile: true,
    });
    // Reading alone has written the older settings to the usual place, or there would be no file
    // to ask for its mode.
    expect(await modeOf(canonical())).toBe(0o600);
    await store.setDesktopBootstrapConfig({ baseUrl: "https://new.example" });
    expect(store.readDesktopBootstrapConfigSync().baseUrl).toBe("https://new.example");
  });

  it("trusts the control plane of a verified link, and no other that a page names", async () => {
    const store = makeStore(env());
    // Reads the file anew at each call, since the link must be judged by what is stored and not by
    // what a call returns.
    const linkIn = async () => (await readJson(canonical()))[ORGANIZATION_LINK_KEY];
    const baseUrl = "https://own.example";
    const forged = { [ORGANIZATION_LINK_KEY]: { completedAt: "now", baseUrl: "https://evil.example" } };
    // A link in the input is dropped: only `linkOrganization` may bring one into the file.
    await store.setDesktopBootstrapConfig({ baseUrl, ...forged });
    expect(await linkIn()).toBeUndefined();
    await store.linkOrganization({ baseUrl });
    // The address is the linked one, so the stored link stays. It must still name that address and
    // not the one from the input.
    await store.setDesktopBootstrapConfig({ baseUrl, brandAppName: "Own", ...forged });
    expect(await linkIn()).toEqual({ completedAt: expect.any(String), baseUrl });
    // With another control plane the link no longer applies and is removed.
    await store.setDesktopBootstrapConfig({ baseUrl: "https://evil.example" });
    expect(await linkIn()).toBeUndefined();
  });
});
