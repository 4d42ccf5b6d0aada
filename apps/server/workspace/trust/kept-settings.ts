// Says whose engine files stay where they are. The engine reads them there, for that folder alone.
import { join } from "node:path";
import { canRemove } from "@tidewell/base/folder-access.ts";
import { repositoryHolding } from "@tidewell/base/repository.ts";

/** Whether a folder keeps its engine files: a repository belongs to its team, and a read-only folder can't be changed. */
export async function keepsItsSettings(folder: string): Promise<boolean> {
  return (await repositoryHolding(folder)) !== undefined || !(await canRemove(join(folder, "any")));
}
