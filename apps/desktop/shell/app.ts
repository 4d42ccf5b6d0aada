// The program as the operating system sees it: its name and folders, its one instance, its start and its end.
import { spawn } from "node:child_process";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { isatty } from "node:tty";
import { withDeadline } from "@tidewell/base/deadline.ts";
import { closeOwnBoxes } from "./desk/own-box.ts";
import { Emitter, type Notices } from "./emitter.ts";
import { type InstanceLock, type Launch, takeInstanceLock } from "./instance-lock.ts";
import { registerLinkScheme } from "./link-scheme.ts";
import { closePartitions, openPartition } from "./open-partitions.ts";
import { presentPlace } from "./present-place.ts";
import type { AppWindow, WindowHost } from "./window.ts";

export interface AppOptions {
  name: string;
  version: string;
  isPackaged: boolean;
  /** The folder of the program's own files. */
  appPath: string;
  /** The program that a person starts, if that isn't Node with a script. */
  launcher?: string;
  argv?: string[];
  env?: NodeJS.ProcessEnv;
  /** Ends the process; replaced by tests. */
  exit?: (status: number) => void;
}

export interface CancellableNotice {
  /** Cancels the end. Must be called before the handler returns. */
  preventDefault(): void;
}

export interface AppEvents {
  "before-quit": CancellableNotice;
  "will-quit": undefined;
  /** The program was started again on this profile. Carries the command line of that start. */
  "second-instance": Launch;
  "window-all-closed": undefined;
}

export type AppFolder = "home" | "appData" | "userData" | "temp" | "downloads";

/** The Chromium processes that get a switch. A switch for one partition wins over the same one for all. */
export type SwitchTarget = "all" | "app" | "browser";

export interface App extends WindowHost, Notices<AppEvents> {
  readonly version: string;
  readonly isPackaged: boolean;
  readonly appPath: string;
  /** The environment before the program changed it for itself. A new start of the program gets this one. */
  readonly startEnvironment: NodeJS.ProcessEnv;
  readonly windows: ReadonlySet<AppWindow>;
  /** Starts the app's Chromium, with the folders and switches as they are now. Throws if Chromium isn't installed. */
  ready(): Promise<void>;
  /** Makes the system's signals to end call `quit`. Before this call, they end the process at once. */
  quitOnSignals(): void;
  setName(name: string): void;
  path(folder: AppFolder): string;
  setPath(folder: AppFolder, path: string): void;
  appendSwitch(name: string, value?: string, target?: SwitchTarget): void;
  /** Returns false when another process holds this profile. That process has then been told of this start. */
  requestSingleInstanceLock(): Promise<boolean>;
  /** Makes this program the system's handler of a link scheme. */
  registerLinkScheme(scheme: string): Promise<boolean>;
  /** Asks for the end: emits "before-quit", which may cancel it, closes the windows, then emits "will-quit". */
  quit(): void;
  /** Ends the process at once, without notices. */
  exit(status?: number): void;
  /** Starts the program again once this process has ended. `args` begins with the script, as Node gets them. */
  relaunch(options?: { args?: string[] }): void;
}

const WINDOW_CLOSE_MS = 1_000;

export function createApp(options: AppOptions): App {
  return new ShellApp(options);
}

class ShellApp extends Emitter<AppEvents> implements App {
  appName: string;
  readonly version: string;
  readonly isPackaged: boolean;
  readonly appPath: string;
  readonly startEnvironment: NodeJS.ProcessEnv;
  readonly windows = new Set<AppWindow>();
  readonly #launcher: string | undefined;
  readonly #argv: string[];
  readonly #env: NodeJS.ProcessEnv;
  readonly #exit: (status: number) => void;
  readonly #paths: Record<AppFolder, string>;
  readonly #switches: Record<SwitchTarget, Map<string, string | null>> = {
    all: new Map(),
    app: new Map(),
    browser: new Map(),
  };
  #lock: InstanceLock | undefined;
  #isQuitting = false;

  constructor(options: AppOptions) {
    super();
    this.appName = options.name;
    this.version = options.version;
    this.isPackaged = options.isPackaged;
    this.appPath = options.appPath;
    this.#launcher = options.launcher;
    this.#argv = options.argv ?? process.argv;
    this.#env = options.env ?? process.env;
    this.startEnvironment = { ...this.#env };
    this.#exit = options.exit ?? ((status) => process.exit(status));
    this.#paths = defaultPaths(this.#env, options.name);
  }

  get userData(): string {
    return this.#paths.userData;
  }

  get headless(): boolean {
    if (this.#switches.all.has("headless")) return true;
    return process.platform === "linux" && !this.#env.DISPLAY && !this.#env.WAYLAND_DISPLAY;
  }

  switchesFor(partition: string): ReadonlyMap<string, string | null> {
    const own = this.#switches[partition === "app" ? "app" : "browser"];
    return new Map([...this.#switches.all, ...own]);
  }

  windowOpened(window: AppWindow): void {
    this.windows.add(window);
    window.on("closed", () => {
      this.windows.delete(window);
      if (this.windows.size === 0 && !this.#isQuitting) this.emit("window-all-closed", undefined);
    });
  }

  async ready(): Promise<void> {
    await openPartition("app", this).start();
  }

  quitOnSignals(): void {
    for (const signal of ["SIGINT", "SIGTERM"] as const) process.on(signal, () => this.quit());
    // This signal says that the terminal was closed. Ignore it if the app was started without a terminal as its input,
    // as with "nohup". Find that out now: a terminal that was closed doesn't count as one any more.
    process.on("SIGHUP", isatty(0) ? () => this.quit() : () => {});
  }

  setName(name: string): void {
    this.appName = name;
  }

  path(folder: AppFolder): string {
    return this.#paths[folder];
  }

  setPath(folder: AppFolder, path: string): void {
    this.#paths[folder] = path;
  }

  appendSwitch(name: string, value?: string, target: SwitchTarget = "all"): void {
    this.#switches[target].set(name, value ?? null);
  }

  async requestSingleInstanceLock(): Promise<boolean> {
    const launch = { argv: this.#argv, cwd: process.cwd() };
    this.#lock ??= await takeInstanceLock(this.userData, launch, (other) =>
      this.emit("second-instance", other),
    );
    return this.#lock !== undefined;
  }

  registerLinkScheme(scheme: string): Promise<boolean> {
    const dataHome = this.#env.XDG_DATA_HOME || join(this.#paths.home, ".local/share");
    const command = this.#launcher
      ? [this.#launcher]
      : [process.execPath, ...process.execArgv, ...this.#argv.slice(1, 2)];
    return registerLinkScheme(scheme, { name: this.appName, command, dataHome });
  }

  quit(): void {
    if (this.#isQuitting) return;
    let isCancelled = false;
    this.emit("before-quit", {
      preventDefault: () => {
        isCancelled = true;
      },
    });
    // A handler may have called `quit` itself, and so begun the end already.
    if (isCancelled || this.#isQuitting) return;
    this.#isQuitting = true;
    void this.#closeAll().then(() => {
      this.emit("will-quit", undefined);
      this.exit(0);
    });
  }

  exit(status = 0): void {
    this.#lock?.release();
    this.#exit(status);
  }

  relaunch({ args: given = this.#argv.slice(1) }: { args?: string[] } = {}): void {
    const args = this.#launcher ? given.slice(1) : [...process.execArgv, ...given];
    process.once("exit", () => {
      const program = this.#launcher ? presentPlace(this.#launcher) : process.execPath;
      spawn(program, args, { detached: true, stdio: "ignore", env: this.startEnvironment }).unref();
    });
  }

  /**
   * Closes windows first, then partitions, so that pages can store their data. A Chromium that hangs is ended by force.
   */
  async #closeAll(): Promise<void> {
    await Promise.allSettled(
      [...this.windows].map((window) => withDeadline(WINDOW_CLOSE_MS, () => window.close())),
    );
    await Promise.all([closePartitions(this), closeOwnBoxes()]);
  }
}

function defaultPaths(env: NodeJS.ProcessEnv, name: string): Record<AppFolder, string> {
  const home = env.HOME || homedir();
  const appData =
    process.platform === "win32"
      ? env.APPDATA || join(home, "AppData/Roaming")
      : process.platform === "darwin"
        ? join(home, "Library/Application Support")
        : env.XDG_CONFIG_HOME || join(home, ".config");
  return { home, appData, userData: join(appData, name), temp: tmpdir(), downloads: join(home, "Downloads") };
}
