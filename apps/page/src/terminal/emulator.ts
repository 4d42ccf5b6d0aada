// The terminal is a script of its own, loaded when the first one is opened.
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
