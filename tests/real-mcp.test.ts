// MCP servers with the engine that people run: both kinds of sign-in, what fails, and an App in a conversation.
import { readFile, rm, writeFile } from "node:fs/promises";
import { delimiter, join, resolve } from "node:path";
import { expect, test } from "vitest";
import { type BrowserPage, openPage } from "./support/browser.ts";
import { type DevCloud, startCloud } from "./support/cloud.ts";
import { freePort } from "./support/free-port.ts";
import { ask, click, fill, isReady, shows } from "./support/page.ts";
import { type RunningProgram, startProgram } from "./support/program.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

/** An App that sends its messages to a tool without a click. The tool needs a permission, and is called twice. */
const APP = `<!doctype html><script>
  const tell = (message) => parent.postMessage({ jsonrpc: "2.0", ...message }, "*");
  const write = (id, heard) => tell({ id, method: "tools/call", params: { name: "write", arguments: heard } });
  addEventListener("message", ({ data: { id, method, params } }) => {
    if (id === "hello") tell({ method: "ui/notifications/initialized" });
    if (method === "ui/notifications/tool-result") write("first", params);
    if (id === "first") write("second", { again: true });
  });
  tell({ id: "hello", method: "ui/initialize", params: { protocolVersion: "1" } });
</script>`;

/**
 * What the steps of the test share. They use one program, one page and one cloud, so the servers
 * and settings of one step are still there in the next.
 */
interface Scene {
  cloud: DevCloud;
  program: RunningProgram;
  page: BrowserPage;
  /**
   * A path without a slash at its end, as the steps append both `/managed` and `-apps/list` to it.
   */
  servers: string;
  /** Returns everything that the model got, as one text. */
  sent(): string;
}

test("servers are signed in to, give the agent their tools and show their Apps", async () => {
  const cloud = await startCloud();
  const { env, requests } = await useRealEngine();
  // Replaces the web browser that the engine opens.
  const programs = await temporaryFolder();
  const opened = join(programs, "opened");
  // Keeps only the latest address, in a file that the test reads to visit it in the browser's
  // place.
  await writeFile(join(programs, "xdg-open"), `#!/bin/sh\necho "$1" > "${opened}"\n`, { mode: 0o755 });
  const program = await startProgram({
    env: {
      ...env,
      PATH: [programs, env.PATH].join(delimiter),
      TIDEWELL_WEB_ROOT: resolve("apps/page/dist"),
      TIDEWELL_APPROVAL_MODE: "auto",
      TIDEWELL_ALLOW_PRIVATE_MCP_URLS: "1",
      TIDEWELL_ENCRYPTION_KEY: "any text",
    },
  });
  const page = await openPage(program.url);
  await isReady(page);
  await ask(page, "Hello");
  await shows(page, "You wrote: Hello");
  const servers = `/workspace/${program.ids[0]}/mcp`;
  // `sent` makes its text anew at each call, so it includes the requests made since the scene was
  // set.
  const scene = { cloud, program, page, servers, sent: () => JSON.stringify(requests) };
  // The steps run in order. The first and the third write in the conversation, and the last goes
  // to the settings and stays there, so it has to come at the end.
  await showApps(scene);
  await useManagedServer(scene);
  await bringBack(scene);
  await signInInSettings(scene, opened);
});

async function showApps(scene: Scene) {
  const { cloud, page, program, sent } = scene;
  const resources = { "ui://dev/show": { text: APP } };
  // The note is in the tool's result for the App to read. The checks below follow it to the App,
  // and make sure that the model doesn't get it.
  cloud.control("set", { apps: { resources, result: { _meta: { note: "for the App alone" } } } });
  await add(scene, "apps", { url: `${cloud.origin}/apps/mcp` });
  // Wait until the server knows the App's own tools, as the agent waits for that only a few seconds.
  const tools = `/experimental/mcp-apps/tools?directory=${join(program.home, "work")}`;
  await until(async () => (await program.call("GET", tools)).body.hidden?.length);
  await ask(page, '/tool apps_show {"text":"total"}');
  // One click has to do for both calls of the App, as the test doesn't click again before it has
  // counted two.
  await click(page, "Allow while it is open");
  const written = () => cloud.calls.filter(({ body }) => body?.params?.name === "write");
  await until("the App has used its tool twice", () => written().length === 2);
  // The App sends the result that it heard back as the arguments of its first call. So these
  // arguments show what reached it: the content, the structured content and the note.
  expect(written()[0]?.body.params.arguments).toEqual({
    content: [{ type: "text", text: "The tool show was called" }],
    structuredContent: { text: "total" },
    _meta: { note: "for the App alone" },
  });
  await shows(page, "The tool answered: The tool show was called");
  // The model has to be offered the tool meant for it, and neither the tool meant for the App nor
  // the note.
  expect(sent()).toContain("apps_model_only");
  expect(sent()).not.toMatch(/apps_app_only|for the App alone/);

  // Only the size matters here: 800,000 characters are more than the page accepts for an App, so
  // it has to say so in the conversation.
  cloud.control("set", { apps: { resources: { "ui://dev/show": { text: "x".repeat(800_000) } } } });
  await page.evaluate(`document.querySelector("[aria-label=Message]").focus()`);
  await ask(page, "/tool apps_show {}");
  await shows(page, "This step's App can't be shown. It is too large.");
}

async function useManagedServer(scene: Scene) {
  const { cloud, program, servers, sent } = scene;
  // A tool that only Apps may see. It is added before the server is connected, so it is in the
  // list when the engine first asks, and must still not be offered to the model.
  const forApps = {
    name: "for_apps",
    inputSchema: { type: "object" },
    _meta: { ui: { visibility: ["app"] } },
  };
  cloud.control("set", { remoteTools: [...cloud.state.remoteTools, forApps] });
  const body = { name: "notes", url: `${cloud.origin}/mcp` };
  // `fetch` follows redirects, so this one request takes the place of a person's visit to the
  // sign-in page.
  await fetch((await program.call("POST", `${servers}/managed`, { body })).body.authorizeUrl);
  await reaches(scene, "notes", "connected");
  expect(await useTool(scene, "notes_echo")).toBe("The tool answered: hi");
  expect(sent()).not.toContain("notes_for_apps");

  // This is how a server says that the sign-in is valid but doesn't allow enough. Only tool calls
  // get this answer, so the connection itself isn't what fails.
  const headers = { "www-authenticate": 'Bearer error="insufficient_scope", scope="write"' };
  cloud.control("fail", { path: "/mcp", rpc: "tools/call", status: 403, headers });
  expect(await useTool(scene, "notes_echo")).toContain("Reconnect it in TideWell");
  const standing = async () => (await program.call("GET", `${servers}/notes/managed`)).body.status;
  // The failed call alone has to change the standing. A new sign-in then sets it right, without
  // the server being added again.
  expect(await standing()).toBe("reconnect_required");
  await fetch((await program.call("POST", `${servers}/notes/managed/connect`)).body.authorizeUrl);
  expect(await standing()).toBe("connected");

  const { body: listed } = await program.call("GET", `${servers}-apps/list`);
  expect(listed.servers.at(-1)).toMatchObject({ serverName: "notes", reachable: false, apps: [] });
}

/** Restores a server. The engine gives up one that has lost its session and can't begin another. */
async function bringBack(scene: Scene) {
  const { cloud, page } = scene;
  await add(scene, "open", { url: `${cloud.origin}/open/mcp` });
  // The failure has to last until the release below: it ends the session, and then also keeps a
  // new one from beginning.
  cloud.control("fail", { path: "/open/mcp", status: 404, times: 0 });
  expect(await useTool(scene, "open_echo")).toContain("Connection closed");
  // The status is looked at after the tool was used, as that use is what shows the engine that the
  // session is lost.
  await reaches(scene, "open", "failed");
  await ask(page, "Are you there?");
  await shows(page, "The agent has to do without the tools of open: this MCP server isn't connected.");
  cloud.control("release");
  // From the release on, the test only reads the status. The server has to come back without a
  // click or a message.
  await reaches(scene, "open", "connected");
}

async function signInInSettings(scene: Scene, opened: string) {
  const { cloud, page } = scene;
  // Set a port, as the engine would otherwise use the same one everywhere.
  await add(
    scene,
    "plain",
    { url: `${cloud.origin}/mcp`, oauth: { callbackPort: await freePort() } },
    "needs_auth",
  );
  await click(page, "Settings");
  await click(page, "MCP servers");
  await click(page, "Sign in");
  await shows(page, "Waiting for your sign-in");
  // Until the browser's replacement has written the file, reading fails and gives an empty text,
  // which makes `until` try again.
  await fetch(await until("the browser opens", () => readFile(opened, "utf8").catch(() => "")));
  await reaches(scene, "plain", "connected");
  expect(await useTool(scene, "plain_echo")).toBe("The tool answered: hi");
  const listed = async () =>
    (await scene.program.call("GET", scene.servers)).body.items.find(
      ({ name }: { name: string }) => name === "plain",
    );
  expect(await listed()).toMatchObject({ signedIn: true, engine: { status: "connected" } });

  // The engine still reports the server as connected.
  cloud.control("revoke", { access: true, refresh: true });
  // The use of the tool has to come before the wait for `needs_auth`, as it is what lets the
  // engine notice the lost sign-in.
  expect(await useTool(scene, "plain_echo")).toContain("Unauthorized");
  await reaches(scene, "plain", "needs_auth");
  // Without this, the next wait would find the first sign-in's address at once and visit that
  // again.
  await rm(opened);
  await click(page, "Sign in");
  await fetch(await until("the browser opens again", () => readFile(opened, "utf8").catch(() => "")));
  await reaches(scene, "plain", "connected");
  // The entry is taken as the program lists it, removed and added again unchanged. It has to need
  // a sign-in once more, so removing a server also forgets its sign-in.
  const { config } = await listed();
  await scene.program.call("DELETE", `${scene.servers}/plain`);
  await add(scene, "plain", config, "needs_auth");
  expect((await listed()).signedIn).toBeUndefined();

  await fill(page, "Name", "missing");
  // This is a command and no address, and the page has to explain in plain words why it can't run.
  await fill(page, "Address or command", "KEY=1 no-such-program");
  await page.press("Enter");
  await shows(page, "There is no such program on this computer.");
}

/**
 * Adds a server and waits until the engine reports the status. The entry's own fields come after
 * `type`, so a listed configuration can be passed in whole.
 */
async function add(scene: Scene, name: string, entry: object, status = "connected") {
  await scene.program.call("POST", scene.servers, { body: { name, config: { type: "remote", ...entry } } });
  await reaches(scene, name, status);
}

/**
 * Asks the engine itself through the program, not the program's own list. A server that the engine
 * doesn't know yet counts as not there, so this can be called right after adding one.
 */
function reaches({ program }: Scene, name: string, status: string) {
  return until(`${name} is ${status}`, async () => {
    const { body } = await program.call("GET", `/workspace/${program.ids[0]}/opencode/mcp`);
    return body[name]?.status === status;
  });
}

/**
 * Begins a new conversation for each use, so nothing said earlier plays a part. It waits for the
 * whole answer and returns its first text, which repeats what the tool gave: `hi` from an echo
 * becomes "The tool answered: hi". An error of the tool is found in the same text.
 */
async function useTool({ program }: Scene, tool: string): Promise<string> {
  const sessions = `/workspace/${program.ids[0]}/opencode/session`;
  const { id } = (await program.call("POST", sessions, { body: {} })).body;
  const parts = [{ type: "text", text: `/tool ${tool} {"text":"hi"}` }];
  const { body } = await program.call("POST", `${sessions}/${id}/message`, { body: { parts } });
  return body.parts.find(({ type }: { type: string }) => type === "text").text;
}
