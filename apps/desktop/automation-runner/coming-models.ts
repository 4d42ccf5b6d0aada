// Brings the organisation's models and keys up to date before work begins. Without this, models that came with a
// sign-in would reach the engine some seconds too late, and a replaced key only with the server's next look, minutes
// later.
import { deadlineSignal, sleep } from "@tidewell/base/deadline.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { asText, ensurePlainObject } from "@tidewell/base/values.ts";
import type { LocalRuntime } from "./local-thread.ts";
import { requestJson, runnerFetch } from "./requests.ts";

const PAUSE_MS = 500;
/** Longest wait for the cloud. Work that needs none of its models must go on when it doesn't answer. */
const LONGEST_WAIT_MS = 60_000;
/** Age up to which the last sync is good enough, unless a provider has refused a key since. */
const FRESH_MS = 15_000;

export interface ModelRenewal {
  /** Set when a model's provider has just refused its key: then even a fresh sync is repeated. */
  wasRefused?: boolean;
  fetchImpl?: Transport;
}

/** Waits until the organisation's models and keys have arrived. Returns false if there is no organisation. */
export async function renewModels(
  { baseUrl, token, hostToken }: LocalRuntime,
  { wasRefused = false, fetchImpl = runnerFetch }: ModelRenewal = {},
): Promise<boolean> {
  if (!baseUrl || !token) return false;
  const signal = deadlineSignal(LONGEST_WAIT_MS);
  const ask = (path: string, request = {}) =>
    requestJson(fetchImpl, baseUrl, token, `/cloud-provider-sync/${path}`, { signal, ...request });
  // Stop waiting if the server doesn't answer: the run then fails with the reason.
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
