import { fork } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { until } from "../../tests/support/until.ts";
import { derivePdf, renderPdfPages } from "./index.ts";
import { makePdf } from "./pdf.fixture.ts";

vi.mock("node:child_process", { spy: true });
vi.mock("./limits.ts", async (original) => ({
  ...(await original<typeof import("./limits.ts")>()),
  // Only the drawing is to be late, however busy the machine is.
  TEXT_TIME_BUDGET_MS: 60_000,
  RENDER_TIME_BUDGET_MS: 4000,
  PAGE_GRACE_MS: 1000,
}));

test("a page that takes far too long costs its own image, neither the process nor the other pages", async () => {
  const bytes = makePdf([{ lines: ["First"] }, { strokes: 100_000 }, { lines: ["Third"] }]);
  let longestPause = 0;
  let isOver = false;
  const watch = async () => {
    for (let last = performance.now(); !isOver; last = performance.now()) {
      await sleep(10);
      longestPause = Math.max(longestPause, performance.now() - last);
    }
  };
  const watching = watch();
  const derived = await derivePdf(null, "map.pdf", bytes, { renderPages: true });
  isOver = true;
  await watching;

  expect(longestPause).toBeLessThan(4000);
  expect(derived).toMatchObject({ pageCount: 3, textPages: 3, renderBudgetExhausted: true });
  expect(derived.renderedPages.map(({ page }) => page)).toEqual([1]);
  await until("the late worker has ended", () => vi.mocked(fork).mock.results[0]?.value.signalCode);
  // On a busy machine the new worker may need a second try.
  const hasThird = async () =>
    (await renderPdfPages(null, derived, bytes, [3])).renderedPages.some(({ page }) => page === 3);
  await until(hasThird);
});
