// Waits that end as failures when what they are for is given up.
import { sleep as sleepQuietly } from "@tidewell/base/deadline.ts";

export async function sleep(ms: number, signal: AbortSignal): Promise<void> {
  await sleepQuietly(ms, signal);
  if (signal.aborted) throw cancellationOf(signal);
}

export function cancellationOf({ reason }: AbortSignal): Error {
  return reason instanceof Error ? reason : new Error("Automation run cancelled");
}
