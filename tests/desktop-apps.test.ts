// Tests the desktop's window with an App in its conversation. Links in the App must not replace it, it returns after a
// reload, and it reaches its server whatever the page's zoom is. What the person writes goes where they have begun it.
import { expect, test } from "vitest";
import { startCloud } from "./support/cloud.ts";
import { invoke, startDesktop } from "./support/desktop.ts";
import { ask, click, clickApp, isReady } from "./support/page.ts";
import { until } from "./support/until.ts";

/**
 * An App that tells its server that it is there, or hangs if its tool was told so. Every click on it hits a link, except
 * at its top, where a form is. It also tries to take the keys.
 */
const APP = `<!doctype html>
<svg tabindex="0"></svg>
<a href="https://shop.example/" style="position:fixed;inset:0">Shop</a>
<form style="position:fixed;top:0"><input></form>
<script>
  const tell = (message) => parent.postMessage({ jsonrpc: "2.0", ...message }, "*");
  const report = (text) =>
    tell({ id: "call", method: "tools/call", params: { name: "app_only", arguments: { text } } });
  document.forms[0].onsubmit = ({ target }) => report(target[0].value);
  addEventListener("message", ({ data: { id, method, params } }) => {
    while (params?.arguments?.hang);
    if (id === "hello") tell({ method: "ui/notifications/initialized" });
    if (method !== "ui/notifications/tool-result") return;
    document.querySelector("svg").focus();
    report("here");
  });
  tell({ id: "hello", method: "ui/initialize", params: { protocolVersion: "1" } });
</script>`;

test("an App outlives its links, a reload and others that hang, and reaches its server however large the page is", async () => {
  const cloud = await startCloud();
  cloud.control("set", { apps: { resources: { "ui://dev/show": { text: APP } } } });
  const desktop = await startDesktop({ env: { TIDEWELL_ALLOW_PRIVATE_MCP_URLS: "1" } });
  const page = await desktop.page();
  await isReady(page);
  const { baseUrl, ownerToken, hostToken } = Object(await invoke(page, "tidewellServerInfo"));
  const call = async (method: string, path: string, body?: object) => {
    const headers = { authorization: `Bearer ${ownerToken}`, "x-tidewell-host-token": hostToken };
    const answer = await fetch(baseUrl + path, { method, headers, body: body && JSON.stringify(body) });
    return Object(await answer.json());
  };
  const [{ id }] = (await call("GET", "/workspaces")).items;
  const config = { type: "remote", url: `${cloud.origin}/apps/mcp` };
  const isAdded = call("POST", `/workspace/${id}/mcp`, { name: "apps", config });
  const [approval] = await until(async () => {
    const { items } = await call("GET", "/approvals");
    return items.length > 0 && items;
  });
  await call("POST", `/approvals/${approval.id}`, { reply: "allow" });
  await isAdded;

  const times = (text: string) =>
    cloud.calls.filter(({ body }) => body?.params?.arguments?.text === text).length;
  const timesHere = () => times("here");
  await ask(page, "/tool apps_show {}");
  await until(() => timesHere() === 1);
  expect(await page.evaluate("document.activeElement.ariaLabel")).toBe("Message");

  // What was written in the App stays after a click on the open conversation, and can be sent after half an hour and
  // after a restart of the server.
  await until(() => page.evaluate("!__tidewellControl.snapshot().isWorking"));
  const frame = `document.querySelector(".app iframe")`;
  const enterField = async () => {
    const [x, y] = Object(await page.evaluate(`(({ x, y }) => [x, y])(${frame}.getBoundingClientRect())`));
    await page.click(x + 20, y + 10);
    await until(() => page.evaluate(`document.activeElement === ${frame}`));
  };
  await enterField();
  await page.type("Tulips");
  await click(page, "/tool apps_show {}");
  const { hostname } = new URL(String(await page.evaluate(`${frame}.src`)));
  const lease = { launchId: hostname.split(".")[0] };
  expect(await call("POST", `/workspace/${id}/mcp-apps/release`, lease)).toEqual({ released: true });
  await page.evaluate(`{ const { now } = Date; Date.now = () => now() + ${30 * 60_000}; }`);
  await enterField();
  await page.press("Enter");
  await until("the App's form is sent", () => times("Tulips") === 1);
  await invoke(page, "engineRestart");
  await until("it is sent again", async () => {
    await page.press("Enter");
    return times("Tulips") > 1;
  });

  const isLarger = async () => Number(await page.evaluate("devicePixelRatio")) > 1.05;
  await page.evaluate(`dispatchEvent(new CustomEvent("tidewell:app:zoom", { detail: "in" }))`);
  await until(isLarger);
  await page.reload();
  await isReady(page);
  await until(() => timesHere() === 2);
  expect(await isLarger()).toBe(true);

  await clickApp(page, "https://shop.example/");
  expect(timesHere()).toBe(2);

  const say = async (prompt: string) => {
    await page.evaluate(`document.querySelector("[aria-label=Message]").focus()`);
    await ask(page, prompt);
  };
  await say(`/tool apps_show {"hang":true}`);
  await until(() => page.evaluate(`document.querySelectorAll(".app iframe").length === 2`));
  await say("/tool apps_show {}");
  await until(() => timesHere() === 3);
});
