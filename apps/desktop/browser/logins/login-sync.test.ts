import { readdirSync, readFileSync, renameSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { openCookieDatabase } from "@tidewell/browser-logins/files";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { writeChromiumStore } from "../../../../packages/browser-logins/stores.fixture.ts";
import { Copies } from "./copies.ts";
import type { BrowserLoginSync, BrowserLoginSyncOptions, Confirmation } from "./login-sync.ts";
import {
  createLogins,
  firefoxProfile,
  IN_A_DAY,
  later,
  login,
  TestSession,
  temporaryHome,
} from "./logins.fixture.ts";
import { reconcileCookies } from "./managed-cookies.ts";

const CANCELLED = "Browser login sync setup was cancelled.";
const PAUSED = "Browser login sync is paused or not configured.";
const UNAVAILABLE = "Browser login sync is unavailable in this managed Desktop context.";

let home: string;
let firefox: ReturnType<typeof firefoxProfile>;
let session: TestSession;

beforeEach(() => {
  vi.unstubAllEnvs();
  home = temporaryHome();
  // The import puts its copies of the database into this folder.
  vi.stubEnv("TMPDIR", home);
  firefox = firefoxProfile(home);
  session = new TestSession();
});

const create = (options: Partial<BrowserLoginSyncOptions> = {}) =>
  createLogins({ home, statePath: join(home, "app/state.json"), getSession: () => session, ...options });

const copies = () => readdirSync(home).filter((name) => name.startsWith("tidewell-login-sync-"));

describe("setting up", () => {
  test("asks before each step, reads nothing after a no, and keeps no value", async () => {
    firefox.write(
      login("shop.example", "secret-1"),
      login("mybank.example", "secret-2"),
      login("x.example", "s", { httpOnly: false }),
    );
    let refused: Confirmation["action"] | undefined = "discover";
    const openDatabase = vi.fn(openCookieDatabase);
    const { sync, asked } = create({
      openDatabase,
      confirmUserAction: async ({ action }) => action !== refused,
    });
    await expect(sync.listSources()).rejects.toThrow(CANCELLED);
    refused = "read";
    const { profiles } = await sync.listSources();
    const source = { id: "firefox:ab12.person", browser: "firefox", label: "Firefox", profile: "person" };
    expect(profiles).toEqual([source]);
    await expect(sync.preview({ sourceId: source.id })).rejects.toThrow(CANCELLED);
    expect(openDatabase).not.toHaveBeenCalled();
    refused = "configure";
    const preview = await sync.preview({ sourceId: source.id });
    expect(preview).toMatchObject({ source, cookieCount: 2, undecryptable: 0 });
    expect(preview.sites.map(({ site, preselected }) => [site, preselected])).toEqual([
      ["mybank.example", false],
      ["shop.example", true],
    ]);
    const request = { previewId: preview.previewId, sites: ["www.shop.example", "elsewhere.example"] };
    await expect(sync.configure(request)).rejects.toThrow(CANCELLED);
    expect(openDatabase).toHaveBeenCalledTimes(1);
    await expect(sync.configure(request)).rejects.toThrow("This setup preview has expired.");
    refused = undefined;
    const { previewId } = await sync.preview({ sourceId: source.id });
    await sync.configure({ ...request, previewId });
    expect(asked.at(-1)).toEqual({ action: "configure", source, sites: ["shop.example"] });
    expect(session.values).toEqual({ "shop.example sid": "secret-1" });

    expect(statSync(join(home, "app/state.json")).mode & 0o777).toBe(0o600);
    const file = readFileSync(join(home, "app/state.json"), "utf8");
    expect(JSON.stringify([preview, await sync.getState(), asked]) + file).not.toContain("secret");
    expect(JSON.parse(file)).toEqual({
      version: 1,
      userEnabled: true,
      source,
      selectedSites: ["shop.example"],
      managedCookies: [{ host: "shop.example", name: "sid", path: "/", secure: false, site: "shop.example" }],
      lastSyncedAt: expect.any(Number),
      sourceFingerprint: expect.stringMatching(/^[0-9a-f]{64}$/),
    });
    expect(copies()).toEqual([]);
  });

  test("is not for computers whose organisation forbids it", async () => {
    const { sync, asked, setUp } = create({ initialPolicyAllowed: false });
    await expect(setUp("shop.example")).rejects.toThrow(UNAVAILABLE);
    expect(asked).toEqual([]);
    expect(await sync.getState()).toEqual({
      policyAllowed: false,
      configured: false,
      active: false,
      source: null,
      selectedSites: [],
      status: "policy_off",
      lastSyncedAt: null,
      errorCode: null,
      managedCookieCount: 0,
    });
  });
});

describe("an import that was set up", () => {
  test("follows what changes and goes, and touches neither the source nor other cookies", async () => {
    const { sync, setUp } = create();
    firefox.write(
      login("shop.example", "1"),
      login("shop.example", "1", { name: "b" }),
      login("x.example", "1"),
    );
    await setUp("shop.example");
    await session.cookies.set([{ name: "own", value: "1", url: "http://shop.example" }]);
    const expired = login("shop.example", "2", { name: "old", expiresAt: 1_000_000_000 });
    firefox.write(login("shop.example", "2"), expired, login("x.example", "2"));
    const before = readFileSync(firefox.path);
    expect(await sync.syncNow()).toEqual({
      sites: [{ site: "shop.example", synced: 1, failed: 0, removed: 1 }],
    });
    expect(session.values).toEqual({ "shop.example own": "1", "shop.example sid": "2" });
    expect(readFileSync(firefox.path).equals(before)).toBe(true);
    rmSync(firefox.path);
    await expect(sync.syncNow()).rejects.toThrow("Browser login sync failed (source_missing).");
    expect(session.values).toEqual({ "shop.example own": "1", "shop.example sid": "2" });
  });

  test("is paused in a new process, with all that it has to take back", async () => {
    firefox.write(login("shop.example", "1"));
    await create().setUp("shop.example");
    const { sync } = create();
    expect(await sync.getState()).toMatchObject({ configured: true, active: false, status: "paused" });
    await expect(sync.syncNow()).rejects.toThrow(PAUSED);
    firefox.write(login("shop.example", "2"));
    await sync.resume();
    expect(session.values).toEqual({ "shop.example sid": "2" });
    expect((await sync.stopSite("shop.example")).sites).toMatchObject([{ removed: 1 }]);
    expect(session.values).toEqual({});
    await expect(sync.resume()).rejects.toThrow("Set up browser login sync first.");
  });

  test("resumes only what the person was asked about", async () => {
    firefox.write(login("shop.example", "1"));
    const { sync, setUp } = create({
      async confirmUserAction({ action }) {
        if (action === "resume") await setUp("news.example");
        return true;
      },
    });
    await setUp("shop.example");
    await sync.pause();
    // This profile comes first in the list.
    firefoxProfile(home, "aa00.other").write(login("news.example", "1"));
    await expect(sync.resume()).rejects.toThrow("sync-cancelled");
    expect(await sync.getState()).toMatchObject({ selectedSites: ["news.example"], status: "synced" });
  });

  test("leaves alone what a site has made here since, also in the next process, until the source has news", async () => {
    const ended = login("shop.example", "ended");
    const other = (value: string) => login("news.example", value);
    firefox.write(ended, other("1"));
    const { sync, setUp } = create();
    await setUp("shop.example", "news.example");
    const signIn = (value: string) =>
      session.cookies.set([{ name: "sid", value, url: "http://shop.example" }]);
    await signIn("own");
    firefox.write(ended, other("2"));
    await sync.syncNow();
    const values = { "shop.example sid": "own", "news.example sid": "2" };
    expect(session.values).toEqual(values);
    expect(await sync.getState()).toMatchObject({ managedCookieCount: 1 });

    const next = create().sync;
    // A later end of the same sign-in is no new one.
    firefox.write({ ...ended, expiresAt: IN_A_DAY + 1 }, other("2"));
    await next.resume();
    expect(session.values).toEqual(values);
    firefox.write(login("shop.example", "new"), other("2"));
    await next.syncNow();
    expect(session.values).toEqual({ ...values, "shop.example sid": "new" });
    // The site changes its cookie after the last sync.
    await signIn("own");
    await next.disconnect({ forgetSynced: true });
    expect(session.values).toEqual({ "shop.example sid": "own" });
  });

  test("lasts as long as its source, and doesn't sign anybody in again who has signed out here", async () => {
    const soon = Math.floor(Date.now() / 1000) + 60;
    let now = Date.now();
    firefox.write(login("shop.example", "1", { expiresAt: soon }));
    const { sync, setUp } = create({ now: () => now });
    await setUp("shop.example");
    const writes = vi.spyOn(session.cookies, "set");
    await sync.syncNow();
    expect(writes).not.toHaveBeenCalled();
    firefox.write(login("shop.example", "1", { expiresAt: soon + 60 }));
    await sync.syncNow();
    expect(writes).toHaveBeenCalledTimes(1);

    session.stored = [];
    firefox.write(login("shop.example", "1"));
    await sync.syncNow();
    expect(session.values).toEqual({});
    // The cookie has run out by itself, as far as anybody knows.
    now = (soon + 120) * 1000;
    await sync.syncNow();
    expect(session.values).toEqual({ "shop.example sid": "1" });
  });

  test("takes nothing but sign-ins of the chosen sites, whatever was read", async () => {
    const cookie = {
      name: "sid",
      value: "1",
      path: "/",
      secure: false,
      httpOnly: true,
      expiresAt: null,
      lastAccessedAt: 0,
    };
    const cookies = [
      { ...cookie, host: "shop.example" },
      { ...cookie, host: "shop.example", name: "script", httpOnly: false },
      { ...cookie, host: "news.example" },
    ];
    const about = { session, cookies, sites: ["shop.example"], managed: [], isComplete: true, isAnew: true };
    await reconcileCookies({
      ...about,
      copies: new Copies(),
      now: Date.now,
      isCurrent: () => true,
      publish: () => {},
    });
    expect(session.values).toEqual({ "shop.example sid": "1" });
  });

  test("hears of changes from the file system too", async () => {
    firefox.write(login("shop.example", "1"));
    const { setUp } = create({ watchSource: undefined, watchDebounceMs: 1 });
    await setUp("shop.example");
    // Watching begins a moment after the set-up, so write until a change is noticed.
    await expect
      .poll(() => {
        firefox.write(login("shop.example", "2"));
        return session.values;
      })
      .toEqual({ "shop.example sid": "2" });
  });

  test("recovers by itself when its source was away for a moment", async () => {
    firefox.write(login("shop.example", "1"));
    const { sync, setUp } = create({ pollIntervalMs: 10 });
    await setUp("shop.example");
    renameSync(firefox.path, join(home, "away"));
    await expect.poll(() => sync.getState()).toMatchObject({ status: "error", errorCode: "source_missing" });
    renameSync(join(home, "away"), firefox.path);
    await expect.poll(() => sync.getState()).toMatchObject({ status: "synced", errorCode: null });
  });
});

describe("taking back", () => {
  /** Holds the next write of the built-in browser. `begun` settles when that write is due. */
  function holdWrites() {
    const { promise: gate, resolve: release } = later<void>();
    const { promise: begun, resolve: begin } = later<void>();
    session.gate = gate;
    session.onChange = () => begin();
    return { begun, release };
  }

  test.each<[string, (sync: BrowserLoginSync) => Promise<unknown>, object, object]>([
    [
      "pausing",
      (sync) => sync.pause(),
      { "shop.example sid": "2", "news.example sid": "1" },
      { status: "paused", managedCookieCount: 2 },
    ],
    [
      "forbidding it",
      (sync) => sync.setPolicyAllowed(false),
      { "shop.example sid": "2", "news.example sid": "1" },
      { status: "policy_off", active: false, managedCookieCount: 2 },
    ],
    [
      "stopping a site",
      (sync) => sync.stopSite("shop.example"),
      { "news.example sid": "1" },
      { active: true, selectedSites: ["news.example"], managedCookieCount: 1 },
    ],
    [
      "disconnecting",
      (sync) => sync.disconnect({ forgetSynced: true }),
      {},
      { status: "not_configured", managedCookieCount: 0 },
    ],
  ])("%s cuts off a sync, and knows everything that it has written", async (_, act, values, state) => {
    const { sync, setUp } = create();
    firefox.write(login("shop.example", "1"), login("news.example", "1"));
    await setUp("shop.example", "news.example");
    await session.cookies.set([{ name: "own", value: "1", url: "http://shop.example" }]);
    firefox.write(
      login("shop.example", "2"),
      login("news.example", "2"),
      login("shop.example", "2", { name: "late" }),
    );
    const { begun, release } = holdWrites();
    const running = expect(sync.syncNow()).rejects.toThrow("Browser login sync failed (read_failed).");
    await begun;
    const done = act(sync);
    await expect(sync.syncNow()).rejects.toThrow(/paused or not configured|unavailable/);
    release();
    await Promise.all([running, done]);
    expect(session.values).toEqual({ ...values, "shop.example own": "1" });
    expect(await sync.getState()).toMatchObject({ ...state, errorCode: null });
    const { managedCookies } = JSON.parse(readFileSync(join(home, "app/state.json"), "utf8"));
    expect(managedCookies).toHaveLength((await sync.getState()).managedCookieCount);
  });

  test("from one site lets the others catch up", async () => {
    const { sync, setUp } = create({ pollIntervalMs: 10 });
    firefox.write(login("shop.example", "1"), login("news.example", "1"));
    await setUp("shop.example", "news.example");
    const { begun, release } = holdWrites();
    firefox.write(login("shop.example", "2"), login("news.example", "2"));
    const running = sync.syncNow().catch(() => {});
    await begun;
    const stopped = sync.stopSite("shop.example");
    release();
    await Promise.all([running, stopped]);
    await expect
      .poll(() => sync.getState())
      .toMatchObject({ status: "synced", selectedSites: ["news.example"] });
  });

  test("during the set-up leaves nothing behind, whether the values are being read or written", async () => {
    const { sync, setUp } = create();
    firefox.write(login("shop.example", "1"), login("shop.example", "1", { name: "late" }));
    const { begun, release } = holdWrites();
    const configuring = expect(setUp("shop.example")).rejects.toThrow("sync-cancelled");
    await begun;
    const disconnected = sync.disconnect({ forgetSynced: true });
    release();
    await Promise.all([configuring, disconnected]);
    expect(session.values).toEqual({});

    const asked = later<string>();
    const password = later<string>();
    writeChromiumStore(macChrome(), "pw", [login("shop.example", "1")]);
    const readKeychainPassword = (service: string) => {
      asked.resolve(service);
      return password.promise;
    };
    const mac = create({ platform: "darwin", readKeychainPassword });
    const reading = expect(mac.setUp("shop.example")).rejects.toThrow("sync-cancelled");
    await asked.promise;
    // Disconnecting must not wait for the system's question, which may stay open for minutes.
    await mac.sync.disconnect({ forgetSynced: true });
    password.resolve("pw");
    await reading;
    expect(session.values).toEqual({});
    expect(await mac.sync.getState()).toMatchObject({ configured: false });
  });

  test("what could not be removed is kept in mind for the next try", async () => {
    const { sync, setUp } = create();
    firefox.write(login("shop.example", "1"));
    await setUp("shop.example");
    session.gate = Promise.reject(new Error("gone"));
    session.gate.catch(() => {});
    expect((await sync.stopSite("shop.example")).sites).toMatchObject([{ failed: 1 }]);
    expect(await sync.getState()).toMatchObject({ active: false, errorCode: "target_remove_failed" });
    await sync.disconnect({ forgetSynced: true });
    expect(session.values).toEqual({});
  });

  test("an app that is closed in the middle of the set-up knows afterwards what it has to take back", async () => {
    const { sync, setUp } = create();
    firefox.write(login("shop.example", "1"), login("shop.example", "1", { name: "late" }));
    const { begun, release } = holdWrites();
    const configuring = expect(setUp("shop.example")).rejects.toThrow("sync-cancelled");
    await begun;
    sync.shutdown();
    release();
    await configuring;
    await expect.poll(async () => (await create().sync.getState()).managedCookieCount).toBe(1);
    expect(Object.keys(session.values)).toHaveLength(1);
  });
});

const macChrome = () => join(home, "Library/Application Support/Google/Chrome/Default/Cookies");

describe("a browser that seals its cookies", () => {
  test("is read with the system's key, asked for once, and not again after a no", async () => {
    writeChromiumStore(macChrome(), "pw", [login("shop.example", "1")]);
    const readKeychainPassword = vi.fn(async (_service: string) => "pw");
    const { sync, setUp } = create({ platform: "darwin", readKeychainPassword, pollIntervalMs: 1 });
    const { profiles } = await sync.listSources();
    await sync.preview({ sourceId: profiles[0]?.id });
    expect(readKeychainPassword).not.toHaveBeenCalled();
    await setUp("shop.example");
    await sync.syncNow();
    expect(readKeychainPassword.mock.calls).toEqual([["Chrome Safe Storage"]]);
    expect(session.values).toEqual({ "shop.example sid": "1" });

    await sync.pause();
    readKeychainPassword.mockRejectedValue(new Error("key-denied"));
    writeChromiumStore(macChrome(), "pw", [login("shop.example", "2")]);
    await expect(sync.resume()).rejects.toThrow("Browser login sync failed (key_denied).");
    const looks = vi.spyOn(sync.sources, "discoverProfiles");
    await expect.poll(() => looks.mock.calls.length).toBeGreaterThan(3);
    expect(readKeychainPassword).toHaveBeenCalledTimes(2);
  });

  test("can be paused while the system still asks for the key", async () => {
    writeChromiumStore(macChrome(), "pw", [login("shop.example", "1")]);
    const readKeychainPassword = vi.fn(async (_service: string) => "pw");
    const { sync, setUp } = create({ platform: "darwin", readKeychainPassword });
    await setUp("shop.example");
    await sync.pause();
    writeChromiumStore(macChrome(), "pw", [login("shop.example", "2")]);
    const asked = later<void>();
    const password = later<string>();
    readKeychainPassword.mockImplementationOnce(() => {
      asked.resolve();
      return password.promise;
    });
    const resuming = sync.resume();
    await asked.promise;
    expect(await sync.pause()).toMatchObject({ status: "paused" });
    password.resolve("pw");
    expect(await resuming).toEqual({ sites: [] });
    expect(session.values).toEqual({ "shop.example sid": "1" });
    // A key that came too late is not kept, so the system is asked again.
    await sync.resume();
    expect(readKeychainPassword).toHaveBeenCalledTimes(3);
    expect(session.values).toEqual({ "shop.example sid": "2" });
  });

  test("takes nothing away when a value can't be read", async () => {
    writeChromiumStore(macChrome(), "pw", [
      login("shop.example", "1"),
      login("shop.example", "1", { name: "b" }),
    ]);
    const { sync, setUp } = create({ platform: "darwin", readKeychainPassword: async () => "pw" });
    await setUp("shop.example");
    writeChromiumStore(macChrome(), "other", [login("shop.example", "2")]);
    await sync.syncNow();
    expect(session.values).toEqual({ "shop.example sid": "1", "shop.example b": "1" });
    expect(await sync.getState()).toMatchObject({ status: "error", errorCode: "incomplete_source" });
  });
});
