// Writes the schema of the engine's settings to the build, as the installed engine publishes it. By this file, the
// server leaves out settings that don't fit. Without it, the server lets everything pass.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { QUIET } from "../tools/quiet-engine/engine.mjs";
import { pinnedEngine } from "./pinned-programs.mjs";

export const ENGINE_SETTINGS = "engine-settings.json";
const LIMIT_MS = 60_000;

/** Asks the engine, which takes some seconds for each new version. A failure doesn't stop the build. */
export async function buildEngineSettings(out) {
  const engine = pinnedEngine();
  if (!engine) return;
  const target = join(out, ENGINE_SETTINGS);
  const { version } = JSON.parse(readFileSync(join(dirname(engine), "../package.json"), "utf8"));
  if (builtFor(target) === version) return;
  try {
    writeFileSync(target, JSON.stringify({ version, schemas: settingsSchemas(await askEngine(engine)) }));
  } catch (error) {
    console.error(`The engine doesn't tell which settings it takes: ${error.message}`);
  }
}

function builtFor(target) {
  try {
    return JSON.parse(readFileSync(target, "utf8")).version;
  } catch {
    return undefined;
  }
}

/**
 * Returns the description of the engine's routes, which contains the settings. This command starts no server, and reads
 * none of the person's files.
 */
async function askEngine(engine) {
  const home = mkdtempSync(join(tmpdir(), "engine-settings-"));
  try {
    const env = { ...QUIET, PATH: process.env.PATH, HOME: home };
    const child = spawn(engine, ["generate"], {
      cwd: home,
      env,
      timeout: LIMIT_MS,
      stdio: ["ignore", "pipe", "ignore"],
    });
    const [answer] = await Promise.all([text(child.stdout), once(child, "close")]);
    return JSON.parse(answer);
  } finally {
    rmSync(home, { recursive: true, force: true });
  }
}

/** Returns the schemas of the settings, with all schemas that they refer to. */
function settingsSchemas({ components }) {
  const schemas = {};
  const add = (name) => {
    if (name in schemas) return;
    schemas[name] = components.schemas[name];
    for (const [, other] of JSON.stringify(schemas[name]).matchAll(/"#\/components\/schemas\/([^"]+)"/g))
      add(other);
  };
  add("Config");
  return schemas;
}
