// The shell of the person's own computer: which one, where, and how large.
import { homedir } from "node:os";
import { resolve } from "node:path";
import type { IPty } from "@lydell/node-pty";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";

const TERM = "xterm-256color";
const MIN_SIZE = { cols: 20, rows: 5 };
const DEFAULT_SIZE = { cols: 80, rows: 24 };
/** The largest size, as the system keeps the size in 16 bits. */
const MAX_SIZE = 0xffff;

/** Starts a shell. The page's options are checked here. */
export async function startShell(options: unknown): Promise<IPty> {
  const { cwd, cols, rows } = ensurePlainObject(options);
  // Loaded on demand, as most starts of the app open no terminal.
  const { spawn } = await import("@lydell/node-pty");
  return spawn(defaultTerminalShell(), [], {
    name: TERM,
    cwd: await resolveTerminalCwd(cwd),
    cols: terminalSize("cols", cols) ?? DEFAULT_SIZE.cols,
    rows: terminalSize("rows", rows) ?? DEFAULT_SIZE.rows,
    env: { ...process.env, TERM, COLORTERM: "truecolor", TIDEWELL_TERMINAL: "1" },
  });
}

export function defaultTerminalShell(env = process.env, platform = process.platform): string {
  if (platform === "win32") return env.COMSPEC || "powershell.exe";
  return env.SHELL || (platform === "darwin" ? "/bin/zsh" : "/bin/bash");
}

/** Returns the folder to start in: the home folder if the page names none that exists. */
async function resolveTerminalCwd(cwd: unknown): Promise<string> {
  if (typeof cwd !== "string" || !nonBlank(cwd)) return homedir();
  const folder = resolve(cwd);
  const { realPath } = await askFolder(folder);
  return realPath === undefined ? homedir() : folder;
}

/** Returns a whole number within the bounds, or undefined if the value is no number. */
export function terminalSize(side: keyof typeof MIN_SIZE, value: unknown): number | undefined {
  if (typeof value !== "number" || !Number.isFinite(value)) return undefined;
  return Math.min(Math.max(Math.floor(value), MIN_SIZE[side]), MAX_SIZE);
}
