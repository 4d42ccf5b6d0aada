// Runs the real engine for one test. Starting it with a first turn takes some seconds, a further conversation next to
// no time.
import { onTestFinished } from "vitest";
import {
  prepareRealEngine,
  type RealEngine,
  type RealEngineOptions,
} from "../../tools/quiet-engine/engine.mjs";

export { QUIET } from "../../tools/quiet-engine/engine.mjs";

/**
 * Turns off the engine's optimisation, which costs a quarter of its work. A test is over before it would gain from
 * that.
 */
export const SHORT_LIVED = { BUN_JSC_useDFGJIT: "0", BUN_JSC_numberOfGCMarkers: "1" };

/** Prepares the engine. Pass its `env` to `startProgram` or `startDesktop`. */
export async function useRealEngine(options?: RealEngineOptions): Promise<RealEngine> {
  const engine = await prepareRealEngine(options);
  onTestFinished(engine.close);
  return { ...engine, env: { ...engine.env, ...SHORT_LIVED } };
}
