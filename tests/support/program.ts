// Runs the built program, with the development engine unless `env` names another. Each test has its own processes,
// folders and settings.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { processAlive } from "@tidewell/base/process-alive.ts";
import { onTestFinished } from "vitest";
import { endProcessesOf, processesWith } from "./processes.ts";
import { type Answer, type CallOptions, call, temporaryFolder, until } from "./server.ts";

export { processAlive as isAlive };

const PROGRAM = resolve("node_modules/.bin/tidewell-server");
const ENGINE = resolve("tools/dev-engine/opencode");

export interface ProgramOptions {
  args?: string[];
  env?: Record<string, string | undefined>;
  /** Folder of an earlier run, to continue with its files. */
  home?: string;
  /** Behaviour of the engines at their start, first one first. */
  engineStarts?: unknown[];
  /** File descriptors for standard output and standard error. If absent, `output` contains the text. */
  stdout?: number;
  stderr?: number;
}

export interface EngineStart {
  pid: number;
  argv: string[];
  env: Record<string, string>;
}

export interface Program {
  pid: number;
  home: string;
  output: { stdout: string; stderr: string };
  /** The exit code, or the signal that ended the program. */
  exit: Promise<number | NodeJS.Signals>;
  /** Returns every engine that was started from this home, first one first. */
  engines(): Promise<EngineStart[]>;
  engineCalls(): Promise<EngineCall[]>;
  kill(signal: NodeJS.Signals): void;
}

/** A call as an engine has received it. */
export interface EngineCall {
  method: string;
  path: string;
  query: [string, string][];
  headers: Record<string, string>;
  body: unknown;
}

export interface EngineEvent {
  type: string;
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever the engine tells
  properties: any;
}

export interface RunningProgram extends Program {
  url: string;
  /** Ids of the workspaces, in their order. */
  ids: string[];
  call(method: string, path: string, options?: CallOptions): Promise<Answer>;
  /** Opens a workspace's event stream. The list grows with each event. */
  events(id: string): Promise<EngineEvent[]>;
}

/**
 * Starts the program. It is ended with the test, together with its engines. It has a workspace "work", unless the
 * arguments name others.
 */
export async function spawnProgram(options: ProgramOptions = {}): Promise<Program> {
  const home = options.home ?? (await temporaryFolder());
  const engineHome = join(home, "engine");
  await mkdir(engineHome, { recursive: true });
  await mkdir(join(home, "work"), { recursive: true });
  await writeFile(join(engineHome, "start.json"), JSON.stringify(options.engineStarts ?? []));
  const given = options.args ?? ["--workspace", join(home, "work")];
  const args = ["--config", join(home, "server.json"), "--port", "0", ...given];
  const child = spawn(PROGRAM, args, {
    cwd: home,
    env: {
      PATH: process.env.PATH,
      HOME: home,
      TMPDIR: tmpdir(),
      XDG_CONFIG_HOME: join(home, "config"),
      XDG_DATA_HOME: join(home, "data"),
      XDG_CACHE_HOME: join(home, "cache"),
      XDG_STATE_HOME: join(home, "state"),
      DEV_ENGINE_DIR: engineHome,
      TIDEWELL_MANAGE_OPENCODE: "1",
      TIDEWELL_OPENCODE_BIN: ENGINE,
      TIDEWELL_ENGINE_V2_PREVIEW: "off",
      TIDEWELL_TOKEN: "client-token",
      TIDEWELL_HOST_TOKEN: "host-token",
      ...options.env,
    },
    stdio: ["ignore", options.stdout ?? "pipe", options.stderr ?? "pipe"],
  });
  const output = collectOutput(child);
  const exit = once(child, "close").then(([code, signal]) => code ?? signal);
  const engines = () => readEngines(engineHome);
  const engineCalls = () => readRecords<EngineCall>(join(engineHome, "calls.jsonl"));
  onTestFinished(async () => {
    child.kill("SIGKILL");
    await exit;
    const ofSecondGeneration = processesWith("environ", `OPENCODE_DB=${home}/`);
    for (const pid of ofSecondGeneration) if (processAlive(pid)) process.kill(pid, "SIGKILL");
    await endProcessesOf(`DEV_ENGINE_DIR=${engineHome}`);
  });
  const kill = (signal: NodeJS.Signals) => void child.kill(signal);
  return { pid: child.pid ?? 0, home, output, exit, engines, engineCalls, kill };
}

/** Starts the program, and settles when it has printed its address and its engine serves. */
export async function startProgram(options: ProgramOptions = {}): Promise<RunningProgram> {
  const program = await spawnProgram(options);
  return connect(program, await announcedUrl(program));
}

/** Makes the functions for a program that doesn't print its address. */
export async function connect(program: Program, url: string): Promise<RunningProgram> {
  const request = (method: string, path: string, options?: CallOptions) =>
    call(`${url}${path}`, method, options);
  const { body } = await request("GET", "/workspaces");
  return {
    ...program,
    url,
    ids: body.items.map(({ id }: { id: string }) => id),
    call: request,
    events: (id) => openEvents(url, id),
  };
}

async function announcedUrl({ output, exit }: Program): Promise<string> {
  let ended: number | string | undefined;
  void exit.then((outcome) => {
    ended = outcome;
  });
  await until(() => {
    if (ended !== undefined) throw new Error(`The program ended (${ended}): ${output.stderr}`);
    return output.stdout.includes("Workspaces: ");
  });
  return /server listening on (\S+)/.exec(output.stdout)?.[1] ?? "";
}

function collectOutput(child: ChildProcess): Program["output"] {
  const output = { stdout: "", stderr: "" };
  for (const name of ["stdout", "stderr"] as const) {
    child[name]?.setEncoding("utf8").on("data", (text: string) => {
      output[name] += text;
    });
  }
  return output;
}

/**
 * Returns all engines that ever ran. Skips those without a port: theirs was taken, and another engine was started
 * instead.
 */
export async function readEngines(engineHome: string): Promise<EngineStart[]> {
  const starts = await readRecords<EngineStart & { port: number | null }>(
    join(engineHome, "processes.jsonl"),
  );
  return starts.filter(({ port }) => port !== null);
}

export async function readRecords<T>(path: string): Promise<T[]> {
  const text = await readFile(path, "utf8").catch(() => "");
  return text
    .split("\n")
    .slice(0, -1)
    .map((line) => JSON.parse(line));
}

/** Follows an event stream as browsers do: one that ends is opened again, until the test ends. */
async function openEvents(url: string, id: string): Promise<EngineEvent[]> {
  const events: EngineEvent[] = [];
  const leaving = new AbortController();
  onTestFinished(() => leaving.abort());
  const open = () =>
    fetch(`${url}/workspace/${id}/opencode/event`, {
      headers: { Authorization: "Bearer client-token" },
      signal: leaving.signal,
    });
  const first = await open();
  const followForGood = async () => {
    for (let response = first; !leaving.signal.aborted; response = await open()) {
      await readEvents(response, events).catch(() => {});
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
  };
  followForGood().catch(() => {});
  return events;
}

/** Adds each event of the stream to the list, until the stream ends. */
export async function readEvents(response: Response, events: EngineEvent[]): Promise<void> {
  let text = "";
  for await (const chunk of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
    const frames = `${text}${chunk}`.split("\n\n");
    text = frames.pop() ?? "";
    events.push(...frames.map((frame) => JSON.parse(frame.replace(/^data: /, ""))));
  }
}
