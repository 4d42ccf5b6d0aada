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

test("an App is opened without the agent, shows what is new, and comes back after a change", async () => {
  const cloud = await startCloud();
  cloud.control("set", { apps: { resources: { "ui://dev/show": { text: APP } } } });
  const env = { TIDEWELL_WEB_ROOT: resolve("apps/page/dist"), TIDEWELL_DEV_MODE: "1" };
  const program = await startProgram({ env, args: ["--workspace", ".", "--approval", "auto"] });
  const servers = `/workspace/${program.ids[0]}/mcp`;
  const config = { type: "remote", url: `${cloud.origin}/apps/mcp` };
  const addServer = () => program.call("POST", servers, { body: { name: "apps", config } });
  await addServer();
  const heard = () =>
    cloud.calls
      .filter(({ rpc, body }) => rpc === "tools/call" && body.params.name === "app_only")
      .map(({ body }) => body.params.arguments.text);
  const hears = (text: string, times = 1) =>
    until(`the App hears "${text}"`, () => heard().filter((one) => one === text).length === times);

  const page = await openPage(program.url);
  await isReady(page);
  await click(page, "Settings");
  await click(page, "Apps");
  await shows(page, "Ask the agent for it");
  await click(page, "Open");
  await hears("The tool show was called");

  // The second question must not replace the one that the person is reading.
  await hears("second: The user is being asked something else.");
  await shows(page, "https://first.example/");
  await click(page, "Don't");
  await hears("first: The user has said no.");

  await click(page, "Refresh");
  await hears("The tool show was called", 2);

  await program.call("DELETE", `${servers}/apps`);
  await addServer();
  await clickApp(page, "Open it again");
  await click(page, "Open it again");
  await hears("The tool show was called", 3);
  expect(heard()).not.toContain("clicked");
});

test("an App hears nothing of what the app's own tools have answered, whatever its server is called", async () => {
  const cloud = await startCloud();
  const { tools } = cloud.state.apps;
  const query = { ...tools[0], name: "query" };
  const resources = { "ui://dev/show": { text: APP } };
  cloud.control("set", { apps: { tools: [...tools, query], resources } });
  const env = { TIDEWELL_WEB_ROOT: resolve("apps/page/dist"), TIDEWELL_DEV_MODE: "1" };
  const program = await startProgram({ env, args: ["--workspace", ".", "--approval", "auto"] });
  const config = { type: "remote", url: `${cloud.origin}/apps/mcp` };
  for (const name of ["tidewell", "apps"]) {
    await program.call("POST", `/workspace/${program.ids[0]}/mcp`, { body: { name, config } });
  }
  const page = await openPage(program.url);
  await isReady(page);
  await ask(page, "/tool tidewell_query {}");
  await shows(page, '{"queries":');
  await ask(page, "/tool apps_show {}");
  const heard = () => JSON.stringify(cloud.calls.map(({ body }) => body?.params?.arguments?.text ?? ""));
  await until("the other App hears of its tool", () => heard().includes("The tool show was called"));
  expect(heard()).not.toContain("queries");
});
