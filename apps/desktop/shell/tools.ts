// The small programs that Linux desktops have for dialogs, notifications and opening files.
import { type ChildProcess, spawn } from "node:child_process";
import { constants } from "node:fs";
import { access } from "node:fs/promises";
import { delimiter, join } from "node:path";
import { MAX_TIMER_MS } from "@tidewell/base/deadline.ts";

export interface Tool {
  status: number;
  stdout: string;
  stderr: string;
}

/** The Debian package of each tool, named when the tool is missing. */
const PACKAGES: Record<string, string> = {
  zenity: "zenity",
  "notify-send": "libnotify-bin",
  "xdg-open": "xdg-utils",
  "secret-tool": "libsecret-tools",
};

/** Tools that still run. They are ended with this process, as nobody could take the answer of an open dialog. */
const running = new Set<ChildProcess>();
process.on("exit", () => {
  for (const child of running) child.kill();
});

export function runTool(
  name: string,
  args: string[],
  options: {
    input?: string;
    timeout?: number;
    onOutput?: (text: string) => void;
    onStart?: (pid: number) => void;
  } = {},
): Promise<Tool> {
  return new Promise((resolve, reject) => {
    const child = spawn(name, args, { timeout: options.timeout ?? MAX_TIMER_MS, env: environment() });
    running.add(child);
    if (child.pid !== undefined) options.onStart?.(child.pid);
    child.on("close", () => running.delete(child));
    let stdout = "";
    let stderr = "";
    child.stdout.setEncoding("utf8").on("data", (text: string) => {
      stdout += text;
      options.onOutput?.(text);
    });
    child.stderr.setEncoding("utf8").on("data", (text: string) => {
      stderr += text;
    });
    child.on("error", (error: NodeJS.ErrnoException) => reject(isMissing(error) ? missing(name) : error));
    child.on("close", (status) => resolve({ status: status ?? -1, stdout, stderr }));
    child.stdin.on("error", () => {});
    child.stdin.end(options.input);
  });
}

/**
 * Sets a locale with UTF-8 where the user's has only plain letters. These programs would refuse every text with another
 * letter, and Chromium every file that has one in its name.
 */
export function environment(): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LANG } = process.env;
  const isComplete = /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || "");
  return isComplete ? process.env : { ...process.env, LC_ALL: "C.UTF-8" };
}

/** How long to wait for the command. On some desktops it lasts as long as the program that it opened. */
const OPENED_MS = 2_000;

export function openWithSystem(target: string): Promise<void> {
  return new Promise((resolve, reject) => {
    // Detached: the opened program belongs to the user, not to this process.
    const child = spawn("xdg-open", [target], { detached: true, stdio: "ignore" });
    const timer = setTimeout(resolve, OPENED_MS);
    child.on("error", (error: NodeJS.ErrnoException) =>
      reject(isMissing(error) ? missing("xdg-open") : error),
    );
    child.on("exit", (status) => {
      clearTimeout(timer);
      if (status === 0) resolve();
      else reject(new Error("No program was found that opens this"));
    });
    child.unref();
  });
}

export async function hasTool(name: string): Promise<boolean> {
  for (const folder of (process.env.PATH ?? "").split(delimiter)) {
    const isThere = await access(join(folder, name), constants.X_OK).then(
      () => true,
      () => false,
    );
    if (folder && isThere) return true;
  }
  return false;
}

/**
 * Whether the program is missing. EACCES counts too: the search path may name a folder that this user may not enter,
 * though the program isn't there.
 */
export function isMissing({ code }: NodeJS.ErrnoException): boolean {
  return code === "ENOENT" || code === "EACCES";
}

function missing(name: string): Error {
  return new Error(`${name} is not installed. On Debian: apt-get install ${debianPackageOf(name)}`);
}

export function debianPackageOf(name: string): string {
  return PACKAGES[name] ?? name;
}
