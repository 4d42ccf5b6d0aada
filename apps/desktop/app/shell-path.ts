// Finds the person's programs. A desktop's menu starts the app without the folders that their shell adds to the search
// path, and so without the programs of nvm, pyenv and their like.
import { spawn } from "node:child_process";
import { delimiter } from "node:path";
import { sleep, withDeadline } from "@tidewell/base/deadline.ts";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";

/** Some shells load much before they are ready. A slow computer needs a minute for it, beside the app's own start. */
const LIMIT_MS = 120_000;
/** How long the first start waits for the shell. A search path that comes later reaches the engine by a renewal. */
const FIRST_WAIT_MS = 5_000;
/** A login shell reads other files than an interactive one, and each may change the search path. */
const TELL = 'exec "$SHELL" -i -c "command env -0"';
/** Lines that the shell prints before may look alike, but end otherwise. */
const SEARCH_PATH = /(?:^|[\0\n])PATH=([^\0\n]*)\0/;
/** More than a search path can have. */
const KEPT_LENGTH = 256 * 1024;
/** More than any shell says at its start. Some print without end, and reading on would keep this process busy. */
const MAX_LENGTH = 16 * 1024 * 1024;

/**
 * Adds the shell's search path to this process's own. In a terminal the own one comes first, as the person has perhaps
 * changed it there. Only the first start waits for the shell, and not for long. The answer is left in `file`, with
 * which later starts begin. `asked` settles when the shell has answered, or won't.
 */
export async function addShellPath(
  file: string,
  env = process.env,
  isInTerminal = process.stdin.isTTY || process.stdout.isTTY,
): Promise<{ asked: Promise<void> }> {
  const { PATH: own = "" } = env;
  const add = (ofShell: string) => {
    const paths = isInTerminal ? [own, ofShell] : [ofShell, own];
    env.PATH = [...new Set(paths.flatMap((path) => path.split(delimiter)))].filter(Boolean).join(delimiter);
  };
  const answer = readShellPath({ ...env });
  const last = await readBoundedRegularTextFile(file, { maxBytes: KEPT_LENGTH }).catch(() => undefined);
  // Call this without an earlier answer, too: it also takes repeated folders out of the path. If that happened only
  // later, the engine would be renewed for nothing.
  add(last ?? "");
  // Make the file now, so that the next start doesn't wait again if the app ends before a slow shell has answered.
  if (last === undefined) await writeFileAtomic(file, "", { mode: 0o600 }).catch(() => {});
  const asked = answer.then(async (ofShell = last ?? "") => {
    add(ofShell);
    if (ofShell !== last) await writeFileAtomic(file, ofShell, { mode: 0o600 }).catch(() => {});
  });
  if (last === undefined) await Promise.race([asked, sleep(FIRST_WAIT_MS)]);
  return { asked };
}

async function readShellPath(env: NodeJS.ProcessEnv): Promise<string | undefined> {
  if (!env.SHELL) return undefined;
  // Without a terminal of its own: an interactive shell would take over the one in which the app was started.
  const shell = spawn(env.SHELL, ["-l", "-c", TELL], {
    env,
    detached: true,
    stdio: ["ignore", "pipe", "ignore"],
  });
  shell.on("error", () => {});
  const listen = async () => {
    let said = "";
    let length = 0;
    // Don't wait for the end of the output: what the shell has started may hold it open.
    for await (const text of shell.stdout.setEncoding("utf8")) {
      said = (said + text).slice(-KEPT_LENGTH);
      const [, path] = SEARCH_PATH.exec(said) ?? [];
      if (path !== undefined) return path;
      length += text.length;
      if (length > MAX_LENGTH) throw new Error("The shell prints without end");
    }
    return undefined;
  };
  // Leave the group alone once the shell has ended: the rest are programs that it has started for the person.
  const end = () => {
    const isRunning = shell.exitCode === null && shell.signalCode === null;
    if (shell.pid !== undefined && isRunning) process.kill(-shell.pid, "SIGKILL");
  };
  process.once("exit", end);
  try {
    return await withDeadline(LIMIT_MS, listen);
  } catch {
    end();
    return undefined;
  } finally {
    process.off("exit", end);
  }
}
