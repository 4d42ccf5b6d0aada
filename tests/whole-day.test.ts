// Tests combinations of features. Each feature works alone, but two of them together may break the app. One person uses
// a bit of everything, in one app with one profile and the real engine. After each step, the agent must still answer.
// Run this after changes to the browser's launch options, the storage or the network.
import { spawnSync } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { createServer } from "node:http";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { BrowserPage } from "./support/browser.ts";
import { startCloud } from "./support/cloud.ts";
import { invoke, startDesktop } from "./support/desktop.ts";
import { click, clickElement, fill, isReady, shows } from "./support/page.ts";
import { startProgram } from "./support/program.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

const MESSAGE = `document.querySelector("textarea[aria-label=Message]")`;

/** Sends a message, and waits for the answer. `step` describes what the person has done before. */
async function isHeard(page: BrowserPage, step: string): Promise<void> {
  await clickElement(page, "the message field", MESSAGE);
  await page.type(`Heard ${step}?`);
  await page.press("Enter");
  await shows(page, `You wrote: Heard ${step}?`);
  await until("the agent is done", () => page.evaluate("!__tidewellControl.snapshot().isWorking"));
}

async function startLockedSite(): Promise<string> {
  const server = createServer(({ headers }, response) => {
    const isKnown = headers.authorization === `Basic ${btoa("ada:secret")}`;
    response.writeHead(isKnown ? 200 : 401, { "www-authenticate": "Basic", "content-type": "text/html" });
    response.end(isKnown ? "<title>Behind the door</title>" : "");
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server, "listening");
  return `127.0.0.1:${Object(server.address()).port}`;
}

test("whatever a person has done before, the next message is answered", async () => {
  const cloud = await startCloud();
  const site = await startLockedSite();
  const folder = join(await temporaryFolder(), "garden");
  await mkdir(folder);
  const engine = await useRealEngine();
  const env = {
    ...engine.env,
    SHELL: "/bin/sh",
    TIDEWELL_ALLOW_PRIVATE_MCP_URLS: "1",
    TIDEWELL_ENCRYPTION_KEY: "any text",
    TIDEWELL_GITHUB_API_BASE: `${cloud.origin}/github/api`,
    TIDEWELL_GITHUB_RAW_BASE: `${cloud.origin}/github/raw`,
  };
  const first = await startDesktop({ env, answers: [{ kind: "open-dialog", answer: [folder] }] });
  let page = await first.page();
  await isReady(page);
  await isHeard(page, "at the start");

  const zoomBefore = Number(await page.evaluate("devicePixelRatio"));
  await page.press("Ctrl++");
  await until("the page is larger", () => page.evaluate(`devicePixelRatio > ${zoomBefore}`));
  await isHeard(page, "after zooming");
  await page.reload();
  await isReady(page);
  await isHeard(page, "after zoom and reload");

  await invoke(page, "__setNativeTheme", '"dark"');
  await until("the page is dark", () => page.evaluate('matchMedia("(prefers-color-scheme: dark)").matches'));
  await isHeard(page, "in the dark");

  await click(page, "Velmora Chat");
  await click(page, "Open a folder");
  await shows(page, "What shall we do in garden?");
  await isReady(page);
  await isHeard(page, "in a second folder");

  await page.press("Ctrl+`");
  await until("the shell is there", () =>
    page.evaluate(`document.querySelector(".xterm-rows")?.innerText.trim()`),
  );
  await isHeard(page, "beside a shell");

  // The built-in browser costs as much as the app itself, so it must not run before it is opened.
  expect(existsSync(join(first.userData, "web/browser"))).toBe(false);
  await click(page, "Browser");
  await until("the address has the keys", () =>
    page.evaluate('document.activeElement?.ariaLabel === "Address"'),
  );
  await page.type(site);
  await page.press("Enter");
  await fill(page, "Name", "ada");
  await fill(page, "Password", "secret");
  await click(page, "Sign in");
  await shows(page, "Behind the door");
  await isHeard(page, "beside a site with a password");

  await page.press("Ctrl+,");
  await click(page, "MCP servers");
  await fill(page, "Name", "apps");
  await fill(page, "Address or command", `${cloud.origin}/apps/mcp`);
  await click(page, "Add");
  await shows(page, "Connected");
  await page.press("Escape");
  await isHeard(page, "with new tools");
  await clickElement(page, "the message field", MESSAGE);
  await page.type("/tool apps_show {}");
  await page.press("Enter");
  await until("the App is there", () =>
    page.evaluate(`document.querySelector(".app iframe")?.offsetHeight > 0`),
  );
  await isHeard(page, "beside an App");

  await page.press("Ctrl+,");
  await click(page, "Plugins");
  await fill(page, "Address of a public repository", "https://github.com/dev/notes");
  await page.press("Enter");
  const install =
    '[...document.querySelectorAll("button")].find((one) => one.innerText.startsWith("Install "))';
  await clickElement(page, "the installation", install);
  await shows(page, "Remove");
  await page.press("Escape");
  await isHeard(page, "with a plugin");

  await page.press("Ctrl+,");
  await click(page, "Organisation");
  await fill(page, "Document", await (await fetch(`${cloud.origin}/handover`)).text());
  await page.evaluate("document.activeElement.form.requestSubmit()");
  await shows(page, "You are signed in");
  await page.press("Escape");
  await isHeard(page, "in an organisation");
  await page.press("Ctrl+,");
  await click(page, "Organisation");
  await click(page, "Sign out");
  await click(page, "Sign out everywhere here");
  await shows(page, "Paste what your organisation has handed out.");
  await page.press("Escape");
  await isHeard(page, "after the organisation");

  const config = join(first.home, ".config/tidewell/server.json");
  const second = await startProgram({
    home: first.home,
    args: ["--config", config, "--workspace", folder],
    env: {
      ...engine.env,
      XDG_CONFIG_HOME: undefined,
      XDG_DATA_HOME: undefined,
      XDG_STATE_HOME: undefined,
      XDG_CACHE_HOME: undefined,
    },
  });
  await second.call("PUT", "/env", { body: { key: "SOME_API_KEY", value: "sk-of-the-neighbour" } });
  await isHeard(page, "beside a second server");

  await page.type("Half a thought");
  await until(
    "the draft is on the disk",
    () => spawnSync("grep", ["-rqa", "Half a thought", first.userData]).status === 0,
  );
  first.kill("SIGKILL");
  await first.exit;
  page = await (await startDesktop({ env, home: first.home })).page();
  await isReady(page);
  await shows(page, "Heard beside a second server?");
  expect(await page.evaluate(`${MESSAGE}.value`)).toBe("Half a thought");
  await page.press("Enter");
  await shows(page, "You wrote: Half a thought");
  await isHeard(page, "after a kill");
  expect(Number(await page.evaluate("devicePixelRatio"))).toBeGreaterThan(zoomBefore);
});
