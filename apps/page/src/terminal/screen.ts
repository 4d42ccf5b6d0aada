// The screen of one shell: draws its output, and sends it the keys.
import type { FitAddon } from "@xterm/addon-fit";
import type { Terminal } from "@xterm/xterm";
import type { Emulator } from "./emulator.ts";
import { terminalTheme } from "./theme.ts";

export interface TerminalLine {
  write(data: string): void;
  resize(cols: number, rows: number): void;
}

const SCROLLBACK_LINES = 5_000;
const isDark = matchMedia("(prefers-color-scheme: dark)");

export class TerminalScreen {
  /** Settles with the shell's exit code. */
  readonly exit: Promise<number>;
  /** Whether the person has typed something. */
  isUsed = false;
  #resolveExit = (_exitCode: number) => {};
  #hasEnded = false;
  readonly #element = document.createElement("div");
  readonly #terminal: Terminal;
  readonly #fit: FitAddon;
  readonly #recolour = () => {
    this.#terminal.options.theme = terminalTheme(isDark.matches);
  };
  /** True while old output is replayed. The terminal must not answer the questions of programs in it a second time. */
  #isReadingAgain = false;

  constructor(line: TerminalLine, { Terminal, FitAddon }: Emulator) {
    this.#fit = new FitAddon();
    this.#element.className = "terminal-screen";
    this.#terminal = new Terminal({
      fontFamily: getComputedStyle(document.documentElement).getPropertyValue("--mono"),
      fontSize: 13,
      scrollback: SCROLLBACK_LINES,
      minimumContrastRatio: 4.5,
      theme: terminalTheme(isDark.matches),
    });
    this.#terminal.loadAddon(this.#fit);
    this.#terminal.attachCustomKeyEventHandler((event) => !this.#copies(event));
    this.#terminal.onData((data) => {
      if (this.#isReadingAgain) return;
      this.isUsed = true;
      line.write(data);
    });
    this.#terminal.onResize(({ cols, rows }) => line.resize(cols, rows));
    isDark.addEventListener("change", this.#recolour);
    this.exit = new Promise((resolve) => {
      this.#resolveExit = resolve;
    });
  }

  /** Draws output. Settles once that is done. */
  take(data: string): Promise<void> {
    return new Promise((resolve) => this.#terminal.write(data, resolve));
  }

  async takeAgain(data: string): Promise<void> {
    this.#isReadingAgain = true;
    await this.take(data);
    this.#isReadingAgain = false;
  }

  /** Shows the screen in `place` until the returned function is called. With `takesKeys`, the screen gets the focus. */
  show(place: HTMLElement, takesKeys: boolean): () => void {
    place.append(this.#element);
    if (!this.#terminal.element) {
      this.#terminal.open(this.#element);
      // Lets screen readers find the text. The emulator's own mode for them loses what is typed with an input method, and
      // lets Shift+Tab leave the shell.
      this.#element.querySelector(".xterm-rows")?.removeAttribute("aria-hidden");
    }
    const watcher = new ResizeObserver(() => this.#fit.fit());
    watcher.observe(place);
    if (takesKeys) this.#terminal.focus();
    return () => {
      watcher.disconnect();
      this.#element.remove();
      if (this.#hasEnded) this.#dispose();
    };
  }

  /** Notes the end of the shell. A visible screen stays until it is closed. */
  end(exitCode: number): void {
    this.#hasEnded = true;
    this.#resolveExit(exitCode);
    if (!this.#element.isConnected) this.#dispose();
  }

  #dispose(): void {
    isDark.removeEventListener("change", this.#recolour);
    this.#terminal.dispose();
  }

  /** Copies with Ctrl+Shift+C, as Ctrl+C belongs to the shell. */
  #copies({ type, ctrlKey, shiftKey, code }: KeyboardEvent): boolean {
    if (!ctrlKey || !shiftKey || code !== "KeyC") return false;
    if (type === "keydown" && this.#terminal.hasSelection()) {
      void navigator.clipboard.writeText(this.#terminal.getSelection());
    }
    return true;
  }
}
