// The organisation's models and keys, brought up to date for work that is about to begin. What came with a sign-in reaches
// the engine some seconds later, and a key that was replaced only with the server's next look, minutes later.
import { deadlineSignal, sleep } from "@tidewell/base/deadline.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { asText, ensurePlainObject } from "@tidewell/base/values.ts";
import type { LocalRuntime } from "./local-thread.ts";
import { requestJson, runnerFetch } from "./requests.ts";

const PAUSE_MS = 500;
/** A cloud that doesn't answer must not hold up what needs none of its models. */
const LONGEST_WAIT_MS = 60_000;
/** What the organisation said so lately still holds, unless a key was refused since. */
const FRESH_MS = 15_000;

export interface ModelRenewal {
  /** A model's provider has just refused its key. */
  wasRefused?: boolean;
  fetchImpl?: Transport;
}

/** Whether there is an organisation whose models could be here. */
export async function renewModels(
  { baseUrl, token, hostToken }: LocalRuntime,
  { wasRefused = false, fetchImpl = runnerFetch }: ModelRenewal = {},
): Promise<boolean> {
  if (!baseUrl || !token) return false;
  const signal = deadlineSignal(LONGEST_WAIT_MS);
  const ask = (path: string, request = {}) =>
    requestJson(fetchImpl, baseUrl, token, `/cloud-provider-sync/${path}`, { signal, ...request });
  // Whoever has no answer here gets none for the work either, and that says why.
  const readStatus = async () => ensurePlainObject(await ask("status").catch(() => undefined));
  const { hasSession, lastRun } = await readStatus();
  if (hasSession !== true) return false;
  if (hostToken && lastRun && (wasRefused || !isFresh(lastRun))) {
    const headers = { "X-TideWell-Host-Token": hostToken };
    await ask("run", { method: "POST", body: { reason: "automation" }, headers }).catch(() => {});
  }
  const areComing = async () => {
    const status = await readStatus();
    return status.hasSession === true && (!status.lastRun || status.reloadPending === true);
  };
  while (!signal.aborted && (await areComing())) await sleep(PAUSE_MS, signal);
  return true;
}

function isFresh(lastRun: unknown): boolean {
  const { at, status } = ensurePlainObject(lastRun);
  const age = Date.now() - Date.parse(asText(at));
  return status !== "failed" && age >= 0 && age < FRESH_MS;
}
