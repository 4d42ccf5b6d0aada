// Starts the process that finishes a fresh start once this one has ended, and then opens the app again.
import { type ChildProcess, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { constants } from "node:fs";
import { copyFile, mkdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { jsonFileText } from "@tidewell/base/files.ts";
import { presentPlace } from "../../shell/index.ts";
import type { NukePlan } from "./plan.ts";
import type { NukeInput } from "./surroundings.ts";
import { buildNukeWorkerPayload } from "./worker-payload.ts";

export interface RunningProgram {
  /** The built clean-up script. */
  workerScript: string;
  /** The one file that the app was started from. The programs in this file can't be reached once the app has ended. */
  appImage: string | undefined;
  /** The environment that the app was started with, before it set variables for itself and for all that it starts. */
  env: NodeJS.ProcessEnv;
}

export interface ScheduledWorker {
  pid: number | null;
  payloadPath: string;
}

export function createWorkerSchedule({ workerScript, appImage, env }: RunningProgram) {
  // The built program beside the clean-up. In a checkout another script may have loaded the app, and could not start it
  // alone.
  const mainScript = join(dirname(workerScript), "tidewell-desktop.js");
  return async (nukeInput: NukeInput, { pendingPath }: NukePlan): Promise<ScheduledWorker> => {
    const name = `tidewell-nuke-worker-${Date.now()}-${randomBytes(6).toString("hex")}`;
    const payloadPath = join(tmpdir(), `${name}.json`);
    const copies = join(tmpdir(), name);
    try {
      const payload = buildNukeWorkerPayload({
        parentPid: process.pid,
        nukeInput,
        appExecutablePath: appImage ? presentPlace(appImage) : process.execPath,
        appArgv: [...(appImage ? [] : [mainScript]), ...process.argv.slice(2)],
        pendingPath,
      });
      await writeFile(payloadPath, jsonFileText(payload), { flag: "wx", mode: 0o600 });
      const [program, script] = appImage
        ? await copyPrograms(copies, workerScript)
        : [process.execPath, workerScript];
      const child = await start(program, [script, payloadPath], env);
      return { pid: child.pid ?? null, payloadPath };
    } catch (error) {
      for (const path of [payloadPath, copies])
        await rm(path, { recursive: true, force: true }).catch(() => {});
      throw error;
    }
  };
}

async function copyPrograms(
  folder: string,
  workerScript: string,
): Promise<[program: string, script: string]> {
  await mkdir(folder, { mode: 0o700 });
  const program = join(folder, "node");
  const script = join(folder, "nuke-worker.mjs");
  await copyFile(process.execPath, program, constants.COPYFILE_FICLONE);
  await copyFile(workerScript, script);
  return [program, script];
}

async function start(program: string, args: string[], given: NodeJS.ProcessEnv): Promise<ChildProcess> {
  // Without the port for developers, which stays closed after a fresh start.
  const { TIDEWELL_DESKTOP_REMOTE_DEBUG_PORT: _port, ...env } = given;
  const child = spawn(program, args, {
    detached: true,
    stdio: "ignore",
    windowsHide: true,
    // The person's options for Node go on to the app that starts afterwards.
    env: { ...env, NODE_OPTIONS: "", TIDEWELL_NODE_OPTIONS: env.NODE_OPTIONS },
  });
  await once(child, "spawn");
  child.unref();
  return child;
}
