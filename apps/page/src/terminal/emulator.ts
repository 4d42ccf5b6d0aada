// The terminal's own script: the emulator, which the page loads when the first terminal is opened.
import { FitAddon } from "@xterm/addon-fit";
import { Terminal } from "@xterm/xterm";

export interface Emulator {
  Terminal: typeof Terminal;
  FitAddon: typeof FitAddon;
}

declare global {
  interface Window {
    __velmoraTerminal?: Emulator;
  }
}

window.__velmoraTerminal = { Terminal, FitAddon };
