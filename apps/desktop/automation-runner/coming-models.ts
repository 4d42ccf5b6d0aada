// What came with a sign-in reaches the engine some seconds later: until then, work would find its model missing.
import { deadlineSignal, sleep } from "@tidewell/base/deadline.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { LocalRuntime } from "./local-thread.ts";
import { requestJson, runnerFetch } from "./requests.ts";

const PAUSE_MS = 500;
/** A cloud that doesn't answer must not hold up what needs none of its models. */
const LONGEST_WAIT_MS = 60_000;

export async function awaitComingModels(
  { baseUrl, token }: LocalRuntime,
  fetchImpl: Transport = runnerFetch,
): Promise<void> {
  if (!baseUrl || !token) return;
  const signal = deadlineSignal(LONGEST_WAIT_MS);
  const areComing = async () => {
    const status = await requestJson(fetchImpl, baseUrl, token, "/cloud-provider-sync/status", { signal });
    const { hasSession, lastRun, reloadPending } = ensurePlainObject(status);
    return hasSession === true && (!lastRun || reloadPending === true);
  };
  // Whoever has no answer here gets none for the work either, and that says why.
  while (!signal.aborted && (await areComing().catch(() => false))) await sleep(PAUSE_MS, signal);
}
