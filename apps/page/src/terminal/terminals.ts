// The shells of this window, one for each workspace. They run in the desktop app and outlive a reload of the page.
import { KEYS_AT } from "../cards/focus.ts";
import type { DesktopTerminals } from "../host/bridge.ts";
import type { Memory } from "../model/memory.ts";
import type { Workspace } from "../server/shapes.ts";
import { loadEmulator } from "./load-emulator.ts";
import { TerminalScreen } from "./screen.ts";

export class Terminals {
  readonly #desktop: DesktopTerminals;
  readonly #memory: Memory;
  /** Screens by the shells' ids. Each loads with the terminal's own script. */
  readonly #screens = new Map<string, Promise<TerminalScreen>>();
  /** Settles once the desktop has sent the output of shells that were started before this page was loaded. */
  readonly #caughtUp: Promise<void>;
  /**
   * Whether the terminal gets the focus when it appears. That is so if the person has just asked for it, or was in it
   * when the page was left.
   */
  takesKeys: boolean;

  /** `memory` must last as long as the window. */
  constructor(desktop: DesktopTerminals, memory: Memory) {
    this.#desktop = desktop;
    this.#memory = memory;
    this.takesKeys = memory.recall(KEYS_AT) === "terminal";
    desktop.onExit(({ terminalId, exitCode }) => {
      void this.#screens.get(terminalId)?.then((screen) => screen.end(exitCode));
      this.#screens.delete(terminalId);
    });
    desktop.onData(async ({ terminalId, data }) => {
      const known = this.#screens.get(terminalId);
      if (known) return (await known).take(data);
      // The shell was started before a reload of the page, and its first output repeats what it has written last.
      return (await this.#addScreen(terminalId)).takeAgain(data);
    });
    this.#caughtUp = desktop.write("", "");
  }

  get isPanelOpen(): boolean {
    return this.#memory.recall("terminal-panel") !== "";
  }

  set isPanelOpen(isOpen: boolean) {
    this.#memory.keep("terminal-panel", isOpen ? "open" : "");
  }

  /** Returns the workspace's shell. Starts one in its folder if there is none. */
  async open({ id, path }: Workspace): Promise<TerminalScreen> {
    await this.#caughtUp;
    const known = this.#screens.get(this.#memory.recall(`terminal:${id}`));
    if (known) return known;
    const { terminalId } = await this.#desktop.create({ cwd: path });
    this.#memory.keep(`terminal:${id}`, terminalId);
    return this.#addScreen(terminalId);
  }

  async end({ id }: Workspace): Promise<void> {
    await this.#desktop.kill(this.#memory.recall(`terminal:${id}`));
  }

  #addScreen(id: string): Promise<TerminalScreen> {
    const line = {
      write: (data: string) => void this.#desktop.write(id, data),
      resize: (cols: number, rows: number) => void this.#desktop.resize(id, cols, rows),
    };
    const screen = loadEmulator().then((emulator) => new TerminalScreen(line, emulator));
    this.#screens.set(id, screen);
    return screen;
  }
}
