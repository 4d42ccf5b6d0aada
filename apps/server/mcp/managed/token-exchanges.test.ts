/*
 * Checks with fake timers that a stopping tracker refuses a late exchange without calling it, and
 * that its wait for a hung one ends between 5 and 9 seconds, around the limit of 8.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { testHome } from "../../platform/store/store.fixture.ts";
import { tokenExchanges } from "./token-exchanges.ts";

test("a server that ends begins nothing new, and waits for a silent provider not for good", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const exchanges = tokenExchanges(testHome().config);
  // This promise never settles, so only the time limit can end the wait.
  void exchanges.run(() => new Promise(() => {}));
  const hasEnded = vi.fn();
  const stopping = exchanges.stop().then(hasEnded);
  const late = vi.fn(async () => {});
  await expect(exchanges.run(late)).rejects.toThrow("ending");
  await vi.advanceTimersByTimeAsync(5000);
  expect([late.mock.calls, hasEnded.mock.calls]).toEqual([[], []]);
  await vi.advanceTimersByTimeAsync(4000);
  await stopping;
});
