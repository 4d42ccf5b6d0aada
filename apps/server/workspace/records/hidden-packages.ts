// Keeps the packages that the engine installs into a workspace's folder out of the person's repository. The engine does
// so itself only in folders without a ".gitignore" for it.
import { lstat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { PACKAGES_FOLDER } from "../trust/engine-places.ts";

/** Asked before each request: the engine installs at any time, and deletes what it doesn't know among the packages. */
export async function hidePackages(workspaceRoot: string): Promise<void> {
  const packages = join(workspaceRoot, PACKAGES_FOLDER);
  // Links lead to folders of others.
  for (const folder of [dirname(packages), packages]) if (!(await lstat(folder)).isDirectory()) return;
  await writeFile(join(packages, ".gitignore"), "*\n", { flag: "wx" });
}
