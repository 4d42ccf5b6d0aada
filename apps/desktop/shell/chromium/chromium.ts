// One Chromium process, driven over two pipes. Chromium ends by itself when this process is gone.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { Socket } from "node:net";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { withDeadline } from "@tidewell/base/deadline.ts";
import { Emitter, type Notices } from "../emitter.ts";
import { environment, isMissing } from "../tools.ts";
import { parseMessage } from "./message.ts";
import { clearOldLock } from "./profile-lock.ts";
import type { Commands, ProtocolEvents, ProtocolMessage } from "./protocol.ts";

export interface ChromiumOptions {
  dataDir: string;
  headless: boolean;
  /** Switches added to those that every process gets. Null stands for a switch without value. */
  switches?: ReadonlyMap<string, string | null>;
  /** Skips what pages write into their consoles, as a site could write without end. */
  ignoresConsole?: boolean;
}

/** A conversation with one target, or with the browser itself. */
export interface Session extends Notices<ProtocolEvents> {
  /** Sends a command. Throws if the target goes away before it answers; nobody has to wait for the answer. */
  send<Name extends keyof Commands>(
    method: Name,
    ...params: Record<never, never> extends Commands[Name][0] ? [Commands[Name][0]?] : [Commands[Name][0]]
  ): Promise<Commands[Name][1]>;
  /** Sends a command that is missing in the table `Commands`. */
  sendOther(method: string, params: Record<string, unknown>): Promise<Record<string, unknown>>;
}

export interface Chromium extends Session {
  readonly pid: number;
  readonly dataDir: string;
  readonly headless: boolean;
  session(id: string): Session;
  /** Ends the process in order, so that it keeps what pages have stored. */
  close(): Promise<void>;
  readonly exited: Promise<void>;
}

export class ChromiumMissing extends Error {
  constructor() {
    super("Chromium is not installed. On Debian: apt-get install chromium");
  }
}

export class DevToolsPortTaken extends Error {}

/** Long enough for an old disk that is busy after the login. A Chromium that ends is noticed at once. */
const START_MS = 180_000;
/** The wait before SIGTERM, and again before SIGKILL. Both together are shorter than a quitting app waits. */
const CLOSE_MS = 1_500;
const LISTEN_MS = 5_000;
/** How long a Chromium whose program was killed may still hold the data folder. */
const LEAVE_MS = 5_000;
const LOOK_AGAIN_MS = 100;
/** How long to read on in the log of a process that has ended. */
const LOG_MS = 500;
const MAX_LOG = 8192;
const CONSOLE_EVENTS = ["consoleAPICalled", "exceptionThrown"].map((name) =>
  Buffer.from(`{"method":"Runtime.${name}"`),
);

/** Chromium ended before it answered, or took too long. */
export class ChromiumFailed extends Error {
  /**
   * True if another Chromium runs with the same data folder. The new process hands its work over to that one and ends.
   */
  readonly isFolderInUse: boolean;
  /** True if the process ended by a crash, or by a signal from outside. */
  readonly wasKilled: boolean;

  /** `status` is undefined if the process still runs. */
  constructor(status: number | null | undefined, log: string) {
    const lines = log.trim().split("\n");
    const reason = lines.findLast((line) => /FATAL|Missing X server/.test(line)) ?? lines.at(-1) ?? "";
    super(
      `Chromium could not start: ${reason.replace(/^\[.*?\] ?/, "") || `it ended with status ${status}`}`,
    );
    this.isFolderInUse = status === 0 || status === 21;
    this.wasKilled = status === null;
  }
}

/** Starts Chromium. Tries again after a crash at the start, or while another Chromium still holds the data folder. */
export async function startChromium(options: ChromiumOptions): Promise<Chromium> {
  mkdirSync(options.dataDir, { recursive: true, mode: 0o700 });
  clearOldLock(options.dataDir);
  const lastTry = Date.now() + LEAVE_MS;
  for (let deaths = 0; ; ) {
    try {
      return await startOnce(options);
    } catch (error) {
      if (!(error instanceof ChromiumFailed)) throw error;
      if (error.wasKilled) deaths++;
      // The Chromium of a program that was just killed may hold the folder for another moment.
      const isWorthIt = error.wasKilled ? deaths === 1 : error.isFolderInUse && Date.now() <= lastTry;
      if (!isWorthIt) throw error;
      await setTimeout(LOOK_AGAIN_MS);
    }
  }
}

/** Waits for what Chromium does at its start. */
export function withinStart<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const onTimeout = () =>
    new ChromiumFailed(undefined, `it was not ready after ${START_MS / 60_000} minutes`);
  return withDeadline(START_MS, work, { onTimeout });
}

async function startOnce(options: ChromiumOptions): Promise<Chromium> {
  const switches = allSwitches(options);
  // Crash reports hold what was in a page's memory. Nobody reads them, and elsewhere they would outlast the profile.
  const crashes = join(options.dataDir, "Crash Reports");
  await rm(crashes, { recursive: true, force: true }).catch(() => {});
  const child = spawn("chromium", switchArguments(switches), {
    env: {
      ...environment(),
      BREAKPAD_DUMP_LOCATION: crashes,
      // Screen readers would take a page that opens out of sight for the window in front, and the person's letters for
      // commands there.
      ...(options.headless && { ACCESSIBILITY_ENABLED: "0" }),
    },
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    // Without this, Ctrl+C in a terminal would end Chromium too. This process closes the windows in order.
    detached: true,
  });
  await started(child);
  const chromium = new ChromiumProcess(child, options);
  try {
    await withinStart(() => chromium.send("Browser.getVersion"));
    if (switches.has("remote-debugging-port")) checkListener(await chromium.listensOn());
  } catch (error) {
    const hasFailed = child.exitCode !== null || child.signalCode !== null;
    await chromium.close();
    throw hasFailed ? new ChromiumFailed(child.exitCode, await chromium.log()) : error;
  }
  return chromium;
}

const UNUSED_FEATURES = [
  ...["NetworkTimeServiceQuerying", "OptimizationHints", "BackForwardCache", "Prerender2"],
  // Pages that belong to an address bar, which no window here has. They take more time to start than all the rest.
  ...["WebUIOmniboxPopup", "WebUIOmniboxAimPopup", "WebUIOmniboxFullPopup"],
  // Would describe each form to Chromium's vendor, and ask it at each start whether it offers a search with AI.
  ...["AutofillServerCommunication", "AimEnabled"],
];

/**
 * Switches whose values are lists. The caller's values join the usual ones, as Chromium reads only the last switch of
 * each name.
 */
const LISTS = new Set(["disable-features", "enable-features", "disable-blink-features"]);

function allSwitches(options: ChromiumOptions): Map<string, string | null> {
  const switches = new Map<string, string | null>([
    ["remote-debugging-pipe", null],
    ["user-data-dir", options.dataDir],
    // Otherwise the cache lies elsewhere in the person's home, and stays there when the profile is deleted.
    ["disk-cache-dir", options.dataDir],
    // After a crash Chromium would offer to open the last pages again.
    ["hide-crash-restore-bubble", null],
    ["no-first-run", null],
    ["no-default-browser-check", null],
    ["disable-sync", null],
    ["disable-quic", null],
    ["test-type", null],
    ["disable-background-networking", null],
    ["disable-component-update", null],
    ["password-store", "basic"],
    ["disable-background-timer-throttling", null],
    ["disable-renderer-backgrounding", null],
    ["disable-backgrounding-occluded-windows", null],
    ["disable-features", UNUSED_FEATURES.join(",")],
    // Chromium asks its vendor's hosts even with the switches above. These addresses lead nowhere.
    ["gaia-url", "http://127.0.0.1:1"],
    ["component-updater", "url-source=http://127.0.0.1:1/u"],
    ["disable-blink-features", "WebMCP"],
    ["enable-unsafe-extension-debugging", null],
  ]);
  if (options.headless) switches.set("headless", "new");
  // Chromium's sandbox refuses to run as root.
  if (process.getuid?.() === 0) switches.set("no-sandbox", null);
  for (const [name, value] of options.switches ?? []) {
    const own = LISTS.has(name) ? switches.get(name) : undefined;
    switches.set(name, own && value ? `${own},${value}` : value);
  }
  return switches;
}

export function switchArguments(switches: ReadonlyMap<string, string | null>): string[] {
  return [...switches].map(([name, value]) => (value === null ? `--${name}` : `--${name}=${value}`));
}

function started(child: ChildProcess): Promise<void> {
  return new Promise((resolve, reject) => {
    child.once("spawn", resolve);
    child.once("error", (error: NodeJS.ErrnoException) =>
      reject(isMissing(error) ? new ChromiumMissing() : error),
    );
  });
}

/**
 * Throws if Chromium doesn't listen on the DevTools port. If the port is taken, Chromium silently listens on another
 * address, where nobody would find it.
 */
function checkListener(address: string): void {
  const { hostname, port } = new URL(address);
  if (hostname !== "127.0.0.1") throw new DevToolsPortTaken(`The DevTools port ${port} is taken`);
}

interface Pending {
  method: string;
  session: string | undefined;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

class ChromiumProcess extends Emitter<ProtocolEvents> implements Chromium {
  readonly pid: number;
  readonly dataDir: string;
  readonly headless: boolean;
  readonly exited: Promise<void>;
  readonly #child: ChildProcess;
  readonly #toChromium: Socket;
  readonly #pending = new Map<number, Pending>();
  readonly #sessions = new Map<string, TargetSession>();
  readonly #listensOn: Promise<string>;
  readonly #ignored: readonly Buffer[];
  #lastLog = "";
  #lastId = 0;
  #parts: Buffer[] = [];
  #closing: Promise<void> | undefined;

  constructor(child: ChildProcess, { dataDir, headless, ignoresConsole }: ChromiumOptions) {
    super();
    const [, , , toChromium, fromChromium] = child.stdio;
    if (!(toChromium instanceof Socket && fromChromium instanceof Socket)) throw new Error("No pipes");
    this.#child = child;
    this.pid = child.pid ?? 0;
    this.dataDir = dataDir;
    this.headless = headless;
    this.#ignored = ignoresConsole ? CONSOLE_EVENTS : [];
    this.#toChromium = toChromium;
    this.exited = new Promise((resolve) => child.once("exit", () => resolve()));
    void this.exited.then(() => this.#rejectPending(() => true, "Chromium has ended"));
    // A process that is just ending refuses what we write. Its exit is reported elsewhere.
    toChromium.on("error", () => {});
    fromChromium.on("error", () => {});
    fromChromium.on("data", (data: Buffer) => this.#receive(data));
    this.#listensOn = this.#readLog();
  }

  send<Name extends keyof Commands>(
    method: Name,
    ...[params]: [Commands[Name][0]?]
  ): Promise<Commands[Name][1]> {
    return this.command(method, params);
  }

  sendOther(method: string, params: Record<string, unknown>): Promise<Record<string, unknown>> {
    return this.command(method, params);
  }

  /** Sends a command. The type of the answer comes from the protocol's own table; the answer itself isn't checked. */
  command<Result>(method: string, params: object | undefined, session?: string): Promise<Result> {
    const answer = new Promise<Result>((resolve, reject) => {
      if (this.#child.exitCode !== null || this.#child.signalCode !== null) {
        reject(new Error(`${method}: Chromium has ended`));
        return;
      }
      const id = ++this.#lastId;
      this.#pending.set(id, { method, session, resolve, reject });
      this.#toChromium.write(`${JSON.stringify({ id, method, params, sessionId: session })}\0`);
    });
    // Most commands are sent without waiting; an answer that nobody awaits must not end this process.
    answer.catch(() => {});
    return answer;
  }

  session(id: string): Session {
    return this.#sessions.get(id) ?? new TargetSession(this, id);
  }

  listensOn(): Promise<string> {
    return withDeadline(LISTEN_MS, () => this.#listensOn);
  }

  /** Returns the last lines of the log of a process that has ended. */
  async log(): Promise<string> {
    const { stderr } = this.#child;
    if (stderr && !stderr.readableEnded)
      await withDeadline(LOG_MS, () => once(stderr, "end")).catch(() => {});
    return this.#lastLog;
  }

  close(): Promise<void> {
    this.#closing ??= this.#close();
    return this.#closing;
  }

  async #close(): Promise<void> {
    void this.send("Browser.close");
    for (const signal of ["SIGTERM", "SIGKILL"] as const) {
      try {
        return await withDeadline(CLOSE_MS, () => this.exited);
      } catch {
        this.#child.kill(signal);
      }
    }
    await this.exited;
  }

  #receive(data: Buffer): void {
    let start = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      this.#parts.push(data.subarray(start, end));
      const message = this.#parts.length === 1 ? data.subarray(start, end) : Buffer.concat(this.#parts);
      this.#parts = [];
      start = end + 1;
      const isIgnored = this.#ignored.some((prefix) => message.subarray(0, prefix.length).equals(prefix));
      if (!isIgnored) this.#dispatch(parseMessage(message));
    }
    if (start < data.length) this.#parts.push(data.subarray(start));
  }

  #dispatch(message: ProtocolMessage): void {
    if (message.id !== undefined) {
      const pending = this.#pending.get(message.id);
      this.#pending.delete(message.id);
      if (message.error) pending?.reject(new Error(`${pending.method}: ${message.error.message}`));
      else pending?.resolve(message.result);
      return;
    }
    if (message.method === "Target.attachedToTarget") {
      const { sessionId } = message.params;
      this.#sessions.set(sessionId, new TargetSession(this, sessionId, message.sessionId));
    }
    const listener = message.sessionId === undefined ? this : this.#sessions.get(message.sessionId);
    listener?.emit(message.method, message.params);
    if (message.method === "Target.detachedFromTarget") this.#forget(message.params.sessionId);
  }

  /** Gives up the commands to a target that is gone, as they may never be answered. */
  #forget(session: string): void {
    // When a frame goes, Chromium doesn't report the frames and workers within it.
    for (const [sessionId, { parent }] of this.#sessions) {
      if (parent !== session) continue;
      this.#dispatch({ method: "Target.detachedFromTarget", sessionId: session, params: { sessionId } });
    }
    this.#sessions.delete(session);
    this.#rejectPending((pending) => pending.session === session, "the page is gone");
  }

  #rejectPending(test: (pending: Pending) => boolean, reason: string): void {
    for (const [id, pending] of this.#pending) {
      if (!test(pending)) continue;
      this.#pending.delete(id);
      pending.reject(new Error(`${pending.method}: ${reason}`));
    }
  }

  /**
   * Reads Chromium's log to its end, as a full pipe would stop the process. Returns the address on which Chromium
   * listens.
   */
  #readLog(): Promise<string> {
    return new Promise((resolve) => {
      this.#child.stderr?.setEncoding("utf8").on("data", (text: string) => {
        this.#lastLog = (this.#lastLog + text).slice(-MAX_LOG);
        const address = /DevTools listening on (ws:\S+)\s/.exec(this.#lastLog)?.[1];
        if (address) resolve(address);
      });
    });
  }
}

class TargetSession extends Emitter<ProtocolEvents> implements Session {
  /** The session of the page or frame that contains the target. */
  readonly parent: string | undefined;
  readonly #chromium: ChromiumProcess;
  readonly #id: string;

  constructor(chromium: ChromiumProcess, id: string, parent?: string) {
    super();
    this.parent = parent;
    this.#chromium = chromium;
    this.#id = id;
  }

  send<Name extends keyof Commands>(
    method: Name,
    ...[params]: [Commands[Name][0]?]
  ): Promise<Commands[Name][1]> {
    return this.#chromium.command(method, params, this.#id);
  }

  sendOther(method: string, params: Record<string, unknown>): Promise<Record<string, unknown>> {
    return this.#chromium.command(method, params, this.#id);
  }
}
