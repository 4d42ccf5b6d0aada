// The real engine for one test. A start with a first turn costs some seconds, a further conversation next to nothing.
import { onTestFinished } from "vitest";
import {
  prepareRealEngine,
  type RealEngine,
  type RealEngineOptions,
} from "../../tools/quiet-engine/engine.mjs";

export { QUIET } from "../../tools/quiet-engine/engine.mjs";

/** A test is over before its engine has gained by optimising itself, which costs a quarter of its work. */
export const SHORT_LIVED = { BUN_JSC_useDFGJIT: "0", BUN_JSC_numberOfGCMarkers: "1" };

/** Its `env` is for that of `startProgram` and `startDesktop`. */
export async function useRealEngine(options?: RealEngineOptions): Promise<RealEngine> {
  const engine = await prepareRealEngine(options);
  onTestFinished(engine.close);
  return { ...engine, env: { ...engine.env, ...SHORT_LIVED } };
}
