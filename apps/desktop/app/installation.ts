// Where the running app lies, and whether it was installed or runs from its source tree.
import { existsSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { ensurePlainObject, nonBlank } from "../../server/platform/base/util.ts";

export interface Installation {
  isPackaged: boolean;
  /** The source tree, or the folder of the installed app's files. */
  rootPath: string;
  /** The built program and its helpers. */
  programFolder: string;
  /** The app's page. */
  pagePath: string;
  version: string;
  /** Which distribution the package was made for. */
  flavor: string | undefined;
}

export function readInstallation(programFolder = dirname(fileURLToPath(import.meta.url))): Installation {
  const rootPath = dirname(programFolder);
  const sourceManifest = join(rootPath, "apps/desktop/package.json");
  const isPackaged = !existsSync(sourceManifest);
  const manifest = isPackaged ? join(rootPath, "package.json") : sourceManifest;
  const { version, tidewellDistribution } = ensurePlainObject(JSON.parse(readFileSync(manifest, "utf8")));
  return {
    isPackaged,
    rootPath,
    programFolder,
    pagePath: join(rootPath, isPackaged ? "app-dist" : "apps/page/dist", "index.html"),
    version: nonBlank(version) ?? "0.0.0",
    flavor: nonBlank(tidewellDistribution),
  };
}
