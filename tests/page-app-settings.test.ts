// The settings of the app itself, against a stand-in for the desktop's side of the page bridge.
import { rm } from "node:fs/promises";
import { resolve } from "node:path";
import { expect, test } from "vitest";
import { type BrowserPage, openPage } from "./support/browser.ts";
import { startCloud } from "./support/cloud.ts";
import { click, fill, isReady, shows } from "./support/page.ts";
import { type ProgramOptions, startProgram } from "./support/program.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

/**
 * Replaces the bridge before the page's script runs. Members without an answer fail, as in an app without the feature.
 */
const DESKTOP = `{
  const calls = globalThis.calls = [];
  const nothing = () => () => {};
  const answering = (family, answers) => new Proxy({}, {
    get: (_, name) => name.startsWith("on") ? nothing : async (...args) => {
      calls.push([family + "." + name, ...args]);
      if (!(name in answers)) throw new Error("not implemented");
      return typeof answers[name] === "function" ? answers[name](...args) : answers[name];
    },
  });
  let launcher = { ownership: "tidewell", state: "needs_repair" };
  const commands = answering("desktop", {
    desktopIntegrationStatus: () => ({ supported: true, ...launcher }),
    desktopIntegrationInstall: { ok: false, error: "The disk is full." },
    desktopIntegrationRemove: () => {
      launcher = { ownership: "none", state: "not_integrated" };
      return { ok: true };
    },
    runtimeBootstrap: { ok: true, skipped: false },
    tidewellServerInfo: { running: true, baseUrl: location.origin, ownerToken: "client-token", hostToken: "host-token" },
    getDesktopBootstrapConfig: { requireSignin: false },
    organisationSessionKeep: (session) => Boolean(localStorage.kept = session ?? ""),
    organisationSessionRead: () => localStorage.kept || null,
    automationRunnerConfigure: { connected: false },
    appBuildInfo: { version: "1.0.0", tidewellDevMode: false },
    automationRunnerActivity: { running: null, failed: [], needsSignIn: false },
  });
  let logins = { policyAllowed: true, configured: false, status: "not_configured", selectedSites: [] };
  let downloaded = null;
  globalThis.loseDownload = () => { downloaded = null; };
  const source = { id: "s1", browser: "firefox", label: "Firefox", profile: "Work" };
  globalThis.__TIDEWELL_DESKTOP__ = {
    invokeDesktop: (name, ...args) => commands[name](...args),
    automationRunner: { onCredentialRejected: nothing },
    terminal: { onData: nothing, onExit: nothing, write: async () => {} },
    shell: answering("shell", {}),
    browser: answering("browser", {
      getState: { activeTabId: null, activeTabIdByOwner: {}, visibleSessionId: null, tabs: [] },
      setVisibleSession: null,
      hide: null,
    }),
    updater: answering("updater", {
      // As during a download.
      getChannel: () => new Promise(() => {}),
      check: (channel, version, options) => ({
        available: true,
        latestVersion: "1.1.0",
        ...(options?.preserveStaged && { stagedVersion: downloaded }),
      }),
      download: () => {
        downloaded = "1.1.0";
        return { ok: true };
      },
      installAndRestart: () => downloaded ? { ok: true } : { ok: false, reason: "update-not-downloaded" },
    }),
    recovery: answering("recovery", {
      list: { ok: true, releases: [{ id: "0.9.0", version: "0.9.0", marking: "previous" }] },
      use: { ok: false, reason: "That one is gone." },
    }),
    browserLogins: answering("browserLogins", {
      state: () => logins,
      sources: { availability: [], profiles: [source] },
      preview: { previewId: "p1", sites: [{ site: "a.example", preselected: true }, { site: "bank.example" }] },
      configure: ({ sites }) => {
        logins = { ...logins, configured: true, active: true, status: "synced", source, selectedSites: sites };
      },
      disableForManagedContext: () => {
        logins = { ...logins, policyAllowed: false, active: false, status: "policy_off" };
      },
      disconnect: () => {
        logins = { ...logins, configured: false };
      },
    }),
    nuke: answering("nuke", {
      preview: ({ preserveBootstrap }) => ({ deletePaths: preserveBootstrap ? ["/a"] : ["/a", "/b"] }),
      execute: { errors: [] },
    }),
    meta: { distribution: null, desktopBootstrap: null, platform: "linux" },
  };
}`;

async function openApp(options: ProgramOptions = {}) {
  const program = await startProgram({ ...options, env: { TIDEWELL_WEB_ROOT: resolve("apps/page/dist") } });
  const page = await openPage(program.url);
  await page.command("Page.enable", {});
  // Such a script runs only in documents loaded later, hence the reload after it.
  await page.command("Page.addScriptToEvaluateOnNewDocument", { source: DESKTOP });
  await page.command("Page.reload", {});
  // The first document has no bridge, so its presence shows that the reloaded one has taken over.
  await until(() => page.evaluate("globalThis.__TIDEWELL_DESKTOP__ !== undefined"));
  await isReady(page);
  return { program, page };
}

test("the app's own entries do what they say, and one without its feature stays away", async () => {
  const { page } = await openApp();
  await click(page, "Download");
  await shows(page, "Version 1.1.0 is ready.");
  await page.evaluate("loseDownload()");
  await click(page, "Restart now");
  await shows(page, "Version 1.1.0 is there. The update isn't here yet.");
  await click(page, "Settings");

  await click(page, "Updates");
  await shows(page, "You have version 1.0.0.");
  await click(page, "Look for updates");
  await click(page, "Download 1.1.0");
  await click(page, "Restart now");
  await called(page, ["updater.installAndRestart"]);
  await click(page, "Show them");
  await click(page, "Use");
  await click(page, "Restart with 0.9.0");
  // The reason comes from the bridge's answer, so the page must pass on the desktop's own words.
  await shows(page, "That one is gone.");

  // Go to another entry first, so that the event has to bring the page back to Updates and move
  // the focus there.
  await click(page, "Browser logins");
  await page.evaluate(`dispatchEvent(new CustomEvent("tidewell:app:check-for-updates"))`);
  await shows(page, "Version 1.1.0 is here.");
  expect(await page.evaluate("document.activeElement.innerText")).toBe("Updates");

  await click(page, "Browser logins");
  await click(page, "Choose a browser");
  await click(page, "Choose");
  await shows(page, "bank.example");
  await click(page, "Bring them over");
  // The preview offers two sites but preselects only `a.example`. Nothing was ticked by hand, so
  // `bank.example` must not be sent.
  await called(page, ["browserLogins.configure", { previewId: "p1", sites: ["a.example"] }]);
  await shows(page, "Up to date");
  await shows(page, "A sign-in that ends when Firefox closes can't be brought over.");

  // What was brought over can be taken back even where the organisation allows no more of it.
  await page.evaluate("__TIDEWELL_DESKTOP__.browserLogins.disableForManagedContext()");
  await click(page, "AppImage desktop integration");
  await click(page, "Browser logins");
  await shows(page, "Your organisation doesn't allow this.");
  expect(await page.evaluate("document.body.innerText")).not.toContain("Go on");
  await click(page, "Forget");
  await click(page, "Remove what was brought over");
  await called(page, ["browserLogins.disconnect", { forgetSynced: true }]);

  await click(page, "AppImage desktop integration");
  await click(page, "Repair it");
  await shows(page, "The disk is full.");
  await click(page, "Remove");
  await click(page, "Remove it");
  await shows(page, "Not there");

  await click(page, "Fresh start");
  // The preview lists one path when the bootstrap is preserved and two when it isn't, so the 1
  // shows which of them the page asked for.
  await shows(page, "What is removed from this computer (1)");
  await click(page, "Begin anew …");
  await shows(page, "Remove all of this and restart");
  // Opening the question must not remove anything yet; only the next click may.
  expect(await page.evaluate("calls.some(([name]) => name === 'nuke.execute')")).toBe(false);
  await click(page, "Remove and restart");
  await called(page, ["nuke.execute", { preserveBootstrap: true }]);
  expect(await page.evaluate("document.querySelector('[data-entry=crash-reports]')")).toBeNull();
});

test("who is signed in stays so after a restart, for Automations too, unless they have signed out elsewhere", async () => {
  const { program, page } = await openApp();
  // Asks the server and not the page, so it shows whether the session really arrived there.
  const hasSession = async () => (await program.call("GET", "/cloud-provider-sync/status")).body.hasSession;
  const session = { baseUrl: "http://127.0.0.1:9", token: "t", orgId: "o" };
  const runner = { baseUrl: "http://127.0.0.1:9", token: "r", runnerId: "1" };
  await click(page, "Settings");
  await click(page, "Organisation");
  await fill(page, "Document", JSON.stringify({ session, runner }));
  // Submits the form of the focused field, so `fill` must have left the focus in the document
  // field. Unlike `submit()`, `requestSubmit()` fires the submit event that a page's script can
  // handle.
  await page.evaluate("document.activeElement.form.requestSubmit()");
  await called(page, ["desktop.automationRunnerConfigure", runner]);
  expect(await hasSession()).toBe(true);

  const restart = async () => {
    await page.evaluate("globalThis.calls = undefined");
    await page.command("Page.reload", {});
    await until(() => page.evaluate("globalThis.calls !== undefined"));
  };
  // Tell the server only the identity, as after a restart of the app: it no longer has the session.
  await program.call("PUT", "/orvik-session/identity", { as: "host", body: session });
  expect(await hasSession()).toBe(false);
  await restart();
  // Nobody has filled in the form since the restart, so the runner can only come from what was
  // kept.
  await called(page, ["desktop.automationRunnerConfigure", runner]);
  // The page hands the kept session back to the server, which takes a moment, hence the wait.
  await until(hasSession);

  // Sign out as at another server of the same person.
  await program.call("DELETE", "/orvik-session", { as: "host" });
  await restart();
  // This time the server was told of a sign-out, not just left with the identity. The page must
  // then drop what it kept and stop the runner, instead of signing in again.
  await called(page, ["desktop.organisationSessionKeep", null]);
  await called(page, ["desktop.automationRunnerConfigure", null]);
  // Checked after both calls, when the page has already dealt with the sign-out, so a session
  // restored by mistake before them would show.
  expect(await hasSession()).toBe(false);
});

test("a sign-in that is refused signs nobody in, one that ends is told, and the sign-out is whole although a folder is gone", async () => {
  const cloud = await startCloud({ state: { tokens: { "dev-session": "expired" } } });
  const folders = [await temporaryFolder(), await temporaryFolder()];
  // Each folder gets its own flag: two folders A and B become `--workspace A --workspace B`.
  const { program, page } = await openApp({ args: folders.flatMap((folder) => ["--workspace", folder]) });
  await click(page, "Settings");
  await click(page, "Organisation");
  const session = { baseUrl: cloud.origin, token: "dev-session", orgId: "org_dev" };
  await fill(page, "Document", JSON.stringify({ session }));
  await page.evaluate("document.activeElement.form.requestSubmit()");
  await shows(page, "Your organisation doesn't accept this sign-in.");
  // The refusal must reach the server's state too, not just the page's message.
  expect((await program.call("GET", "/cloud-provider-sync/status")).body.hasSession).toBe(false);
  // The document is still in the form, so the next click sends the same sign-in, and only the
  // cloud's answer differs.
  cloud.control("set", { tokens: { "dev-session": "active" } });
  await click(page, "Sign in");
  await shows(page, "Anthropic");
  cloud.control("set", { tokens: { "dev-session": "member" } });
  // Leaving the entry and returning makes the page ask again; the cloud's change alone doesn't
  // touch the page.
  await click(page, "Models");
  await click(page, "Organisation");
  await shows(page, "Your organisation has ended your membership.");

  // Remove the folder of the first workspace from the disk while the server still lists it, so
  // that signing out meets a workspace it can't reach.
  const gone = (await program.call("GET", "/workspaces")).body.items[0].path;
  await rm(gone, { recursive: true });
  await click(page, "Sign out");
  await click(page, "Sign out everywhere here");
  // The empty form is back, so the page counts the person as signed out, and the check below makes
  // sure that no error was shown for the lost folder.
  await shows(page, "Paste what your organisation has handed out.");
  expect(await page.evaluate("document.querySelector('.settings [role=alert]')")).toBeNull();
});

/**
 * Waits for a call since the last load, whatever came before or after it. Calls are compared as
 * JSON text, so the number of arguments and the order of keys matter:
 * `["updater.installAndRestart"]` matches only a call without arguments. The outer stringify turns
 * that text into a string literal for the page's script.
 */
const called = (page: BrowserPage, call: unknown[]) =>
  until(`the page calls ${call[0]}`, () =>
    page.evaluate(`calls.some((call) => JSON.stringify(call) === ${JSON.stringify(JSON.stringify(call))})`),
  );
