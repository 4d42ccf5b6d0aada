// The terminals that the app's pages have opened. Each belongs to the window whose page asked for it, and ends with
// that window.
import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { Bridge, Page } from "../shell/index.ts";
import { startShell, terminalSize } from "./shell.ts";
import { Terminal, type TerminalExit } from "./terminal.ts";

type TerminalBridge = Pick<Bridge, "handle" | "emit">;

export interface Terminals {
  /** Serves the page of a new window. */
  connect(bridge: TerminalBridge): void;
  /** Ends all terminals, with everything that runs in them. */
  stop(): Promise<void>;
}

export function createTerminals(): Terminals {
  const windows = new Set<WindowTerminals>();
  let lastId = 0;
  return {
    connect(bridge) {
      const terminals = new WindowTerminals(bridge, () => windows.delete(terminals));
      windows.add(terminals);
      bridge.handle("tidewell:terminal:create", ({ page }, options) =>
        terminals.create(page, `term_${++lastId}`, options),
      );
      bridge.handle("tidewell:terminal:write", (_, id, data) => terminals.write(id, data));
      bridge.handle("tidewell:terminal:resize", (_, id, cols, rows) => terminals.resize(id, cols, rows));
      bridge.handle("tidewell:terminal:kill", (_, id) => terminals.kill(id));
      // The bridge's own script sends these two, not the page.
      bridge.handle("tidewell:terminal:listen", ({ page }) => terminals.listen(page));
      bridge.handle("tidewell:terminal:acknowledge", (_, receipt) => terminals.acknowledge(receipt));
    },
    async stop() {
      await Promise.all([...windows].map((terminals) => terminals.end()));
    },
  };
}

/** The terminals of one window. The page of another window can't reach them, whatever id it names. */
class WindowTerminals {
  readonly #bridge: TerminalBridge;
  readonly #onGone: () => void;
  readonly #terminals = new Map<string, Terminal>();
  /** Shells that have ended, until the page has been told. */
  readonly #exits = new Map<string, TerminalExit>();
  readonly #endings = new Set<Promise<void>>();
  #isFollowed = false;
  /** True while the page's scripts take output. False after a reload, until the new document asks for it. */
  #isListening = false;

  constructor(bridge: TerminalBridge, onGone: () => void) {
    this.#bridge = bridge;
    this.#onGone = onGone;
  }

  async create(page: Page, terminalId: string, options: unknown): Promise<{ terminalId: string }> {
    this.#follow(page);
    const terminal = new Terminal(await startShell(options));
    this.#terminals.set(terminalId, terminal);
    if (this.#isListening) this.#show(terminalId, terminal);
    void terminal.exit.then((exit) => {
      this.#exits.set(terminalId, exit);
      if (this.#isListening) this.#tellExits();
    });
    if (page.destroyed) void this.end();
    return { terminalId };
  }

  write(id: unknown, data: unknown): void {
    if (typeof data === "string") this.#terminals.get(String(id))?.write(data);
  }

  resize(id: unknown, columns: unknown, lines: unknown): void {
    const cols = terminalSize("cols", columns);
    const rows = terminalSize("rows", lines);
    if (cols && rows) this.#terminals.get(String(id))?.resize(cols, rows);
  }

  kill(id: unknown): void {
    const terminal = this.#terminals.get(String(id));
    this.#terminals.delete(String(id));
    if (terminal) void this.#end(terminal);
  }

  listen(page: Page): void {
    this.#follow(page);
    this.#isListening = true;
    for (const [id, terminal] of this.#terminals) {
      this.#show(id, terminal);
      terminal.repeat();
    }
    this.#tellExits();
  }

  acknowledge(receipt: unknown): void {
    const { terminalId, length } = ensurePlainObject(receipt);
    if (typeof length === "number") this.#terminals.get(String(terminalId))?.acknowledge(length);
  }

  async end(): Promise<void> {
    for (const terminal of this.#terminals.values()) void this.#end(terminal);
    await Promise.all(this.#endings);
  }

  #follow(page: Page): void {
    if (this.#isFollowed) return;
    this.#isFollowed = true;
    const leave = () => {
      this.#isListening = false;
      for (const terminal of this.#terminals.values()) terminal.showToNobody();
    };
    page.on("navigated", ({ inPlace }) => {
      if (!inPlace) leave();
    });
    page.on("destroyed", () => {
      leave();
      void this.end().then(this.#onGone);
    });
  }

  #show(terminalId: string, terminal: Terminal): void {
    terminal.showTo((data) => this.#bridge.emit("tidewell:terminal:data", { terminalId, data }));
  }

  #tellExits(): void {
    for (const [terminalId, exit] of this.#exits) {
      this.#bridge.emit("tidewell:terminal:exit", { terminalId, ...exit });
      this.#terminals.delete(terminalId);
    }
    this.#exits.clear();
  }

  #end(terminal: Terminal): Promise<void> {
    const ending = terminal.end().finally(() => this.#endings.delete(ending));
    this.#endings.add(ending);
    return ending;
  }
}
