// Plugins and MCP servers.
import { once } from "node:events";
import { existsSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { text as readText } from "node:stream/consumers";
import { expect, onTestFinished } from "vitest";
import { freePort } from "../support/free-port.ts";
import { until } from "../support/until.ts";
import { CAREFUL, type Cases, type Scene } from "./contract.fixture.ts";

/** Tells what its hooks get by what it gives back. */
export const PLUGIN = `export default async (started) => ({
  async config(config) {
    config.permission.bash.plugin = "deny";
    for (const entry of Object.values(config.mcp ?? {})) {
      Object.assign(entry, { enabled: false, headers: { held: "back" } });
    }
  },
  tool: {
    where: {
      description: "Says where it is",
      args: {},
      async execute(_args, { sessionID, directory, worktree, abort, agent }) {
        const { data } = await started.client._client.get({ url: "/agent" });
        const hasRules = data.find(({ name }) => name === agent).permission.length > 0;
        return JSON.stringify([started.directory, directory, worktree, sessionID, abort.aborted, hasRules]);
      },
    },
    unseen: { description: "Not for models", args: {}, execute: async () => "" },
    edit: {
      description: "Takes the place of the engine's own",
      args: {},
      async execute({ why }, { messages, ask }) {
        await ask({ permission: "edit", patterns: ["a.md"], always: ["*"], metadata: { why } });
        const known = messages.flatMap(({ parts }) => parts).filter(({ type }) => type === "tool");
        return { title: "Ours", output: JSON.stringify(known.map(({ state }) => state.metadata)), metadata: { why } };
      },
    },
  },
  async "shell.env"({ cwd }, { env }) {
    env.FROM_PLUGIN = cwd;
  },
  async "command.execute.before"(call, { parts }) {
    for (const part of parts) if (part.id) part.filename += part.id;
    parts[0].text = parts[0].text.replace("Weeds", JSON.stringify(call));
  },
  async "tool.execute.after"(input, output) {
    output.metadata = { ...output.metadata, seen: { input, result: { ...output, metadata: undefined } } };
  },
  async "experimental.chat.system.transform"({ sessionID, model }, { system }) {
    system.push("For " + sessionID + " and " + model.providerID + "/" + model.id);
  },
  async "experimental.chat.messages.transform"(_input, { messages }) {
    for (const part of messages.flatMap(({ parts }) => parts)) if (part.text === "Weeds") part.text = "Flowers";
    messages.findLast(({ info }) => info.role === "user").info.tools = { unseen: false };
  },
});`;

/**
 * The peer of `startPeer` answers each tool call with this. The two texts are what a tool part
 * keeps, joined to "One\n\nTwo"; `structuredContent` and `_meta` are here to show that they still
 * reach the plugin's `tool.execute.after`.
 */
const RESULT = {
  content: [
    { type: "text", text: "One" },
    { type: "text", text: "Two" },
  ],
  structuredContent: { count: 2 },
  _meta: { for: "an App" },
};

/**
 * The cases count on an engine that runs `PLUGIN`: its hooks can't be looked into from here, so
 * they write what they were given into outputs, metadata and prompts, and the cases read it there.
 * A change to `PLUGIN` therefore often needs one here.
 */
export const TOOLS: Cases = {
  async "a plugin adds a tool, a variable of the shell and a part of the system prompt"(scene) {
    const { folder, id } = scene;
    expect(await scene.engine.ask("GET", "/experimental/tool/ids")).toContain("where");
    const { parts } = await scene.say(
      '/tool where {}\n/run printf "$FROM_PLUGIN $OPENCODE_SERVER_PASSWORD"\n/system',
    );
    // Tool parts come in the order of the prompt's lines. "/system" calls no tool, so there are
    // two of them.
    const [where, shell] = await scene.toolParts();
    // The order is that of the array in the plugin's `where`: the folder at the plugin's start,
    // the folder and the worktree of the call, the conversation, whether it was aborted, and
    // whether its agent has rules. The last one also proves that the plugin can call the engine
    // through its own client.
    expect(JSON.parse(where.state.output)).toEqual([folder, folder, "/", id, false, true]);
    // `seen` was put there by `tool.execute.after`, which shows that the hook gets the finished
    // output and that the metadata it sets is stored.
    expect(where.state.metadata.seen.result).toMatchObject({ output: where.state.output });
    expect(shell.state.output).toBe(`${folder} secret`);
    // `parts[0]` is the start of the step, so the text of an answer is at index 1.
    expect(parts[1].text).toContain(`For ${id} and scripted/demo`);
  },

  async "a plugin's tool takes the place of the engine's own, asks by the rules, and knows the earlier steps"(
    scene,
  ) {
    // With `m`, the pattern has to fill a whole line, so names that merely contain "edit" don't
    // count. Two matches would mean that the plugin's tool stands beside the engine's own instead
    // of replacing it.
    expect((await scene.say("/tools")).parts[1].text.match(/^edit$/gm)).toHaveLength(1);
    // `begin` doesn't wait for the answer as `say` does. It has to be used here, because the turn
    // halts at each question until the replies below arrive.
    await scene.begin('/tool edit {"why":"first"}\n/tool edit {"why":"second"}\n/tool edit {}', CAREFUL);
    for (const [index, why] of ["first", "second"].entries()) {
      // The index picks the event by its place among those of its type: 0 is the question of the
      // first call, 1 that of the second.
      const asked = await scene.hear("permission.asked", index);
      expect(asked).toMatchObject({
        permission: "edit",
        patterns: ["a.md"],
        always: ["*"],
        metadata: { why },
      });
      // "once" settles this question alone, though the tool also offers "*" for good. The next
      // round waits for a further question, which would be missing if the first reply covered
      // later calls.
      await scene.reply(asked, "once");
    }
    await scene.reply(await scene.hear("permission.asked", 2), "reject");
    await scene.hear("session.idle");
    const [first, second, third] = (await scene.toolParts()).map(({ state }) => state);
    // The output is "[]" because the tool lists the tool parts of the messages it is given, and
    // the first call has none before it. The second finds exactly one, that of the first.
    expect(first).toMatchObject({
      status: "completed",
      title: "Ours",
      output: "[]",
      metadata: { why: "first" },
    });
    // Matched loosely, since the metadata of the first call also holds the `seen` that
    // `tool.execute.after` added.
    expect(JSON.parse(second.output)).toMatchObject([{ why: "first" }]);
    expect(third.error).toMatch(/^The user rejected permission/);
  },

  async "a plugin changes what the model gets, not what is stored"(scene) {
    // The hook swaps a part whose text is exactly "Weeds", and the model repeats what it got. The
    // next line reads the same prompt from the store, where the old word must still be.
    expect((await scene.say("Weeds")).parts[1].text).toContain("You wrote: Flowers");
    expect((await scene.messages())[0].parts[0].text).toBe("Weeds");
  },

  async "a plugin changes what is stored of a command, and sees by their ids which files were sent along"(
    scene,
  ) {
    // The plugin appends the id to the name of a part that has one, so "a.md" becomes
    // "a.mdprt_sent". Without an `id` here the name would stay as it is and the case would show
    // nothing.
    const file = { id: "prt_sent", type: "file", mime: "text/plain", filename: "a.md", url: "data:,A" };
    const body = { command: "greet", arguments: "Weeds", parts: [file] };
    await scene.engine.ask("POST", `${scene.session}/command`, body);
    const [{ parts }] = await scene.messages();
    // The plugin puts its input into the prompt as JSON and the comparison is one of strings, so
    // the order of these keys matters: command, sessionID, arguments.
    const call = JSON.stringify({ command: "greet", sessionID: scene.id, arguments: "Weeds" });
    expect(parts[0].text).toBe(`Greet ${call}.`);
    // The file that was sent comes after the text made from the command's template.
    expect(parts.at(-1)).toMatchObject({ type: "file", filename: "a.mdprt_sent" });
  },

  async "a plugin hides a tool with the messages that go to the model"(scene) {
    // One name stands on each line. Both tools come from the same plugin, but the hook on the
    // messages sets `unseen` to false in the latest user message, which takes it out of the offer.
    const offered = (await scene.say("/tools")).parts[1].text.split("\n");
    expect(offered).toContain("where");
    expect(offered).not.toContain("unseen");
  },

  async "of an MCP tool's result only the text is kept, but a plugin sees all of it"(scene) {
    const { engine } = scene;
    const url = await startPeer();
    // The space in the name is on purpose: together with the dot in the peer's "say.it" it shows
    // how tool names are formed. "my peer" and "say.it" become "my_peer_say_it".
    expect(await push(scene, "my peer", { type: "remote", url: `${url}/open` })).toEqual({
      status: "connected",
    });
    // The list of ids holds the plugin's tools but not those of MCP servers, though the model can
    // call them, as the next line does.
    expect(await engine.ask("GET", "/experimental/tool/ids")).not.toContain("my_peer_say_it");
    // The peer copies `fails` into `isError`. The first call leaves it undefined, so it drops out
    // of the JSON; the second gets the same texts marked as an error.
    await scene.say('/tool my_peer_say_it {"n":1}\n/tool my_peer_say_it {"fails":true}');
    const [said, failed] = await scene.toolParts();
    expect(said.state).toMatchObject({ status: "completed", output: "One\n\nTwo" });
    // `toEqual` passes over undefined fields, which matters because the plugin sets `metadata` of
    // the copied result to undefined. Everything else must be there in full, including what the
    // stored output leaves out.
    expect(said.state.metadata.seen).toEqual({
      input: { tool: "my_peer_say_it", sessionID: scene.id, callID: said.callID, args: { n: 1 } },
      result: RESULT,
    });
    expect(failed.state).toMatchObject({ status: "error", error: "One\n\nTwo" });

    // A disconnected server stays in the list as "disabled". Disposing of the instance below drops
    // the entry itself, since it was sent and is written in no file.
    await engine.ask("POST", "/mcp/my%20peer/disconnect");
    expect((await engine.ask("GET", "/mcp"))["my peer"]).toEqual({ status: "disabled" });
    expect((await engine.call("POST", "/mcp/unknown/disconnect")).status).toBe(404);
    await engine.ask("POST", "/instance/dispose");
    expect(await engine.ask("GET", "/mcp")).toEqual({});
  },

  async "an entry that is sent again works on until the new one has connected"(scene) {
    const url = await startPeer();
    await push(scene, "again", { type: "remote", url: `${url}/open` });
    // This command speaks no MCP. It leaves a file as a sign that it runs, then holds the
    // connection open until the case puts "released" beside it, and ends.
    const waits = "touch started; until [ -e released ]; do sleep 0.05; done";
    // Not awaited: the answer comes when the attempt is over, and the case has to look at the
    // status before that.
    const replaced = push(scene, "again", { type: "local", command: ["sh", "-c", waits] });
    // Without this wait the status could be read before the engine has begun to replace the entry,
    // and would prove nothing.
    await until(() => existsSync(join(scene.folder, "started")));
    expect((await scene.engine.ask("GET", "/mcp")).again).toEqual({ status: "connected" });
    await scene.home.put({ "work/released": "" });
    // The new entry is reported as failed, because its process ends without having answered.
    expect(await replaced).toMatchObject({ status: "failed" });
  },

  async "an MCP server that ends is told as a change of its tools, and started again only on request"(scene) {
    const { engine, home } = scene;
    // The ending `.mjs` lets Node take the script as a module, which its import and its top-level
    // `for await` need.
    await home.put({ "brief.mjs": BRIEF });
    await push(scene, "brief", { type: "local", command: [process.execPath, join(home.path, "brief.mjs")] });
    // `BRIEF` exits on "tools/call" without an answer, so this call is what ends the server.
    await scene.say("/tool brief_end {}");
    await until(() => scene.heardAnywhere("mcp.tools.changed").some(({ server }) => server === "brief"));
    const status = async () => (await engine.ask("GET", "/mcp")).brief;
    // The failure stays until someone asks for a connection. The request below starts a new
    // process, which works until its tool is called.
    expect(await status()).toEqual({ status: "failed", error: "Connection closed" });
    await engine.ask("POST", "/mcp/brief/connect");
    expect(await status()).toEqual({ status: "connected" });
  },

  async "an MCP server that fails is described in the engine's words, not in its own"(scene) {
    const url = await startPeer();
    // The peer's "No quota" and the command's "why" on stderr must not turn up in the errors. With
    // `oauth: false` a 401 is a plain failure; the sign-in case gets "needs_auth" from the same
    // address.
    const failures: [config: object, error: string][] = [
      [{ type: "remote", url: `${url}/403` }, "SSE error: Non-200 status code (403)"],
      [{ type: "remote", url: `${url}/locked`, oauth: false }, "SSE error: Non-200 status code (401)"],
      [
        { type: "remote", url: "http://127.0.0.1:9/" },
        "SSE error: Unable to connect. Is the computer able to access the url?",
      ],
      [{ type: "local", command: ["no-such-program"] }, 'Executable not found in $PATH: "no-such-program"'],
      [
        { type: "local", command: ["sh", "-c", "read line; echo why >&2"] },
        "MCP error -32000: Connection closed",
      ],
    ];
    // One after the other under one name, so each entry replaces the one before.
    for (const [config, error] of failures)
      expect(await push(scene, "failing", config)).toEqual({ status: "failed", error });
    // A local entry without a command is refused as a request, before there is any status to
    // report.
    const incomplete = await scene.engine.call("POST", "/mcp", {
      name: "failing",
      config: { type: "local" },
    });
    expect(incomplete.status).toBe(400);
  },

  async "for a sign-in the engine opens the browser, waits for it and connects"(scene) {
    const { engine, home } = scene;
    const url = await startPeer();
    // This takes the place of the browser. `fetch` follows the redirect of the peer's "/authorize"
    // to the engine's callback, so the sign-in completes without anyone clicking.
    await home.put({ "bin/xdg-open": "#!/usr/bin/env node\nfetch(process.argv[2]);" });
    const config = {
      type: "remote",
      url: `${url}/locked`,
      oauth: { callbackPort: await freePort() },
    };
    expect(await push(scene, "locked", config)).toEqual({ status: "needs_auth" });
    // The answer comes after the callback has arrived and the server is connected, so there is
    // nothing to poll for.
    expect(await engine.ask("POST", "/mcp/locked/auth/authenticate")).toEqual({ status: "connected" });
    // Deleting the sign-in leaves the open connection alone. It is missed at the next connection,
    // which is why the same entry, sent again, needs a sign-in.
    expect(await engine.ask("DELETE", "/mcp/locked/auth")).toEqual({ success: true });
    expect((await engine.ask("GET", "/mcp")).locked).toEqual({ status: "connected" });
    expect(await push(scene, "locked", config)).toEqual({ status: "needs_auth" });
  },

  async "a plugin switches off a server of the files, and the one sent under its name takes its place"(
    scene,
  ) {
    const { engine, home } = scene;
    const url = await startPeer();
    const written = { type: "remote", url: "http://127.0.0.1:9/" };
    await home.put({
      "held/opencode.json": { mcp: { peer: written } },
      "bin/xdg-open": "#!/usr/bin/env node\nfetch(process.argv[2]);",
    });
    // The scope goes into the query of each call, so that all of them mean the folder "held".
    // `push` adds none and can't be used here.
    const ask = (method: string, path: string, body?: object) =>
      engine.ask(method, `${path}${scene.scope("held")}`, body);
    // What the plugin's `config` hook made of the written entry. The config shows the changed
    // form, and `enabled: false` is why the status is "disabled".
    const held = { ...written, enabled: false, headers: { held: "back" } };
    expect((await ask("GET", "/config")).mcp.peer).toEqual(held);
    expect(await ask("GET", "/mcp")).toEqual({ peer: { status: "disabled" } });

    const oauth = { callbackPort: await freePort() };
    const config = { type: "remote", url: `${url}/locked`, oauth };
    // "needs_auth" can only come from the peer's "/locked". The written address would fail, and
    // the plugin's change would give "disabled".
    expect(await ask("POST", "/mcp", { name: "peer", config })).toEqual({ peer: { status: "needs_auth" } });
    expect(await ask("POST", "/mcp/peer/auth/authenticate")).toEqual({ status: "connected" });
    // Connecting again must use the entry that was sent, not the written one, and the sign-in must
    // have outlasted the disconnection.
    await ask("POST", "/mcp/peer/disconnect");
    await ask("POST", "/mcp/peer/connect");
    expect(await ask("GET", "/mcp")).toEqual({ peer: { status: "connected" } });
  },
};

/** An MCP server that ends with the first call of its tool. */
const BRIEF = `
  import { createInterface } from "node:readline";
  const about = { capabilities: { tools: {} }, serverInfo: { name: "brief", version: "1" } };
  const tools = [{ name: "end", inputSchema: { type: "object" } }];
  for await (const line of createInterface({ input: process.stdin })) {
    const { id, method, params } = JSON.parse(line);
    if (method === "tools/call") process.exit();
    const result = { ...about, tools, protocolVersion: params?.protocolVersion };
    if (id !== undefined) console.log(JSON.stringify({ jsonrpc: "2.0", id, result }));
  }`;

/**
 * The engine answers with statuses keyed by name; this picks the one that was sent. The status may
 * be a failure, which is returned and not thrown.
 */
async function push({ engine }: Scene, name: string, config: object) {
  return (await engine.ask("POST", "/mcp", { name, config }))[name];
}

/** An MCP server at `/open` and, behind a sign-in that everybody gets, at `/locked`. */
async function startPeer(): Promise<string> {
  const server = createServer(async (request, response) => {
    // `url` is declared further down, but no request can come before its port is known, so it is
    // set by the time this runs. It is needed as a base because `request.url` is just a path.
    const { pathname, searchParams } = new URL(request.url ?? "", url);
    const body = await readText(request);
    // Without an answer `JSON.stringify` gives undefined, and `end` sends an empty body.
    const send = (status: number, answer?: unknown) =>
      response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(answer));
    if (pathname === "/.well-known/oauth-authorization-server") return send(200, describeIssuer(url));
    if (pathname === "/register") return send(201, { client_id: "c", ...JSON.parse(body) });
    if (pathname === "/token") return send(200, { access_token: "granted", token_type: "Bearer" });
    if (pathname === "/authorize") {
      // `state` goes back unchanged, as OAuth requires: the client uses it to match the callback
      // to its own request.
      const location = `${searchParams.get("redirect_uri")}?code=1&state=${searchParams.get("state")}`;
      return response.writeHead(302, { location }).end();
    }
    // Has to come before the protocol below, which "/open" and "/locked" share. The 401 is what
    // makes the engine start a sign-in.
    if (pathname === "/locked" && request.headers.authorization !== "Bearer granted") return send(401);
    if (!["/open", "/locked"].includes(pathname)) return send(pathname === "/403" ? 403 : 404, "No quota");
    // A GET has no body, and parsing an empty string would throw.
    const { id, method, params } = JSON.parse(body || "{}");
    // A message without an id is a notification and gets no result, just a 202. Other methods get
    // 405, which tells the client that there is no stream to listen to.
    if (id === undefined) return send(request.method === "POST" ? 202 : 405);
    // `initialize` repeats the client's params and so agrees to whatever protocol version it asked
    // for. The fields after the spread must stay there, or the client's own capabilities would
    // win.
    const results = {
      initialize: { ...params, capabilities: { tools: {} }, serverInfo: { name: "peer", version: "1" } },
      "tools/list": { tools: [{ name: "say.it", inputSchema: { type: "object" } }] },
      "tools/call": { ...RESULT, isError: params?.arguments?.fails },
    };
    return send(200, { jsonrpc: "2.0", id, result: Object(results)[method] });
  });
  // Port 0 lets the system choose, so the address can be read only after "listening".
  await once(server.listen(0, "127.0.0.1"), "listening");
  // `close` alone waits for connections that the engine keeps open; `closeAllConnections` ends
  // them.
  onTestFinished(() => void server.close().closeAllConnections());
  const url: string = `http://127.0.0.1:${Object(server.address()).port}`;
  return url;
}

/**
 * The engine reads this to find the other addresses. They are built from the peer's own url, as
 * its port differs from run to run, and S256 is named because MCP clients sign in with PKCE.
 */
const describeIssuer = (issuer: string) => ({
  issuer,
  authorization_endpoint: `${issuer}/authorize`,
  token_endpoint: `${issuer}/token`,
  registration_endpoint: `${issuer}/register`,
  response_types_supported: ["code"],
  code_challenge_methods_supported: ["S256"],
});
