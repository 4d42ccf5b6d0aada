// Finds the engines that the local server launches.
import { accessSync, constants, statSync } from "node:fs";
import { delimiter, join } from "node:path";
import { root } from "./build.mjs";

const { env } = process;

/** What the person names, else what is installed, else the development engine. Says which. */
export function chooseEngines() {
  chooseEngine("TIDEWELL_OPENCODE_BIN", "opencode");
  chooseEngine("TIDEWELL_OPENCODE2_BIN", "opencode2");
}

function chooseEngine(variable, name) {
  if (env[variable]) {
    console.log(`Engine: ${env[variable]} (from ${variable})`);
    return;
  }
  const installed = findOnPath(name);
  env[variable] = installed ?? join(root, "tools/dev-engine", name);
  const standIn = `the development engine ${name}, which calls no model; ${variable} names another`;
  console.log(`Engine: ${installed ?? standIn}`);
}

function findOnPath(name) {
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
