// Runs an engine without a server: the real one or the development engine, in a home of its own.
import { type ChildProcess, spawn } from "node:child_process";
import { mkdir, mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { endProcessesOf } from "./processes.ts";
import { type EngineEvent, readEvents } from "./program.ts";
import { type Answer, call } from "./server.ts";
import { until } from "./until.ts";

const SERVE = ["serve", "--hostname", "127.0.0.1", "--port", "0"];
export const AUTHORIZATION = { Authorization: `Basic ${btoa("opencode:secret")}` };

export interface Engine {
  child: ChildProcess;
  url: string;
  /** Sends a request about the folder `work` of the home, unless the path names another one. */
  call(method: string, path: string, body?: unknown, headers?: Record<string, string>): Promise<Answer>;
  /** Sends a request that must succeed, and returns the answer's body. */
  ask(method: string, path: string, body?: unknown): Promise<Answer["body"]>;
  /** Follows an event stream. All events so far stand in `events`. */
  listen(path: string): Promise<{ events: EngineEvent[]; ended: Promise<void> }>;
}

export class EngineHome {
  readonly path: string;

  private constructor(path: string) {
    this.path = path;
  }

  static async make(): Promise<EngineHome> {
    const home = new EngineHome(await realpath(await mkdtemp(join(tmpdir(), "engine-"))));
    await mkdir(join(home.path, "work"));
    return home;
  }

  /**
   * Writes files: texts unchanged, other values as JSON. Programs belong into `bin`, which is first on the search path.
   */
  async put(files: Record<string, unknown>): Promise<void> {
    for (const [name, content] of Object.entries(files)) {
      const path = join(this.path, name);
      await mkdir(dirname(path), { recursive: true });
      await writeFile(path, typeof content === "string" ? content : JSON.stringify(content), { mode: 0o700 });
    }
  }

  spawn(program: string, env: Record<string, string> = {}) {
    const child = spawn(program, SERVE, {
      cwd: join(this.path, "work"),
      env: {
        HOME: this.path,
        DEV_ENGINE_DIR: join(this.path, "engine"),
        OPENCODE_SERVER_USERNAME: "opencode",
        OPENCODE_SERVER_PASSWORD: "secret",
        OPENCODE_PASSWORD: "secret",
        ...env,
        PATH: [join(this.path, "bin"), env.PATH ?? process.env.PATH].join(delimiter),
      },
      stdio: ["ignore", "pipe", "pipe"],
    });
    const said = { stdout: "", stderr: "" };
    for (const name of ["stdout", "stderr"] as const) {
      child[name].setEncoding("utf8").on("data", (text: string) => {
        said[name] += text;
      });
    }
    return { child, said };
  }

  async start(program: string, env?: Record<string, string>): Promise<Engine> {
    const { child, said } = this.spawn(program, env);
    const url = await until("the engine listens", () => {
      if (child.exitCode !== null) throw new Error(`The engine ended: ${said.stderr}`);
      return /server listening on (http:\/\/127\.0\.0\.1:\d+)\r?\n/.exec(said.stdout)?.[1];
    });
    return connect(child, url);
  }

  /** Removes the home, and ends its engines with everything that they have started. */
  async remove(): Promise<void> {
    await endProcessesOf(`DEV_ENGINE_DIR=${join(this.path, "engine")}`);
    await rm(this.path, { recursive: true, force: true, maxRetries: 20 });
  }
}

function connect(child: ChildProcess, url: string): Engine {
  const request: Engine["call"] = (method, path, body, headers) =>
    call(`${url}${path}`, method, { as: "nobody", body, headers: { ...AUTHORIZATION, ...headers } });
  return {
    child,
    url,
    call: request,
    async ask(method, path, body) {
      const answer = await request(method, path, body);
      if (answer.status >= 300) throw new Error(`${path}: ${answer.status} ${JSON.stringify(answer.body)}`);
      return answer.body;
    },
    async listen(path) {
      const events: EngineEvent[] = [];
      const response = await fetch(`${url}${path}`, { headers: AUTHORIZATION });
      const ended = readEvents(response, events).catch(() => {});
      await until("the stream has begun", () => events.length > 0);
      return { events, ended };
    },
  };
}
