// Finds the local server's engine, and what that needs on a fresh machine: `rg` and a model.
import { accessSync, constants, statSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { pinnedEngine, pinnedSearchProgram } from "./pinned-programs.mjs";

const { env } = process;
const PLACEHOLDER_MODEL = new URL("../tools/scripted-model/placeholder.mjs", import.meta.url).href;

/** Uses the engine that the person names, else the installed one, else that on the search path. Prints which one. */
export function prepareEngine() {
  const named = env.TIDEWELL_OPENCODE_BIN;
  const engine = named || pinnedEngine() || findOnPath("opencode");
  if (engine) {
    env.TIDEWELL_OPENCODE_BIN = engine;
    console.log(`Engine: ${engine}${named ? " (from TIDEWELL_OPENCODE_BIN)" : ""}`);
  } else
    console.error(
      "No engine comes with TideWell for this system. Install `opencode`, or set TIDEWELL_OPENCODE_BIN.",
    );
  // Otherwise the server would look for the second generation at each start, and report that it is missing.
  if (!env.TIDEWELL_OPENCODE2_BIN && !findOnPath("opencode2")) env.TIDEWELL_ENGINE_V2_PREVIEW ??= "off";
  const rg = pinnedSearchProgram();
  if (rg) env.PATH = [env.PATH, dirname(rg)].filter(Boolean).join(delimiter);
  // A person who sets this variable has already chosen a model.
  env.OPENCODE_CONFIG_CONTENT ||= JSON.stringify({ plugin: [PLACEHOLDER_MODEL] });
}

export function findOnPath(name) {
  const names = process.platform === "win32" ? [`${name}.exe`, `${name}.cmd`] : [name];
  const folders = (env.PATH ?? "").split(delimiter).filter(Boolean);
  return folders.flatMap((folder) => names.map((file) => join(folder, file))).find(isProgram);
}

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
