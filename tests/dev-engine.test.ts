import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, readFile, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text as readText } from "node:stream/consumers";
import { fileURLToPath } from "node:url";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { until } from "./support/until.ts";

const tools = fileURLToPath(new URL("../tools/dev-engine/", import.meta.url));

let root: string;
let workspace: string;
const running: ChildProcess[] = [];

beforeEach(async () => {
  root = await realpath(await mkdtemp(join(tmpdir(), "dev-engine-")));
  workspace = join(root, "workspace");
  await mkdir(workspace);
  await mkdir(join(root, "home"));
  await mkdir(join(root, "config"));
});

afterEach(async () => {
  for (const child of running.splice(0)) {
    if (child.exitCode !== null || child.signalCode !== null) continue;
    child.kill("SIGKILL");
    await once(child, "exit");
  }
  await rm(root, { recursive: true, force: true });
});

const SERVE = ["serve", "--hostname", "127.0.0.1", "--port", "0"];

function spawnEngine(name: string, password = "secret") {
  const env = {
    PATH: process.env.PATH,
    HOME: root,
    DEV_ENGINE_DIR: join(root, "home"),
    OPENCODE_CONFIG_DIR: join(root, "config"),
    OPENCODE_SERVER_USERNAME: password && "opencode",
    OPENCODE_SERVER_PASSWORD: password,
    OPENCODE_PASSWORD: password,
  };
  const child = spawn(join(tools, name), SERVE, { cwd: workspace, env, stdio: ["ignore", "pipe", "pipe"] });
  running.push(child);
  const said = { out: "", err: "" };
  child.stdout.on("data", (chunk) => {
    said.out += chunk;
  });
  child.stderr.on("data", (chunk) => {
    said.err += chunk;
  });
  return { child, said };
}

async function startEngine(name = "opencode", password?: string) {
  const { child, said } = spawnEngine(name, password);
  const url = await until(() => /server listening on (http:\/\/127\.0\.0\.1:\d+)\r?\n/.exec(said.out)?.[1]);
  const authorization = `Basic ${btoa("opencode:secret")}`;
  const request = (method: string, path: string, body?: unknown) =>
    fetch(url + path, {
      method,
      headers: { authorization },
      body: body === undefined ? null : JSON.stringify(body),
    });
  const call = async (method: string, path: string, body?: unknown) => {
    const response = await request(method, path, body);
    if (!response.ok) throw new Error(`${response.status} ${await response.text()}`);
    const answer = await response.text();
    return answer === "" ? undefined : JSON.parse(answer);
  };
  return { child, said, url, request, call };
}

const text = (value: string) => ({ parts: [{ type: "text", text: value }] });

describe("first generation", () => {
  it("announces itself, wants its credentials everywhere and ends cleanly", async () => {
    const { child, said, url, call } = await startEngine();
    expect(said.out).toBe(`opencode server listening on ${url}\n`);
    expect((await fetch(`${url}/global/health`)).status).toBe(401);
    expect(await call("GET", "/global/health")).toMatchObject({ healthy: true, version: "1.18.33" });
    child.kill("SIGTERM");
    expect(await once(child, "exit")).toEqual([0, null]);
  });

  it("without credentials takes nothing from foreign web pages", async () => {
    const { url } = await startEngine("opencode", "");
    const open = (headers: Record<string, string>) => fetch(`${url}/session`, { method: "POST", headers });
    expect((await open({ origin: "https://foreign.example" })).status).toBe(401);
    expect((await open({ origin: "null" })).status).toBe(401);
    expect((await open({})).status).toBe(200);
  });

  it("answers a prompt and streams its events from busy to idle", async () => {
    const { call, request } = await startEngine();
    const session = await call("POST", "/session", { title: "First" });
    const events = await request("GET", "/global/event");
    const answer = await call("POST", `/session/${session.id}/message`, text("hello"));
    expect(answer.info).toMatchObject({ role: "assistant", finish: "stop", model: { providerID: "dev" } });
    expect(answer.parts[0].text).toMatch(/No model was called\.[\s\S]*You wrote: hello$/);

    const types: string[] = [];
    let buffer = "";
    for await (const chunk of events.body ?? []) {
      buffer += new TextDecoder().decode(chunk);
      const frames = buffer.split("\n\n");
      buffer = frames.pop() ?? "";
      for (const frame of frames) {
        const { directory, payload } = JSON.parse(frame.replace("data: ", ""));
        expect([directory, payload.properties.sessionID]).toEqual([workspace, session.id]);
        types.push(payload.properties.status?.type ?? payload.type);
      }
      if (types.at(-1) === "idle") break;
    }
    expect([types[0], types[1], types.at(-1)]).toEqual(["busy", "message.changed", "idle"]);
    expect(await call("GET", "/session/status")).toEqual({});
  });

  it("asks for permission, remembers 'always' until the instance is disposed", async () => {
    const { call, request } = await startEngine();
    const { id } = await call("POST", "/session");
    const ask = async () => {
      await call("POST", `/session/${id}/prompt_async`, text("/run printf a"));
      return until(async () => (await call("GET", "/permission"))[0]);
    };
    const asked = await ask();
    expect(asked).toMatchObject({
      sessionID: id,
      permission: "bash",
      patterns: ["printf a"],
      always: ["printf *"],
    });
    expect((await request("POST", "/permission/per_unknown/reply", { reply: "once" })).status).toBe(404);
    expect(await call("POST", `/permission/${asked.id}/reply`, { reply: "always" })).toBe(true);
    const second = await call("POST", `/session/${id}/message`, text("/run printf b"));
    expect(second.parts[0].state.status).toBe("completed");

    expect(await call("POST", "/instance/dispose")).toBe(true);
    await call("POST", `/permission/${(await ask()).id}/reject`);
    await until(async () => Object.keys(await call("GET", "/session/status")).length === 0);
    const [last] = await call("GET", `/session/${id}/message?limit=1`);
    expect(last.parts[0].state).toMatchObject({ status: "error" });
    expect(last.info.error).toBeUndefined();
  });

  it("notices a write that a link leads out of the workspace", async () => {
    const { call } = await startEngine();
    const { id } = await call("POST", "/session");
    await symlink(join(root, "outside.txt"), join(workspace, "inside.txt"));
    await call("POST", `/session/${id}/prompt_async`, text("/write inside.txt  two  blanks"));
    for (const permission of ["external_directory", "edit"]) {
      const asked = await until(async () => (await call("GET", "/permission"))[0]);
      expect(asked).toMatchObject({ permission, patterns: [join(root, "outside.txt")] });
      await call("POST", `/permission/${asked.id}/reply`, { reply: "once" });
    }
    expect(await until(() => readFile(join(root, "outside.txt"), "utf8").catch(() => ""))).toBe(
      " two  blanks",
    );
  });

  it("lets two processes serve one history while each knows only its own turns", async () => {
    const [first, second] = await Promise.all([startEngine(), startEngine()]);
    const { id } = await first.call("POST", "/session");
    await first.call("POST", `/session/${id}/prompt_async`, text("/slow 60000"));
    expect(await first.call("GET", "/session/status")).toEqual({ [id]: { type: "busy" } });
    expect(await second.call("GET", "/session/status")).toEqual({});
    expect(await first.call("POST", `/session/${id}/abort`)).toBe(true);
    const messages = await second.call("GET", `/session/${id}/message`);
    expect(messages.map((message: { info: { role: string } }) => message.info.role)).toEqual([
      "user",
      "assistant",
    ]);
    expect(messages[1].info.error.name).toBe("MessageAbortedError");
  });

  it("takes the last matching rule of its layers, and knows a credential only after a dispose", async () => {
    await writeFile(join(root, "config", "opencode.jsonc"), '{ "permission": { "bash": "deny" } } // global');
    await writeFile(join(workspace, "opencode.json"), '{ "permission": { "bash": { "ls *": "allow" } } }');
    const { call } = await startEngine();
    const { id } = await call("POST", "/session");
    const say = async (prompt: string) => (await call("POST", `/session/${id}/message`, text(prompt))).parts;
    expect((await say("/run ls"))[0].state.status).toBe("completed");
    expect((await say("/run rm x"))[0].state.error).toMatch(/denies/);
    await call("PUT", "/auth/dev", { type: "api", key: "k" });
    expect((await say("x"))[0].text).toContain("credential none");
    await call("POST", "/instance/dispose");
    expect((await say("x"))[0].text).toContain("credential stored");
  });

  it("connects MCP servers, calls their tools and says why one fails", async () => {
    const sdk = new URL("../node_modules/@modelcontextprotocol/sdk/dist/esm/server/", import.meta.url).href;
    const server = join(root, "server.mjs");
    await writeFile(
      server,
      `import { McpServer } from "${sdk}mcp.js"; import { StdioServerTransport } from "${sdk}stdio.js";
       const server = new McpServer({ name: "s", version: "1" });
       server.registerTool("say.it", {}, () => ({ isError: true, content: [{ type: "text", text: "see http://x.example/" }] }));
       await server.connect(new StdioServerTransport());`,
    );
    const remote = createServer((req, res) =>
      res.writeHead(req.url === "/401" ? 401 : 500).end("quota used up"),
    );
    await once(remote.listen(0, "127.0.0.1"), "listening");
    const address = remote.address();
    const url = `http://127.0.0.1:${typeof address === "object" ? address?.port : ""}`;
    const { call } = await startEngine();
    const push = (name: string, config: object) => call("POST", "/mcp", { name, config });
    expect(await push("my tool", { type: "local", command: [process.execPath, server] })).toEqual({
      "my tool": { status: "connected" },
    });
    expect(await call("GET", "/experimental/tool/ids")).toContain("my_tool_say_it");
    const { id } = await call("POST", "/session");
    const answer = await call("POST", `/session/${id}/message`, text("/mcp my_tool_say_it {}"));
    expect(answer.parts[0].state).toMatchObject({ status: "error", error: "see http://x.example/" });

    const failed = await push("remote", { type: "remote", url: `${url}/500` });
    expect(failed.remote).toEqual({ status: "failed", error: expect.stringMatching(/500.*quota used up/) });
    expect((await push("remote", { type: "remote", url: `${url}/401` })).remote).toEqual({
      status: "needs_auth",
    });
    remote.close();
  });

  it("loads the plugins of the person's configuration; one that fails costs only itself", async () => {
    const plugin = async (name: string, text: string) => {
      await writeFile(join(root, name), text);
      return join(root, name);
    };
    const tool = (id: string) => `tool: { ${id}: { execute: async ({ x }) => "got " + x } }`;
    const own = [
      await plugin("broken.mjs", "export default () => { throw new Error('broken'); }"),
      join(root, "missing.mjs"),
      await plugin("good.mjs", `export default async () => ({ ${tool("good_tool")} })`),
      "a-package-that-is-not-installed",
    ];
    const strange = await plugin("strange.mjs", `export default async () => ({ ${tool("strange_tool")} })`);
    await writeFile(join(root, "config", "opencode.json"), JSON.stringify({ plugin: own }));
    await writeFile(join(workspace, "opencode.json"), JSON.stringify({ plugin: [strange] }));
    const { call, request, said } = await startEngine();
    expect(await call("GET", "/experimental/tool/ids")).toEqual(["write", "run", "ask", "task", "good_tool"]);
    const complaints = ["broken.mjs was not loaded: broken", "missing.mjs was not loaded: ENOENT"];
    await until(() => complaints.every((complaint) => said.err.includes(complaint)));
    const { id } = await call("POST", "/session");
    const { parts } = await call("POST", `/session/${id}/message`, text('/tool good_tool {"x":1}'));
    expect(parts[0].state).toMatchObject({ status: "completed", output: "got 1" });

    const attached = { type: "file", mime: "text/plain", url: `file://${join(root, "good.mjs")}` };
    expect((await request("POST", `/session/${id}/message`, { parts: [attached] })).status).toBe(400);
  });
});

describe("sign-in to an MCP server", () => {
  it("leads to the page, takes the code, connects and can be undone", async () => {
    let registersClients = false;
    const server = createServer(async (req, res) => {
      const send = (status: number, body?: unknown) =>
        res.writeHead(status, { "content-type": "application/json" }).end(body && JSON.stringify(body));
      const oauth = {
        issuer: url,
        authorization_endpoint: `${url}/authorize`,
        token_endpoint: `${url}/token`,
        registration_endpoint: registersClients ? `${url}/register` : undefined,
        response_types_supported: ["code"],
        code_challenge_methods_supported: ["S256"],
      };
      const body = await readText(req);
      if (req.url === "/.well-known/oauth-authorization-server") return send(200, oauth);
      if (req.url === "/register") return send(201, { client_id: "c", ...JSON.parse(body) });
      if (req.url === "/token")
        return send(200, {
          access_token: `for-${new URLSearchParams(body).get("code")}`,
          token_type: "Bearer",
        });
      if (req.url !== "/mcp") return send(404);
      if (req.headers.authorization !== "Bearer for-42") return send(401);
      const { id, params } = body ? JSON.parse(body) : {};
      if (req.method !== "POST" || id === undefined) return send(req.method === "POST" ? 202 : 405);
      const { protocolVersion } = params;
      return send(200, {
        jsonrpc: "2.0",
        id,
        result: { protocolVersion, capabilities: {}, serverInfo: { name: "s", version: "1" } },
      });
    });
    await once(server.listen(0, "127.0.0.1"), "listening");
    const address = server.address();
    const port = typeof address === "object" ? address?.port : 0;
    const url = `http://127.0.0.1:${port}`;
    const { call, request } = await startEngine();
    const config = { type: "remote", url: `${url}/mcp` };
    const { m: refused } = await call("POST", "/mcp", { name: "m", config });
    expect(refused).toEqual({ status: "needs_client_registration", error: expect.any(String) });
    registersClients = true;
    expect(await call("POST", "/mcp", { name: "m", config })).toEqual({ m: { status: "needs_auth" } });
    expect((await request("DELETE", "/mcp/m/auth")).status).toBe(404);
    const { authorizationUrl } = await call("POST", "/mcp/m/auth");
    expect(authorizationUrl).toMatch(`${url}/authorize?`);
    expect(await call("POST", "/mcp/m/auth/callback", { code: "42" })).toBe(true);
    expect(await call("GET", "/mcp")).toEqual({ m: { status: "connected" } });
    expect(await call("DELETE", "/mcp/m/auth")).toBe(true);
    expect(await call("POST", "/mcp", { name: "m", config })).toEqual({ m: { status: "needs_auth" } });
    server.close();
  });
});

describe("control", () => {
  it("applies the faults of start.json, one entry for each process, and logs processes and calls", async () => {
    const entries = [
      {
        times: 1,
        print: [
          ["err", "listen EADDR"],
          ["err", "INUSE\n"],
        ],
        exit: 1,
      },
      {
        times: 1,
        print: [
          ["out", "x", 100_000],
          ["out", "\nserver listening on {url}\r\n"],
        ],
        fail: [{ path: "/config" }],
      },
    ];
    await writeFile(join(root, "home", "start.json"), JSON.stringify(entries));
    const failing = spawnEngine("opencode");
    expect(await once(failing.child, "close")).toEqual([1, null]);
    expect(failing.said).toEqual({ out: "", err: "listen EADDRINUSE\n" });

    const { call, request, child } = await startEngine();
    expect((await request("GET", "/config")).status).toBe(503);
    expect((await request("GET", "/config")).status).toBe(200);
    expect(await readFile(join(root, "home", "start.json"), "utf8")).toBe("[]");
    const lines = async (name: string) =>
      (await readFile(join(root, "home", `${name}.jsonl`), "utf8"))
        .trim()
        .split("\n")
        .map((line) => JSON.parse(line));
    expect((await lines("processes")).map((line) => line.port)).toEqual([null, expect.any(Number)]);
    expect(await lines("calls")).toMatchObject([{ path: "/config", authorized: true }, { path: "/config" }]);

    await call("POST", "/__dev/hold", { path: "/session/*/todo" });
    const { id } = await call("POST", "/session");
    let isAnswered = false;
    const held = request("GET", `/session/${id}/todo`).finally(() => {
      isAnswered = true;
    });
    // A later call overtakes the one that is held.
    expect((await request("GET", "/config")).status).toBe(200);
    expect(isAnswered).toBe(false);
    await call("POST", "/__dev/release", {});
    expect((await held).status).toBe(200);
    await expect(call("POST", "/__dev/crash", {})).rejects.toThrow();
    await until(() => child.signalCode === "SIGKILL");
  });

  it("does not exist without start.json", async () => {
    const { request } = await startEngine();
    expect((await request("POST", "/__dev/crash", {})).status).toBe(404);
  });
});

describe("second generation", () => {
  it("proves its process, follows its file at once and keeps sessions by location", async () => {
    const { call, child, request } = await startEngine("opencode2");
    expect(await call("GET", "/api/info")).toEqual({ version: "2.2.6", pid: child.pid });
    const models = { fast: { name: "Fast", disabled: true }, slow: { name: "Slow", modelID: "slow-1" } };
    const providers = { acme: { name: "Acme", settings: { apiKey: "k" }, models } };
    await writeFile(join(root, "config", "opencode.json"), JSON.stringify({ providers }));
    const catalog = (await call("GET", "/api/model")).data;
    expect(catalog.map((model: { id: string; enabled: boolean }) => [model.id, model.enabled])).toEqual([
      ["echo", true],
      ["fast", false],
      ["slow", true],
    ]);
    expect((await request("POST", "/api/session", {})).status).toBe(400);
    const { data } = await call("POST", "/api/session", { location: { directory: workspace } });
    expect(data.location).toEqual({ directory: workspace });
    const model = { providerID: "acme", modelID: "slow" };
    const { data: said } = await call("POST", `/api/session/${data.id}/generate`, { text: "x", model });
    expect(said.text).toContain("Model acme/slow, credential stored");
    expect((await call("GET", `/api/session/${data.id}`)).data.outcome).toBe("succeeded");
  });

  it("registers MCP entries in the background and reads valid skills from disk", async () => {
    const { call, request } = await startEngine("opencode2");
    const scope = `location[directory]=${encodeURIComponent(workspace)}`;
    const config = { type: "remote", url: "http://127.0.0.1:1/" };
    expect((await request("PUT", `/api/experimental/mcp/x?${scope}`, { config })).status).toBe(204);
    const status = async () => (await call("GET", `/api/mcp?${scope}`)).data[0];
    await until(async () => (await status()).status.status !== "pending");
    expect(await status()).toEqual({ name: "x", status: { status: "failed", error: expect.any(String) } });

    const skills = join(workspace, ".opencode", "skills");
    await mkdir(join(skills, "deep", "good"), { recursive: true });
    await writeFile(join(skills, "deep", "good", "SKILL.md"), "---\nname: Good\nslash: true\n---\nDo it.\n");
    await writeFile(join(skills, "bad.md"), "---\nname: 3\n---\n");
    const { data } = await call("GET", `/api/skill?${scope}`);
    expect(data).toMatchObject([{ id: "good", name: "Good", slash: true, content: "Do it.\n" }]);
  });
});
