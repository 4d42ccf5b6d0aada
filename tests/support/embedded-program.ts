// Runs the built server in a process that can be killed, in the way that the desktop runs it: with its own engine, and
// continuing interrupted tasks.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import Database from "libsql";
import { onTestFinished } from "vitest";
import { isAlive, readRecords } from "./program.ts";
import { type Answer, call, SERVER_OPTIONS, temporaryFolder } from "./server.ts";
import { until } from "./until.ts";

export interface EmbeddedProgram {
  /** Folder with `server.json`. */
  home: string;
  /** Ids of the workspaces, in their order. */
  ids: string[];
  url: string;
  /** Starts the server again on the files of the previous run. */
  start(): Promise<void>;
  kill(signal: NodeJS.Signals): Promise<void>;
  /** Sends a request below a workspace, which is given by its index. */
  request(workspace: number, method: string, path: string, body?: unknown): Promise<Answer>;
  /** Waits until the server has stored that a task runs. A later run continues the task by this. */
  taskIsRecorded(): Promise<void>;
  /** Returns the process ids of all first-generation engines that were ever started. */
  engines(): Promise<number[]>;
  /** Returns the process ids of second-generation engines that the server has on record. */
  secondEngines(): Promise<number[]>;
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever the engine notes
  engineLog(name: "processes" | "calls"): Promise<any[]>;
}

export interface EmbeddedProgramOptions {
  workspaces?: number;
  /** Behaviour of the engines, first one first. */
  engineStarts?: unknown[];
  env?: Record<string, string>;
  /** Files before the first start, by their paths below the home. */
  files?: Record<string, string>;
  /** Path of the server's bundle. */
  program?: string;
}

export async function startEmbeddedProgram(options: EmbeddedProgramOptions = {}): Promise<EmbeddedProgram> {
  const { workspaces = 1, engineStarts = [], env, files = {}, program = "dist/index.js" } = options;
  const home = await temporaryFolder();
  const engineHome = join(home, "engine");
  const folders = Array.from({ length: workspaces }, (_, index) => join(home, `work-${index}`));
  for (const folder of [engineHome, ...folders]) await mkdir(folder);
  await writeFile(join(engineHome, "start.json"), JSON.stringify(engineStarts));
  for (const [name, text] of Object.entries(files)) {
    await mkdir(dirname(join(home, name)), { recursive: true });
    await writeFile(join(home, name), text);
  }
  const serverOptions = {
    configPath: join(home, "server.json"),
    workspaces: folders,
    ...SERVER_OPTIONS,
    manageOpencode: true,
    opencodeBin: env?.TIDEWELL_OPENCODE_BIN ?? resolve("tools/dev-engine/opencode"),
    resumeInterruptedTasks: true,
  };
  const script = `
    import { startEmbeddedServer } from ${JSON.stringify(pathToFileURL(resolve(program)).href)};
    const server = await startEmbeddedServer(${JSON.stringify(serverOptions)});
    process.once("SIGTERM", () => server.stop().then(() => process.exit(0)));
    console.log(JSON.stringify({ url: server.url, ids: server.config.workspaces.map(({ id }) => id) }));`;

  let child: ChildProcess | undefined;
  const engineLog: EmbeddedProgram["engineLog"] = (name) => readRecords(join(engineHome, `${name}.jsonl`));
  const server: EmbeddedProgram = {
    home,
    ids: [],
    url: "",
    async start() {
      const started = spawn(process.execPath, ["--input-type=module", "-e", script], {
        env: {
          PATH: process.env.PATH,
          TMPDIR: tmpdir(),
          HOME: home,
          DEV_ENGINE_DIR: engineHome,
          TIDEWELL_ENGINE_V2_PREVIEW: "off",
          ...env,
        },
        stdio: ["ignore", "pipe", "pipe"],
      });
      child = started;
      Object.assign(server, await announcement(started));
    },
    async kill(signal) {
      if (!child || child.exitCode !== null || child.signalCode !== null) return;
      const exit = once(child, "exit");
      child.kill(signal);
      await exit;
    },
    request: (workspace, method, path, body) =>
      call(`${server.url}/workspace/${server.ids[workspace]}${path}`, method, { body }),
    async taskIsRecorded() {
      const database = new Database(join(home, "runtime.sqlite"), { timeout: 5000 });
      const journal = database.prepare("SELECT state_json FROM desktop_task_recovery").pluck();
      await until(() => String(journal.all()).includes('"phase":"running"'));
      database.close();
    },
    engines: async () => (await engineLog("processes")).map(({ pid }) => pid),
    async secondEngines() {
      const text = await readFile(join(home, "opencode-v2/engine-instances.json"), "utf8").catch(() => "{}");
      const { entries = [] }: { entries?: { pid: number }[] } = JSON.parse(text);
      return entries.map(({ pid }) => pid);
    },
    engineLog,
  };
  onTestFinished(async () => {
    await server.kill("SIGKILL");
    const engines = [...(await server.engines()), ...(await server.secondEngines())];
    for (const pid of engines) if (isAlive(pid)) process.kill(pid, "SIGKILL");
  });
  await server.start();
  return server;
}

async function announcement(child: ChildProcess): Promise<{ url: string; ids: string[] }> {
  let output = "";
  let announced = "";
  for (const stream of [child.stdout, child.stderr]) {
    stream?.setEncoding("utf8").on("data", (text: string) => {
      if (announced) return;
      output += text;
      announced = /^\{"url".*(?=\n)/m.exec(output)?.[0] ?? "";
    });
  }
  await until(() => {
    if (child.exitCode !== null) throw new Error(`The server ended: ${output}`);
    return announced;
  });
  return JSON.parse(announced);
}
