// Computer Use: the agent sees and operates other programs of a Mac, through a helper that comes with the app. Every
// run of the helper is a child of this process: that is how macOS knows whose permissions count.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { ensurePlainObject, parseJsonOrNothing, textsIn } from "@tidewell/base/values.ts";
import type { ComputerUsePermissions, ComputerUseState } from "@tidewell/types";
import type { Installation } from "../app/installation.ts";
import { type ComputerUseHost, createComputerUseHost } from "./computer-use-host.ts";
import { resolveComputerUseExecutable } from "./find-helper.ts";

export interface ComputerUseOptions {
  installation: Pick<Installation, "rootPath" | "isPackaged">;
  /** The profile's folder. */
  userData: string;
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
}

const PROTOCOL_VERSION = "tidewell.computer-use/1";
const RUN_MS = 5_000;
const NEEDS_MAC = "Desktop Computer Use requires macOS 14 or later.";
const USE_BROWSER = "Use the built-in browser for website tasks.";
const UNAVAILABLE = "The Computer Use helper is unavailable. Rebuild or reinstall TideWell.";
const NO_PERMISSIONS = { ok: false, accessibility: false, screenRecording: false };

export class ComputerUse {
  readonly #options: ComputerUseOptions;
  readonly #isMac: boolean;
  #host: Promise<ComputerUseHost> | undefined;
  /** Reads the state of the host's helpers, once there is a host. */
  #state: () => ComputerUseState[] = () => [];
  #setup: ChildProcess | undefined;

  constructor(options: ComputerUseOptions) {
    this.#options = options;
    this.#isMac = (options.platform ?? process.platform) === "darwin";
  }

  getComputerUseState(): ComputerUseState[] {
    return this.#state();
  }

  async computerUseAction(value: unknown): Promise<void> {
    (await this.#computerUseHost()).action(value);
  }

  /** The command that the engine starts as an MCP server. */
  async getComputerUseMcpCommand(): Promise<string[]> {
    if (!this.#isMac) throw new Error(`${NEEDS_MAC} ${USE_BROWSER}`);
    const executable = this.#executable();
    if (executable) return [executable, "relay", (await this.#computerUseHost()).socketPath];
    const { isPackaged } = this.#options.installation;
    throw new Error(isPackaged ? "TideWell Computer Use is missing from this TideWell build." : UNAVAILABLE);
  }

  async checkComputerUsePermissions(): Promise<ComputerUsePermissions> {
    if (!this.#isMac) {
      const error = `Desktop Computer Use is available on macOS 14 or later. ${USE_BROWSER}`;
      return { ...NO_PERMISSIONS, supported: false, error };
    }
    const executable = this.#executable();
    if (!executable) {
      const error =
        "Helper binary not found. Build it with `swift build -c release` in packages/computer-use/native.";
      return { ...NO_PERMISSIONS, error };
    }
    const output = await runHelper(executable, "--check");
    if (output === undefined) return { ...NO_PERMISSIONS, error: "Failed to run permission check." };
    const answer = parseJsonOrNothing(output.trim());
    if (answer === undefined)
      return { ...NO_PERMISSIONS, error: "Permission check returned invalid output." };
    return permissionsOf(ensurePlainObject(answer));
  }

  /** Lists the running programs. The helper needs no permission of the system for this. */
  async listRunningApps(): Promise<{ ok: boolean; apps: string[] }> {
    const executable = this.#isMac ? this.#executable() : undefined;
    const output = executable && (await runHelper(executable, "--list-apps"));
    const { ok, apps } = ensurePlainObject(parseJsonOrNothing(output?.trim() ?? ""));
    return { ok: ok === true, apps: textsIn(apps).filter((name) => name.trim() !== "") };
  }

  /** Opens the window in which the person gives the helper its permissions. There is only one such window. */
  async openComputerUseSetupApp(): Promise<void> {
    if (!this.#isMac) throw new Error(NEEDS_MAC);
    const executable = this.#executable();
    if (!executable) throw new Error(UNAVAILABLE);
    if (this.#setup) {
      // The signal brings the open window to the front.
      this.#setup.kill("SIGUSR1");
      return;
    }
    const setup = spawn(executable, ["setup"], { stdio: "ignore" });
    this.#setup = setup;
    const forget = () => {
      if (this.#setup === setup) this.#setup = undefined;
    };
    setup.on("exit", forget);
    setup.on("error", forget);
    await once(setup, "spawn");
    setup.unref();
  }

  async close(): Promise<void> {
    await (await this.#host)?.close();
  }

  #executable(): string | undefined {
    const { installation, env = process.env } = this.#options;
    return resolveComputerUseExecutable(installation, env);
  }

  #computerUseHost(): Promise<ComputerUseHost> {
    this.#host ??= this.#createHost().catch((error) => {
      // Forget the failure, so that the next call tries again.
      this.#host = undefined;
      throw error;
    });
    return this.#host;
  }

  async #createHost(): Promise<ComputerUseHost> {
    const executable = this.#executable();
    if (!executable) throw new Error("Computer Use helper unavailable.");
    const host = await createComputerUseHost({ profile: this.#options.userData, executable });
    this.#state = host.state;
    return host;
  }
}

function permissionsOf(answer: Record<string, unknown>): ComputerUsePermissions {
  const { protocolVersion } = answer;
  const isCurrent = protocolVersion === PROTOCOL_VERSION;
  return {
    ok: isCurrent && answer.ok === true,
    accessibility: isCurrent && answer.accessibility === true,
    screenRecording: isCurrent && answer.screenRecording === true,
    supported: answer.supported === true,
    protocolVersion,
    ...(!isCurrent && {
      error:
        "This helper uses the previous Computer Use implementation. Rebuild or reinstall TideWell, then reconnect Computer Use.",
    }),
  };
}

/** Returns what the helper writes until it ends, or undefined if it can't be started. */
function runHelper(executable: string, option: string): Promise<string | undefined> {
  return new Promise((resolve) => {
    const helper = spawn(executable, [option], { stdio: ["ignore", "pipe", "ignore"], timeout: RUN_MS });
    let output = "";
    helper.stdout.setEncoding("utf8").on("data", (text: string) => {
      output += text;
    });
    helper.on("error", () => resolve(undefined));
    helper.on("close", () => resolve(output));
  });
}
