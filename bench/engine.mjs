// The engine for measurements: the development engine, or with BENCH_ENGINE=real the one that people run, without
// outside connections and with the scripted model.
import { resolve } from "node:path";
import { prepareRealEngine } from "../tools/quiet-engine/engine.mjs";

export const IS_REAL = process.env.BENCH_ENGINE === "real";

/** Variables for the environment of a server or an app. */
export const ENGINE_ENV = IS_REAL
  ? (await prepareRealEngine({ hasCatalogue: true })).env
  : { TIDEWELL_OPENCODE_BIN: resolve(import.meta.dirname, "../tools/dev-engine/opencode") };

/** Whether a process is the engine, by its command line. */
export const isEngine = (command) => command.includes(ENGINE_ENV.TIDEWELL_OPENCODE_BIN);
