// Where the running app lies, and whether it was installed or runs from its source tree.
import { existsSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";

export interface Installation {
  isPackaged: boolean;
  /** The source tree, or the folder of the installed app's files. */
  rootPath: string;
  /** The built program and its helpers. */
  programFolder: string;
  /** The app's page. */
  pagePath: string;
  version: string;
  /** The distribution that the package was made for. */
  flavor: string | undefined;
  /** The program that a person starts. Only installed copies have one. */
  launcher: string | undefined;
  /** True if the launcher holds the whole app, so that an update replaces this one file. */
  isOneFile: boolean;
  /** The host of the releases, for a package whose releases lie on a host of its own. */
  releaseOrigin: string | undefined;
}

/** Name of the launcher, which lies beside the folder of an installed copy's files. */
const LAUNCHER = "velmora";

export function readInstallation(
  programFolder = dirname(fileURLToPath(import.meta.url)),
  env: NodeJS.ProcessEnv = process.env,
): Installation {
  const rootPath = dirname(programFolder);
  const sourceManifest = join(rootPath, "apps/desktop/package.json");
  const isPackaged = !existsSync(sourceManifest);
  const manifest = isPackaged ? join(rootPath, "package.json") : sourceManifest;
  const record = ensurePlainObject(JSON.parse(readFileSync(manifest, "utf8")));
  const beside = join(rootPath, "..", LAUNCHER);
  const folderLauncher = existsSync(beside) ? beside : undefined;
  // `APPIMAGE` may come from another program that has started this one. A one-file app has no launcher beside its
  // folder.
  const oneFile = folderLauncher ? undefined : nonBlank(env.APPIMAGE);
  return {
    isPackaged,
    rootPath,
    programFolder,
    pagePath: join(rootPath, isPackaged ? "app-dist" : "apps/page/dist", "index.html"),
    version: nonBlank(record.version) ?? "0.0.0",
    flavor: nonBlank(record.tidewellDistribution),
    launcher: isPackaged ? (folderLauncher ?? oneFile) : undefined,
    isOneFile: isPackaged && oneFile !== undefined,
    releaseOrigin: isPackaged ? nonBlank(record.releaseOrigin) : undefined,
  };
}

const OFFICE_SCRIPTS = {
  VELMORA_DOCX_SCRIPT: "velmora-docx.mjs",
  VELMORA_XLSX_SCRIPT: "velmora-xlsx.mjs",
  VELMORA_PPTX_SCRIPT: "velmora-pptx.mjs",
};

/** The variables that tell the agent where the scripts for Office documents lie, if this copy has them. */
export function officeScriptVariables({ rootPath }: Pick<Installation, "rootPath">): Record<string, string> {
  const folders = ["scripts", "apps/desktop/scripts"];
  const found = Object.entries(OFFICE_SCRIPTS).map(([variable, name]) => [
    variable,
    folders.map((folder) => join(rootPath, folder, name)).find((path) => existsSync(path)),
  ]);
  return Object.fromEntries(found.filter(([, path]) => path !== undefined));
}
