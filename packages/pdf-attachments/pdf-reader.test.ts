import { fork } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { until } from "../../tests/support/until.ts";
import { derivePdf, renderPdfPages } from "./index.ts";
import { makePdf } from "./pdf.fixture.ts";

vi.mock("node:child_process", { spy: true });
/** Only drawing should be late here, however busy the machine is. So reading gets more time. */
const LIMITS = vi.hoisted(() => ({ text: 60_000, grace: 1000 }));
vi.mock("./limits.ts", async (original) => ({
  ...(await original<typeof import("./limits.ts")>()),
  RENDER_TIME_BUDGET_MS: 8000,
  get TEXT_TIME_BUDGET_MS() {
    return LIMITS.text;
  },
  get PAGE_GRACE_MS() {
    return LIMITS.grace;
  },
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
  const [derived, next] = await Promise.all([
    derivePdf(null, "map.pdf", bytes, { renderPages: true }),
    derivePdf(null, "next.pdf", makePdf([{ lines: ["Next"] }]), { renderPages: true }),
  ]);
  isOver = true;
  await watching;

  expect(longestPause).toBeLessThan(4000);
  expect(derived).toMatchObject({ pageCount: 3, textPages: 3, renderBudgetExhausted: true });
  expect(derived.renderedPages.map(({ page }) => page)).toEqual([1]);
  // The document behind it gets its own time.
  expect(next.renderedPages).toHaveLength(1);
  await until("the late worker has ended", () => vi.mocked(fork).mock.results[0]?.value.signalCode);
  // Reading gives the next worker time to start on a busy machine. With drawing, one worker after the other might be
  // ended.
  await derivePdf(null, "note.pdf", makePdf([{ lines: ["Note"] }]), { renderPages: false });
  const hasThird = async () =>
    (await renderPdfPages(null, derived, bytes, [3])).renderedPages.some(({ page }) => page === 3);
  await until(hasThird);
});

test("a document that is slow to open costs none of the time for its text", async () => {
  Object.assign(LIMITS, { text: 1, grace: 1 });
  const bytes = makePdf([{ lines: ["A large scan"] }]);
  const derived = await derivePdf(null, "scan.pdf", bytes, { renderPages: false });
  expect(derived).toMatchObject({ loadError: null, pageCount: 1 });
});
