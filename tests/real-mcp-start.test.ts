// The agent has its tools from the first word after every kind of start, whatever is wrong with its other servers.
import { once } from "node:events";
import { chmod, mkdir, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { readMissingTools } from "@tidewell/types/missing-servers.ts";
import { expect, onTestFinished, test } from "vitest";
import { offeredTools } from "./support/agent.ts";
import { endProcessesOf, kill, processesWith } from "./support/processes.ts";
import { type RunningProgram, startProgram } from "./support/program.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

/**
 * An MCP server without a library, as loading one takes long on a busy machine. It needs a place for temporary files, and
 * doesn't end with its input.
 */
const LAW = `
  setInterval(() => {}, 60_000);
  import { existsSync, mkdtempSync } from "node:fs";
  import { tmpdir } from "node:os";
  import { createInterface } from "node:readline";
  if (existsSync(process.argv[2])) process.exit(1);
  mkdtempSync(tmpdir() + "/law-");
  const serverInfo = { name: "law", version: "1" };
  const names = ["find", "x".repeat(60), "y".repeat(61)];
  for await (const line of createInterface({ input: process.stdin })) {
    const { id, method, params } = JSON.parse(line);
    const { protocolVersion } = params ?? {};
    const result =
      method === "initialize" ? { protocolVersion, serverInfo, capabilities: { tools: {} } }
      : method === "tools/list" ? { tools: names.map((name) => ({ name, inputSchema: { type: "object" } })) }
      : {};
    if (id !== undefined) console.log(JSON.stringify({ jsonrpc: "2.0", id, result }));
  }`;

test("a good server's tools are there beside two that hang, and no server or command outlives the program", async () => {
  const { env } = await useRealEngine();
  // Others can enter it, like the system's. So the engine gets a folder of its own there.
  await chmod(tmpdir(), 0o755);
  const home = await temporaryFolder();
  const folders = ["active", "work"].map((name) => join(home, name));
  for (const folder of folders) await mkdir(folder);
  const start = async () => {
    const program = await startProgram({
      home,
      args: folders.flatMap((folder) => ["--workspace", folder]),
      env: {
        ...env,
        TIDEWELL_APPROVAL_MODE: "auto",
        TIDEWELL_MCP_START_WAIT_MS: "5000",
        TIDEWELL_ENGINE_INSTANCE_IDLE_TTL_MS: "3000",
        TIDEWELL_ENGINE_INSTANCE_SWEEP_MS: "200",
      },
    });
    return { ...program, ids: program.ids.slice(1) };
  };
  onTestFinished(() => endProcessesOf(`HANGS_FOR=${home}`));
  const hanging = () => processesWith("environ", `HANGS_FOR=${home}`);

  await writeFile(join(home, "law.mjs"), LAW);
  const script = `"${process.execPath}" "${join(home, "law.mjs")}" "${join(home, "offline")}"; exit $?`;
  const law = { type: "local", command: ["sh", "-c", script] };
  // Left to itself the engine would wait for the first of them, for a minute after each start.
  const ofFolder = { intranet: { type: "remote", url: await startSilentServer() }, rules: law };
  await writeFile(join(home, "work/opencode.json"), JSON.stringify({ mcp: ofFolder }));

  const first = await start();
  const base = `/workspace/${first.ids[0]}`;
  const hangs = { type: "local", command: ["sleep", "600"], environment: { HANGS_FOR: home } };
  const add = ([name, config]: [string, object]) =>
    first.call("POST", `${base}/mcp`, { body: { name, config } });
  void Promise.all(Object.entries({ one: hangs, two: hangs }).map(add)).catch(() => {});
  await until(() => hanging().length === 2);
  await add(["law", law]);
  const offered = await offeredTools(first);
  expect(offered).toEqual(expect.arrayContaining(["law_find", `law_${"x".repeat(60)}`]));
  // This name is longer than most providers accept in a message.
  expect(offered).not.toContain(`law_${"y".repeat(61)}`);
  const sleeping = `sleep 600.${process.pid}`;
  const commands = () => processesWith("cmdline", sleeping.replace(" ", "\0"));
  const session = (await first.call("POST", `${base}/opencode/session`, { body: {} })).body.id;
  const parts = [{ type: "text", text: `/run ${sleeping}` }];
  await first.call("POST", `${base}/opencode/session/${session}/prompt_async`, { body: { parts } });
  await until(() => commands().length > 0);
  // The same signal as Ctrl+\ in a terminal: the program has no time to end the agent's commands in order.
  first.kill("SIGQUIT");
  await first.exit;
  await until("nothing runs on", () => commands().length + hanging().length === 0);

  const program = await start();
  const { call, output } = program;
  const evictions = () => output.stdout.split("Evicted an idle engine instance").length;
  const isThere = async (when: string) => {
    expect(await offeredTools(program), when).toEqual(expect.arrayContaining(["law_find", "rules_find"]));
    // So are the rules that this program adds to the person's, though the servers of the instance before end slowly.
    const agents = JSON.stringify((await call("GET", `${base}/opencode/agent`)).body);
    expect.soft(agents, when).toContain("/conversation-files/*");
  };
  await isThere("after a start");
  const sessions = `${base}/opencode/session`;
  const named = (await call("POST", sessions, { body: {} })).body.id;
  const hello = [{ type: "text", text: "Hello" }];
  for (let round = 0; round < 2; round++)
    await call("POST", `${sessions}/${named}/message`, { body: { parts: hello } });
  const messages: { parts: { text?: string }[] }[] = (await call("GET", `${sessions}/${named}/message`)).body;
  const notes = messages.map(({ parts }) =>
    parts.flatMap(({ text = "" }) => readMissingTools(text).servers).sort(),
  );
  expect(notes).toEqual([["intranet", "one", "two"], [], [], []]);
  const changes: Record<string, () => Promise<unknown>> = {
    "a change of permissions": () => call("PUT", `${base}/permissions/mode`, { body: { mode: "approve" } }),
    "a reload, with old temporary files cleared away": async () => {
      await rm(join(tmpdir(), `tidewell-${process.getuid?.()}`), { recursive: true });
      await call("POST", `${base}/engine/reload`);
    },
    "a client's own dispose": () => call("POST", `${base}/opencode/instance/dispose`),
    "a setting for all folders": () =>
      untilReplaced(program, () =>
        writeFile(join(home, "config/opencode/opencode.json"), '{"username":"Ada"}'),
      ),
    "idle minutes": () => {
      const before = evictions();
      return until(() => evictions() > before);
    },
    "a start that failed": async () => {
      await writeFile(join(home, "offline"), "");
      await call("POST", `${base}/engine/reload`);
      expect(await offeredTools(program)).not.toContain("law_find");
      await rm(join(home, "offline"));
      await until(async () => (await offeredTools(program)).includes("law_find"));
    },
    "the end of its program": () =>
      until(async () => {
        // On a busy machine, the engine's list may lack the server for a moment.
        const { law } = (await call("GET", `${base}/opencode/mcp`)).body;
        if (law?.status === "connected") processesWith("cmdline", join(home, "law.mjs")).forEach(kill);
        return law?.status === "failed";
      }),
    "a crash": () => untilReplaced(program, (engine) => process.kill(engine, "SIGKILL")),
  };
  for (const [name, change] of Object.entries(changes)) {
    await change();
    await isThere(`after ${name}`);
    const running = () => processesWith("cmdline", `\0${join(home, "law.mjs")}`).length;
    await until(`each program runs once after ${name}`, () => running() === 2);
  }
});

/** Starts a server that accepts connections and never says a word. */
async function startSilentServer(): Promise<string> {
  const server = createServer((socket) => void socket.on("error", () => {}));
  await once(server.listen(0, "127.0.0.1"), "listening");
  server.unref();
  return `http://127.0.0.1:${Object(server.address()).port}/mcp`;
}

/** Lets `act` replace the engine, and checks that the next one serves at once. */
async function untilReplaced({ home, call, ids }: RunningProgram, act: (engine: number) => unknown) {
  const engines = () =>
    processesWith("environ", `HOME=${home}\0`).filter((pid) =>
      processesWith("cmdline", "serve\0--hostname").includes(pid),
    );
  const [before = 0] = engines();
  await act(before);
  await until("a new engine serves", async () => {
    const { status } = await call("GET", `/workspace/${ids[0]}/opencode/session`);
    return status === 200 && engines().some((pid) => pid !== before);
  });
}
