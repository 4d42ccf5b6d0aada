// The shell of the person's own computer: which one, where, and how large.
import { homedir } from "node:os";
import { resolve } from "node:path";
import type { IPty } from "@lydell/node-pty";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";

const TERM = "xterm-256color";
const LEAST = { cols: 20, rows: 5 };
const USUAL = { cols: 80, rows: 24 };
/** The system keeps the size in 16 bits. */
const MOST = 0xffff;

/** Takes the page's options as they come. */
export async function startShell(options: unknown): Promise<IPty> {
  const { cwd, cols, rows } = ensurePlainObject(options);
  // Most starts of the app open no terminal.
  const { spawn } = await import("@lydell/node-pty");
  return spawn(defaultTerminalShell(), [], {
    name: TERM,
    cwd: await resolveTerminalCwd(cwd),
    cols: terminalSize("cols", cols) ?? USUAL.cols,
    rows: terminalSize("rows", rows) ?? USUAL.rows,
    env: { ...process.env, TERM, COLORTERM: "truecolor", TIDEWELL_TERMINAL: "1" },
  });
}

export function defaultTerminalShell(env = process.env, platform = process.platform): string {
  if (platform === "win32") return env.COMSPEC || "powershell.exe";
  return env.SHELL || (platform === "darwin" ? "/bin/zsh" : "/bin/bash");
}

/** The home folder in place of anything that is no folder to work in. */
async function resolveTerminalCwd(cwd: unknown): Promise<string> {
  if (typeof cwd !== "string" || !nonBlank(cwd)) return homedir();
  const folder = resolve(cwd);
  const { realPath } = await askFolder(folder);
  return realPath === undefined ? homedir() : folder;
}

/** Whole and within bounds; undefined if it is not a number. */
export function terminalSize(side: keyof typeof LEAST, value: unknown): number | undefined {
  if (typeof value !== "number" || !Number.isFinite(value)) return undefined;
  return Math.min(Math.max(Math.floor(value), LEAST[side]), MOST);
}
