import { expect, test, vi } from "vitest";
import { makePdf } from "../../../../packages/pdf-attachments/pdf.fixture.ts";
import { startPlugin } from "../engine.fixture.ts";
import plugin from "./index.ts";
import { promptWith } from "./prompt.fixture.ts";

const LIMITS = vi.hoisted(() => ({ RENDER_TIME_BUDGET_MS: 3000, PAGE_GRACE_MS: 1000 }));
vi.mock("../../../../packages/pdf-attachments/limits.ts", async (original) => ({
  ...(await original<typeof import("../../../../packages/pdf-attachments/limits.ts")>()),
  TEXT_TIME_BUDGET_MS: 60_000,
  ...LIMITS,
}));

test("a page that takes far too long is waited for once, not at every step", async () => {
  const engine = await startPlugin(plugin);
  const pdf = makePdf([{ lines: ["First"] }, { strokes: 100_000 }]);
  const { parts } = await promptWith(engine, pdf);
  expect(parts).toEqual([expect.stringContaining("First")]);
  expect(parts[0]).toContain("The image of page 2 is missing");
  expect(await engine.run("tidewell_pdf_pages", { pages: [2] })).toContain("could not be drawn");
  await engine.endTurn();
  const start = performance.now();
  expect((await promptWith(engine, pdf, { pages: [2] })).attached).toEqual([[]]);
  expect(performance.now() - start).toBeLessThan(LIMITS.RENDER_TIME_BUDGET_MS + LIMITS.PAGE_GRACE_MS);
});
