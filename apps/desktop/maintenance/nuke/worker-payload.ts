// What the app hands the process that finishes a fresh start: paths, never a credential.
import { isAbsolute, posix, win32 } from "node:path";
import { isRecord, textOrEmpty, textsIn } from "@tidewell/base/values.ts";
import { PROFILE_SCOPED_ENV_KEYS } from "./plan.ts";
import { type NukeInput, platformOf, withAbsolutePaths } from "./surroundings.ts";

export interface NukeWorkerPayload {
  version: 1;
  parentPid: number;
  nukeInput: NukeInput;
  appExecutablePath: string;
  /** Arguments for the new start: the app's main script if there is one, and `--blank-slate` if it was given. */
  appArgv: string[];
  pendingPath: string;
  /**
   * Both deadlines are points in time, in milliseconds since 1970, so they keep their meaning in
   * another process. They count from the same moment: with `nowMs` at 1,000,000 they are 1,030,000
   * and 1,060,000, and a wait that takes its full time still leaves 30 seconds.
   */
  parentWaitDeadlineAt: number;
  deadlineAt: number;
}

const PARENT_WAIT_MS = 30_000;
const CLEANUP_MS = 60_000;
/**
 * Works as an allowlist: a variable that isn't named here never reaches the payload, which is
 * written to disk.
 */
const NUKE_WORKER_ENV_KEYS = ["APPDATA", "LOCALAPPDATA", ...PROFILE_SCOPED_ENV_KEYS];
const MAIN_SCRIPT = /(^|[/\\])tidewell-desktop\.js$/;
const BLANK_SLATE = "--blank-slate";

export function buildNukeWorkerPayload(
  facts: Pick<NukeWorkerPayload, "parentPid" | "nukeInput" | "appExecutablePath" | "appArgv" | "pendingPath">,
  nowMs = Date.now(),
): NukeWorkerPayload {
  // The order matters: `facts` holds the raw input and arguments, and the entries after it must
  // replace them with the reduced ones.
  return {
    version: 1,
    ...facts,
    nukeInput: buildNukeWorkerNukeInput(facts.nukeInput),
    appArgv: safeNukeWorkerAppArgv(facts.appArgv),
    parentWaitDeadlineAt: nowMs + PARENT_WAIT_MS,
    deadlineAt: nowMs + CLEANUP_MS,
  };
}

export function buildNukeWorkerNukeInput(input: NukeInput): NukeInput {
  // Paths have to become absolute in this process, whose working folder gives the relative ones
  // their meaning. Links to workspaces are followed now too, while they still exist.
  const {
    env = {},
    homedir,
    platform,
    userDataPath,
    workspacePaths,
    preserveBootstrap,
  } = withAbsolutePaths(input);
  // Blank variables are dropped, but the others keep their text untrimmed.
  const places = NUKE_WORKER_ENV_KEYS.filter((key) => env[key]?.trim()).map((key) => [key, env[key]]);
  return {
    env: Object.fromEntries(places),
    homedir,
    platform: platformOf(platform),
    preserveBootstrap: preserveBootstrap !== false,
    userDataPath,
    workspacePaths,
  };
}

/** Drops links, switches and addresses of the last start, which have no place in a fresh one. */
export function safeNukeWorkerAppArgv(argv: readonly string[]): string[] {
  // The script counts only in first position: `["/app/tidewell-desktop.js", "--blank-slate",
  // "--inspect"]` loses just its last entry. Without a script in front, at most the switch
  // remains.
  return argv.filter(
    (argument, index) => (index === 0 && MAIN_SCRIPT.test(argument)) || argument === BLANK_SLATE,
  );
}

export function validateNukeWorkerPayload(value: unknown): NukeWorkerPayload {
  if (!isRecord(value)) throw new Error("Invalid nuke worker payload.");
  const { nukeInput: input } = value;
  if (!isRecord(input)) throw new Error("Invalid nuke worker nukeInput.");
  const platform = platformOf(textOrEmpty(input.platform));
  const [homedir, userDataPath] = [textOrEmpty(input.homedir), textOrEmpty(input.userDataPath)];
  // The payload's own platform decides here, so `C:\Users\a` passes for `win32` and fails for
  // `linux`. The program's path below follows the running system instead.
  const rules = platform === "win32" ? win32 : posix;
  if (!rules.isAbsolute(homedir) || !rules.isAbsolute(userDataPath)) {
    throw new Error("Nuke worker paths must be absolute.");
  }
  const appExecutablePath = textOrEmpty(value.appExecutablePath);
  if (!isAbsolute(appExecutablePath)) {
    throw new Error("Nuke worker app executable path must be absolute.");
  }
  const env = isRecord(input.env) ? Object.entries(input.env) : [];
  return {
    version: 1,
    parentPid: Number(value.parentPid) || 0,
    nukeInput: {
      env: Object.fromEntries(env.map(([key, text]) => [key, textOrEmpty(text)])),
      homedir,
      platform,
      preserveBootstrap: input.preserveBootstrap !== false,
      userDataPath,
      workspacePaths: textsIn(input.workspacePaths),
    },
    appExecutablePath,
    appArgv: textsIn(value.appArgv),
    pendingPath: textOrEmpty(value.pendingPath),
    parentWaitDeadlineAt: timeOf(value.parentWaitDeadlineAt),
    deadlineAt: timeOf(value.deadlineAt),
  };
}

/** Reads a deadline. One that is missing has passed already. */
function timeOf(value: unknown): number {
  // Infinity is refused as well, since such a deadline would never pass.
  return typeof value === "number" && Number.isFinite(value) ? value : Date.now();
}
