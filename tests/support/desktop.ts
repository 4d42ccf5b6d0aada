// Runs the built desktop app with the development engine, without a display. Tests drive its window as a person would.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { processAlive } from "@tidewell/base/process-alive.ts";
import { WebSocket } from "undici";
import { onTestFinished } from "vitest";
import { type BrowserPage, createProtocol, drivePage, type Send } from "./browser.ts";
import { endProcessesOf, processesWith } from "./processes.ts";
import { readEngines, readRecords } from "./program.ts";
import { temporaryFolder, until } from "./server.ts";

export interface DesktopOptions {
  /** Launcher of an installed copy, used in place of the build. */
  launcher?: string;
  /** True to leave the choice of the profile to the app. All its files then lie in their usual places. */
  hasUsualProfile?: boolean;
  /** Files in the home before the start, by path. */
  files?: Record<string, string | Buffer>;
  args?: string[];
  env?: Record<string, string>;
  /** Folder of an app that still runs, to start a second one there. */
  home?: string;
  /** Behaviour of the engines at their start, first one first. */
  engineStarts?: unknown[];
  /** Answers for dialogs, first one first, such as `{ kind: "open-dialog", answer: [path] }`. */
  answers?: { kind: string; answer: unknown }[];
}

export interface Desktop {
  home: string;
  userData: string;
  output: { text: string };
  /** The exit code, or the signal that ended the app. */
  exit: Promise<number | NodeJS.Signals>;
  kill(signal: NodeJS.Signals): void;
  /** Returns the main window's page, once there is one. */
  page(): Promise<BrowserPage>;
  /** Sends a command of the DevTools protocol to the main window's page. */
  command(method: string, params?: object): Promise<unknown>;
  /**
   * Connects to the new app after the old one has ended to start again. From then on, its window is the one that is
   * driven.
   */
  restarted(): Promise<void>;
  /** Returns what the app would have shown: dialogs, notifications, opened files and addresses. */
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever was shown
  shown(): Promise<any[]>;
  engines(): Promise<number[]>;
  /** Returns the ids of all processes that run because of this app. */
  processes(): Promise<number[]>;
}

/**
 * Calls a command of the page's bridge. Returns its result, or the message of its error. `argument` is an expression.
 */
export async function invoke(page: BrowserPage, command: string, argument = ""): Promise<unknown> {
  await page.evaluate(`{
    globalThis.answer = undefined;
    __TIDEWELL_DESKTOP__.invokeDesktop("${command}", ${argument}).then(
      (value) => { globalThis.answer = { value: value ?? null }; },
      (error) => { globalThis.answer = { value: error.message }; },
    );
  }`);
  return Object(await until(() => page.evaluate("globalThis.answer"))).value;
}

/** Starts the app. It is ended with the test, together with everything that it has started. */
export async function startDesktop(options: DesktopOptions = {}): Promise<Desktop> {
  const home = options.home ?? (await temporaryFolder());
  const usualProfile = `.config/com.marblefinch.tidewell${options.env?.TIDEWELL_DEV_MODE === "1" ? ".dev" : ""}`;
  const userData = join(home, options.hasUsualProfile ? usualProfile : "profile");
  const engineHome = join(home, "engine");
  if (!options.home) {
    await mkdir(engineHome, { recursive: true });
    await mkdir(userData, { recursive: true });
    await writeFile(join(engineHome, "start.json"), JSON.stringify(options.engineStarts ?? []));
    for (const [path, text] of Object.entries(options.files ?? {})) {
      await mkdir(join(home, path, ".."), { recursive: true });
      await writeFile(join(home, path), text);
    }
    const answers = options.answers ?? [];
    await writeFile(
      join(userData, "shell-answers.jsonl"),
      answers.map((answer) => `${JSON.stringify(answer)}\n`).join(""),
    );
  }
  const [program, script] = options.launcher
    ? [options.launcher, []]
    : [process.execPath, [resolve("dist/tidewell-desktop.js")]];
  const child = spawn(program, [...script, ...(options.args ?? [])], {
    cwd: home,
    env: {
      PATH: process.env.PATH,
      HOME: home,
      TMPDIR: home,
      UV_THREADPOOL_SIZE: "16",
      TIDEWELL_DESKTOP_USERDATA: options.hasUsualProfile ? undefined : userData,
      // Port 0 lets the system choose, as tests run side by side.
      TIDEWELL_DESKTOP_EXTRA_LAUNCH_ARGS: "disable-gpu disable-dev-shm-usage remote-debugging-port=0",
      DEV_ENGINE_DIR: engineHome,
      TIDEWELL_OPENCODE_BIN: resolve("tools/dev-engine/opencode"),
      TIDEWELL_ENGINE_V2_PREVIEW: "off",
      ...options.env,
    },
    stdio: ["ignore", "pipe", "pipe"],
  });
  const output = collectOutput(child);
  const exit = once(child, "close").then(([code, signal]) => code ?? signal);
  const engines = async () => (await readEngines(engineHome)).map(({ pid }) => pid);
  const processes = async () => [...processesNaming(home), ...(await engines()).filter(processAlive)];
  const portFile = join(userData, "web/app/DevToolsActivePort");
  let browser: Promise<Send> | undefined;
  const connect = (ended: Desktop["exit"]) => {
    const connected = connectToWindow(portFile, ended, output, () => {
      if (browser === connected) browser = undefined;
    });
    browser = connected;
    return connected;
  };
  const connection = () => browser ?? connect(exit);
  let hasRestarted = false;
  onTestFinished(async () => {
    child.kill("SIGKILL");
    // Find apps that are no children of this process: one that an installed copy's launcher has started, or one that
    // has restarted itself.
    const others = options.launcher || hasRestarted ? processesWith("environ", `TMPDIR=${home}\0`) : [];
    for (const pid of others) if (processAlive(pid)) process.kill(pid, "SIGKILL");
    await exit;
    // The test that owns the folder cleans it.
    if (options.home) return;
    // Also ends an engine that the app was just starting. It is on no list yet, and would go on writing here.
    await endProcessesOf(`DEV_ENGINE_DIR=${engineHome}`);
    await until(() => {
      const left = processesNaming(home);
      // The browser ends by itself shortly after the app. After a restart, another one may just be starting.
      if (hasRestarted) for (const pid of left) if (processAlive(pid)) process.kill(pid, "SIGKILL");
      return left.length === 0;
    });
  });
  return {
    home,
    userData,
    output,
    exit,
    kill: (signal) => void child.kill(signal),
    page: async () => drivePage(await connection()),
    async command(method, params = {}) {
      const send = await connection();
      const { targetInfos } = await send("Target.getTargets", {});
      const { targetId } = targetInfos.find(({ type }: { type: string }) => type === "page");
      const { sessionId } = await send("Target.attachToTarget", { targetId, flatten: true });
      return send(method, params, sessionId);
    },
    async restarted() {
      await exit;
      hasRestarted = true;
      await connect(new Promise(() => {}));
    },
    shown: () => readRecords(join(userData, "shell-trace.jsonl")),
    engines,
    processes,
  };
}

function collectOutput(child: ChildProcess): Desktop["output"] {
  const output = { text: "" };
  for (const stream of [child.stdout, child.stderr]) {
    stream?.setEncoding("utf8").on("data", (text: string) => {
      output.text += text;
    });
  }
  return output;
}

/** Finds processes that name the folder. The browser's helpers do so, too. */
function processesNaming(folder: string): number[] {
  return processesWith("cmdline", folder);
}

async function connectToWindow(
  portFile: string,
  exit: Desktop["exit"],
  output: Desktop["output"],
  onGone: () => void,
): Promise<Send> {
  let ended: number | string | undefined;
  void exit.then((outcome) => {
    ended = outcome;
  });
  const text = await until(() => {
    if (ended !== undefined) throw new Error(`The app ended (${ended}): ${output.text}`);
    return readFile(portFile, "utf8").catch(() => undefined);
  });
  // Remove the file, as the next reader must not get the port of this run.
  await rm(portFile);
  const [port, path] = text.split("\n");
  const socket = new WebSocket(`ws://127.0.0.1:${port}${path}`);
  await new Promise((open, fail) => {
    socket.onopen = open;
    socket.onerror = fail;
  });
  const { send, receive, close } = createProtocol((message) => socket.send(message));
  socket.onclose = () => {
    close();
    onGone();
  };
  socket.onmessage = ({ data }) => receive(String(data));
  return send;
}
