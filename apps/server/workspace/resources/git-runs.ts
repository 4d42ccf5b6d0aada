// Runs git in many folders. Each program that this process starts holds it up for milliseconds, and with it all who
// wait for the server: where there are several, a shell starts them.
import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { promisify } from "node:util";
import { untilFolderAnswers } from "@tidewell/base/answering-folder.ts";
import { withDeadline } from "@tidewell/base/deadline.ts";
import { asText } from "@tidewell/base/values.ts";

interface Run {
  folder: string;
  args: string[];
  env: Record<string, string>;
  resolve(output: string): void;
  reject(error: unknown): void;
}

const SHELLS = 4;
const RUNS_OF_A_SHELL = 25;
/** All that can be under way at a time. */
export const RUNS_AT_A_TIME = SHELLS * RUNS_OF_A_SHELL;
const LIMITS = { timeout: 20_000, maxBuffer: 64 * 1024 * 1024 };
const HAS_SHELL = process.platform !== "win32";
const execute = promisify(execFile);

const waiting: Run[] = [];
let shells = 0;

/** What git says there. A failure has its exit code as `code`, or "ENOENT" where there is no git. */
export function runGit(folder: string, args: string[], env: Record<string, string>): Promise<string> {
  return new Promise((resolve, reject) => {
    // Those that are asked for together run together.
    if (waiting.push({ folder, args, env, resolve, reject }) === 1) setImmediate(startShells);
  });
}

function startShells(): void {
  while (waiting.length > 0 && shells < SHELLS) {
    const share = Math.ceil(waiting.length / (SHELLS - shells));
    const runs = waiting.splice(0, Math.min(share, RUNS_OF_A_SHELL));
    shells += 1;
    void runAll(runs).finally(() => {
      shells -= 1;
      startShells();
    });
  }
}

async function runAll(runs: readonly Run[]): Promise<void> {
  const done = HAS_SHELL && runs.length > 1 ? await runInShell(runs) : 0;
  // One that takes too long, or says too much, keeps the shell from those behind it.
  await Promise.all(runs.slice(done).map(runAlone));
}

/** Gives how many of them have ended. */
async function runInShell(runs: readonly Run[]): Promise<number> {
  const mark = randomUUID();
  const script = runs.map((run) => `${commandLine(run)}; printf '\\n%s %s\\n' ${mark} "$?"`).join("\n");
  const { stdout } = await execute("sh", ["-c", script], LIMITS).catch((error) => error);
  const [...said] = asText(stdout).split(new RegExp(`\\n${mark} (\\d+)\\n`));
  const done = Math.floor(said.length / 2);
  for (const [index, { resolve, reject }] of runs.slice(0, done).entries()) {
    const [output = "", code] = said.slice(index * 2);
    if (code === "0") resolve(output);
    else reject(Object.assign(new Error(`git ended with ${code}`), { code: codeOf(Number(code)) }));
  }
  return done;
}

/** A shell has numbers of its own for a program that isn't there. */
function codeOf(status: number): string | number {
  return status === 127 ? "ENOENT" : status;
}

function commandLine({ folder, args, env }: Run): string {
  const variables = Object.entries(env).map(([name, value]) => `${name}=${quoted(value)}`);
  return `{ cd ${quoted(folder)} || false; } && ${[...variables, "git", ...args.map(quoted)].join(" ")}`;
}

function quoted(word: string): string {
  return `'${word.replaceAll("'", `'\\''`)}'`;
}

async function runAlone({ folder, args, env, resolve, reject }: Run): Promise<void> {
  const options = { cwd: folder, env: { ...process.env, ...env }, ...LIMITS };
  // To start a program in a folder whose drive hangs would hold up this process.
  await withDeadline(LIMITS.timeout, () => untilFolderAnswers(folder))
    .then(() => execute("git", args, options))
    .then(({ stdout }) => resolve(stdout), reject);
}
