// Gives an engine a folder for temporary files that only its user can enter. The engine has the agent work in "opencode"
// there: in a folder that all users share, this would belong to whoever came first, and the others' agents would run what
// that user puts there.
import { mkdir, realpath, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { ensureDir, makeClosedFolder } from "@tidewell/base/own-files.ts";
import { opencodeDataDirs } from "@tidewell/paths";

const nameOf = (user: number) => `tidewell-${user}`;

/** Returns the value of `TMPDIR` for an engine with this environment. A folder that is closed already stays. */
export async function temporaryFolder(env: NodeJS.ProcessEnv): Promise<string | undefined> {
  const user = process.getuid?.();
  if (user === undefined) return env.TMPDIR;
  // Take the real path, as the engine compares paths as texts.
  const place = await realpath(env.TMPDIR || "/tmp").catch(() => "/tmp");
  const found = await stat(place).catch(() => undefined);
  if (found?.isDirectory() && found.uid === user && (found.mode & 0o077) === 0) return place;
  const own = join(place, nameOf(user));
  if (await makeClosedFolder(own)) return own;
  // Somebody else has taken the name. Nobody can do so beside the person's conversations.
  const [data = ""] = opencodeDataDirs({ env, homeDir: env.HOME || undefined });
  const spare = join(data, "temporary", nameOf(user));
  await ensureDir(spare, 0o700);
  return spare;
}

/**
 * Makes the folder anew where the system has cleared it away, as many do after some days. To be called before the agent
 * does anything: otherwise its commands would find no folder, and its tools would make one that is open to everybody.
 */
export async function keepTemporaryFolder({ TMPDIR }: NodeJS.ProcessEnv): Promise<void> {
  // Never touch a folder of another name: it isn't ours, and closing the system's would stop all other users.
  if (!isMadeHere(TMPDIR)) return;
  if (!(await makeClosedFolder(TMPDIR)))
    throw new Error(
      `${TMPDIR}, for temporary files, can't be used any more. A restart finds another folder.`,
    );
  await mkdir(join(TMPDIR, "opencode"), { mode: 0o700 }).catch(() => {});
}

/**
 * Returns `TMPDIR` for the agent's commands: the person's own, as in a terminal. In a closed one, a program that goes on
 * as another user, such as a database that root starts, could write nothing.
 */
export function temporaryFolderOfCommands({ TMPDIR }: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return isMadeHere(TMPDIR) ? { TMPDIR: dirname(TMPDIR) } : {};
}

function isMadeHere(folder: string | undefined): folder is string {
  return (
    folder !== undefined && process.getuid !== undefined && basename(folder) === nameOf(process.getuid())
  );
}
