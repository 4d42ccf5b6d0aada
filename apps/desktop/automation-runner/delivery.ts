// Reports to the control plane, which must survive a moment without a network.
import { sleep } from "@tidewell/base/deadline.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import type { Connection } from "./connection.ts";
import { isRefusal } from "./requests.ts";

const FIRST_PAUSE_MS = 500;

export interface DeliveryOptions {
  times: { lifecycleRequestTimeoutMs: number };
  log(line: string): void;
}

/**
 * Makes a function that sends reports, and returns the failure of one that did not arrive. Each report is tried twice,
 * and further while the network or the control plane is away. All reports together may take no longer than one request,
 * as more work may wait.
 */
export function createDelivery({ signal }: Connection, { times, log }: DeliveryOptions) {
  const start = performance.now();
  return async (label: string, send: () => Promise<unknown>): Promise<unknown> => {
    for (let tries = 1; ; tries++) {
      try {
        await send();
        return undefined;
      } catch (error) {
        const isInTime = performance.now() - start < times.lifecycleRequestTimeoutMs;
        const goesOn = !signal.aborted && (tries === 1 || (isInTime && !isRefusal(error)));
        log(`runner ${label} delivery failed${goesOn ? ", retrying" : ""}: ${errorMessage(error)}`);
        if (!goesOn) return error;
        if (tries > 1) await sleep(FIRST_PAUSE_MS * 2 ** (tries - 2), signal);
      }
    }
  };
}
