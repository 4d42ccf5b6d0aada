// Waits that fail at once when the work behind them is given up.
import { sleep } from "@tidewell/base/deadline.ts";

export async function pause(ms: number, signal: AbortSignal): Promise<void> {
  await sleep(ms, signal);
  if (signal.aborted) throw cancellationOf(signal);
}

export function cancellationOf({ reason }: AbortSignal): Error {
  return reason instanceof Error ? reason : new Error("Automation run cancelled");
}
