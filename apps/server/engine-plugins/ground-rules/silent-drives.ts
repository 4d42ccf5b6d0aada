// Keeps the agent's tools from drives that don't answer, such as a network drive away from its network. Each look there
// would last until the drive is back, and take one of the few threads with which the engine reads for all workspaces.
import { resolve } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { innermostHolding, liesWithin } from "@tidewell/base/contain.ts";
import { envNumber } from "@tidewell/base/env.ts";
import { mountPoints } from "@tidewell/base/mount-points.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { fromHome } from "@tidewell/paths";
import { namedFiles } from "./endless-files.ts";

/** Long enough for a large disk that has to start first. */
const LIMIT_MS = 30_000;

/** Throws if the tool would look at a drive that doesn't answer. */
export async function refuseSilentDrive(tool: string, args: JsonRecord, folder: string): Promise<void> {
  const names = [...namedFiles(tool, args), asText(args.path), asText(args.workdir)].filter(Boolean);
  for (const name of names) await requireAnswer(resolve(folder, fromHome(name)));
}

export async function requireAnswer(path: string): Promise<void> {
  if (!(await isSilent(path))) return;
  throw new Error(`The drive with ${path} doesn't answer. Go on without it, and tell the user.`);
}

/** Returns the drives below a folder that don't answer. */
export async function silentDrivesIn(folder: string): Promise<string[]> {
  const drives = [...mountPoints()].filter((drive) => drive !== folder && liesWithin(folder, drive));
  const answers = await Promise.all(drives.map(isSilent));
  return drives.filter((_, index) => answers[index]);
}

async function isSilent(path: string): Promise<boolean> {
  const limitMs = envNumber("TIDEWELL_FOLDER_ANSWER_MS", LIMIT_MS);
  // First the drive as a whole, so that one wait does for all that lies there. Then the path: it may be a link.
  for (const place of [innermostHolding([...mountPoints()], path) || path, path])
    if ((await askFolder(place, limitMs)).isSilent) return true;
  return false;
}
