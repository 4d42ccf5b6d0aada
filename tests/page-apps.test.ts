// Apps on the app's page, with real clicks: opened without the agent, and what they get when things change.
import { resolve } from "node:path";
import { expect, test } from "vitest";
import { openPage } from "./support/browser.ts";
import { startCloud } from "./support/cloud.ts";
import { ask, click, clickApp, isReady, shows } from "./support/page.ts";
import { startProgram } from "./support/program.ts";
import { until } from "./support/until.ts";

/**
 * An App that tells its server all its messages. It asks for two links at once, and for more only when it is clicked.
 */
const APP = `<!doctype html>
<button style="position:fixed;inset:0">Click</button>
<script>
  const tell = (message) => parent.postMessage({ jsonrpc: "2.0", ...message }, "*");
  const report = (text) =>
    tell({ id: text, method: "tools/call", params: { name: "app_only", arguments: { text } } });
  addEventListener("message", ({ data: { id, method, params, error } }) => {
    if (id === "hello") {
      tell({ method: "ui/notifications/initialized" });
      tell({ id: "first", method: "ui/open-link", params: { url: "https://first.example/" } });
      tell({ id: "second", method: "ui/open-link", params: { url: "https://second.example/" } });
    }
    if (method === "ui/notifications/tool-result") report(params.content[0].text);
    if (id === "first" || id === "second") report(id + ": " + error?.message);
  });
  document.querySelector("button").onclick = () => report("clicked");
  tell({ id: "hello", method: "ui/initialize", params: { protocolVersion: "1" } });
</script>`;

// The page can't look into the App's frame, so the test listens at the server instead. APP turns
// what it is told into `app_only` calls, and those end up in `cloud.calls`.
test("an App is opened without the agent, shows what is new, and comes back after a change", async () => {
  const cloud = await startCloud();
  cloud.control("set", { apps: { resources: { "ui://dev/show": { text: APP } } } });
  const env = { TIDEWELL_WEB_ROOT: resolve("apps/page/dist"), TIDEWELL_DEV_MODE: "1" };
  const program = await startProgram({ env, args: ["--workspace", ".", "--approval", "auto"] });
  const servers = `/workspace/${program.ids[0]}/mcp`;
  const config = { type: "remote", url: `${cloud.origin}/apps/mcp` };
  const addServer = () => program.call("POST", servers, { body: { name: "apps", config } });
  await addServer();
  // The check of `rpc` comes first, because `body.params.name` can be read without care only in a
  // tool call.
  const heard = () =>
    cloud.calls
      .filter(({ rpc, body }) => rpc === "tools/call" && body.params.name === "app_only")
      .map(({ body }) => body.params.arguments.text);
  // `times` is a total since the start of the test, not since the last wait. So the opening waits
  // for 1, the refresh for 2 and the second opening for 3.
  const hears = (text: string, times = 1) =>
    until(`the App hears "${text}"`, () => heard().filter((one) => one === text).length === times);

  const page = await openPage(program.url);
  await isReady(page);
  await click(page, "Settings");
  await click(page, "Apps");
  await shows(page, "Ask the agent for it");
  // No message has been sent to the agent up to here. The page itself has to have the tool called
  // and pass its result to the App, which reports the text word for word.
  await click(page, "Open");
  await hears("The tool show was called");

  // The second question must not replace the one that the person is reading.
  await hears("second: The user is being asked something else.");
  await shows(page, "https://first.example/");
  // The refusal goes back as a JSON-RPC error under the id "first". APP puts that id before the
  // error's message, which gives the text awaited next.
  await click(page, "Don't");
  await hears("first: The user has said no.");

  await click(page, "Refresh");
  await hears("The tool show was called", 2);

  // The same name and address are added again, yet the App that is open belongs to the server that
  // was removed. It has to be opened anew before it works with the new one.
  await program.call("DELETE", `${servers}/apps`);
  await addServer();
  await clickApp(page, "Open it again");
  await click(page, "Open it again");
  await hears("The tool show was called", 3);
  // APP's button fills its whole frame and reports "clicked". The click above came after the
  // server had been replaced, so its report must not have got through to the new one.
  expect(heard()).not.toContain("clicked");
});

// Server name and tool name are joined with an underscore. A server called "tidewell" with a tool
// `query` therefore claims the name `tidewell_query`, which the app's own tool answers here.
test("an App hears nothing of what the app's own tools have answered, whatever its server is called", async () => {
  const cloud = await startCloud();
  const { tools } = cloud.state.apps;
  const query = { ...tools[0], name: "query" };
  const resources = { "ui://dev/show": { text: APP } };
  // The tools that were there stay in the list, since `apps_show` is needed further down.
  cloud.control("set", { apps: { tools: [...tools, query], resources } });
  const env = { TIDEWELL_WEB_ROOT: resolve("apps/page/dist"), TIDEWELL_DEV_MODE: "1" };
  const program = await startProgram({ env, args: ["--workspace", ".", "--approval", "auto"] });
  const config = { type: "remote", url: `${cloud.origin}/apps/mcp` };
  // Both names lead to the same address, so whatever an App of either server reports lands in the
  // one list that is searched at the end.
  for (const name of ["tidewell", "apps"]) {
    await program.call("POST", `/workspace/${program.ids[0]}/mcp`, { body: { name, config } });
  }
  const page = await openPage(program.url);
  await isReady(page);
  await ask(page, "/tool tidewell_query {}");
  await shows(page, '{"queries":');
  await ask(page, "/tool apps_show {}");
  const heard = () => JSON.stringify(cloud.calls.map(({ body }) => body?.params?.arguments?.text ?? ""));
  // This wait gives the last check its meaning. Without a report that has demonstrably arrived,
  // "queries" could be missing just because no App had spoken yet.
  await until("the other App hears of its tool", () => heard().includes("The tool show was called"));
  expect(heard()).not.toContain("queries");
});

test("an App stays under the person's hands while the agent goes on, and its question comes into sight", async () => {
  const cloud = await startCloud();
  const app = `<!doctype html>
<button style="position:fixed;inset:0">Write</button>
<script>
  const tell = (message) => parent.postMessage({ jsonrpc: "2.0", ...message }, "*");
  const call = { id: "write", method: "tools/call", params: { name: "write" } };
  document.querySelector("button").onclick = () => tell(call);
  tell({ method: "ui/notifications/size-changed", params: { height: 600 } });
</script>`;
  cloud.control("set", { apps: { resources: { "ui://dev/show": { text: app } } } });
  const env = { TIDEWELL_WEB_ROOT: resolve("apps/page/dist"), TIDEWELL_DEV_MODE: "1" };
  const program = await startProgram({ env, args: ["--workspace", ".", "--approval", "auto"] });
  const workspace = `/workspace/${program.ids[0]}`;
  const config = { type: "remote", url: `${cloud.origin}/apps/mcp` };
  await program.call("POST", `${workspace}/mcp`, { body: { name: "apps", config } });
  const page = await openPage(program.url);
  await isReady(page);
  await ask(page, "/tool apps_show {}");
  // The App asks for a height of 600. As long as there is no frame, `undefined > 599` is false,
  // and the wait goes on.
  await until("the App is tall", () =>
    page.evaluate(`document.querySelector(".app iframe")?.offsetHeight > 599`),
  );
  // This click also puts the focus into the frame, where it has to remain until the last checks.
  await clickApp(page, "wants to use write");
  const bottomOf = async (selector: string) =>
    Number(await page.evaluate(`document.querySelector("${selector}").getBoundingClientRect().bottom`));
  // The extra pixel allows for fractions: a card that ends at 640.4 in a transcript that ends at
  // 640 is in sight.
  await until(
    "the question is in sight",
    async () => (await bottomOf(".app .card")) < (await bottomOf(".transcript")) + 1,
  );
  // At the end of the conversation, the view follows what is new.
  const isAway = () => page.evaluate(`document.querySelector(".to-end") !== null`);
  // The browser cuts a position beyond the end down to the last possible one.
  await page.evaluate(`document.querySelector(".transcript").scrollTo({ top: 9999 })`);
  await until("the end is in sight", async () => !(await isAway()));
  const before = await bottomOf(".app iframe");
  const { conversationId } = Object(await page.evaluate("__tidewellControl.context()"));
  // The prompt goes straight to the program, so the page's message field is not touched and the
  // focus stays in the App. The prompt has to show before `isWorking` is asked, or the idle state
  // from before it would end the wait at once. Each length is used once, so no earlier prompt can
  // be mistaken for the new one.
  const talk = async (length: number) => {
    const parts = [{ type: "text", text: `/talk ${length}` }];
    await program.call("POST", `${workspace}/opencode/session/${conversationId}/prompt_async`, {
      body: { parts },
    });
    await shows(page, `/talk ${length}`);
    await until("the answer is there", () => page.evaluate("!__tidewellControl.snapshot().isWorking"));
  };
  await talk(1000);
  await shows(page, "That is all.");
  await until("the end is out of sight", isAway);
  // The button that leads to the end takes some room itself.
  expect(await bottomOf(".app iframe")).toBeGreaterThan(before - 50);

  // Whoever reads on past the App stays there, and follows again from the end, even without a click elsewhere.
  await talk(9000);
  // The largest scroll position is `scrollHeight - clientHeight`. With 2000 and 500, 300 pixels
  // from the end is position 1200.
  const fromEnd = (pixels: number) =>
    page.evaluate(`{
      const shown = document.querySelector(".transcript");
      shown.scrollTo({ top: shown.scrollHeight - shown.clientHeight - ${pixels} });
    }`);
  await fromEnd(300);
  await talk(1001);
  // From 300 pixels above the end, the new answer must not pull the view down.
  expect(await isAway()).toBe(true);
  await fromEnd(0);
  await until("the end is in sight again", async () => !(await isAway()));
  await talk(3000);
  // The focus is still in the frame, which proves that the view followed again without a click
  // elsewhere.
  expect(await page.evaluate("document.activeElement.tagName")).toBe("IFRAME");
  expect(await isAway()).toBe(false);
});
