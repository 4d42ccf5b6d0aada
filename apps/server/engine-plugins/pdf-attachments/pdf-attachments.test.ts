import { readdir, symlink } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { type FixturePage, makePdf } from "../../../../packages/pdf-attachments/pdf.fixture.ts";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { startPlugin } from "../engine.fixture.ts";
import plugin from "./index.ts";

const LIMITS = vi.hoisted(() => ({ RENDER_TIME_BUDGET_MS: 3000, PAGE_GRACE_MS: 1000 }));
vi.mock("../../../../packages/pdf-attachments/limits.ts", async (original) => ({
  ...(await original<typeof import("../../../../packages/pdf-attachments/limits.ts")>()),
  TEXT_TIME_BUDGET_MS: 60_000,
  ...LIMITS,
}));

type Engine = Awaited<ReturnType<typeof startPlugin>>;

/** What the model would get of a prompt with the PDF, after the given calls of the page tool. */
async function promptWith(engine: Engine, pdf: Buffer, ...calls: object[]) {
  const url = `data:application/pdf;base64,${pdf.toString("base64")}`;
  const user = { info: { role: "user", sessionID: "ses_1" }, parts: [{ id: "p", type: "file", url }] };
  const answers = calls.map((input) => ({
    type: "tool",
    tool: "tidewell_pdf_pages",
    state: { status: "completed", input },
  }));
  const messages = [user, { info: { role: "assistant" }, parts: answers }];
  await engine.trigger("experimental.chat.messages.transform", {}, { messages });
  const shown = JSON.parse(JSON.stringify(messages[1]?.parts));
  return {
    parts: JSON.parse(JSON.stringify(user.parts)).map(
      ({ text, filename }: { text?: string; filename?: string }) => text ?? filename,
    ),
    attached: shown.map(({ state }: { state: { attachments: { filename: string }[] } }) =>
      state.attachments.map(({ filename }) => filename),
    ),
  };
}

test("a page that takes far too long is waited for once, not at every step", async () => {
  const engine = await startPlugin(plugin);
  const pdf = makePdf([{ lines: ["First"] }, { strokes: 100_000 }]);
  const { parts } = await promptWith(engine, pdf);
  expect(parts).toEqual([expect.stringContaining("First"), "page-1"]);
  expect(parts[0]).toContain("The image of page 2 is missing");
  expect(parts[0]).not.toContain("other pages");
  expect(await engine.run("tidewell_pdf_pages", { pages: [2] })).toContain("could not be drawn in time");
  await engine.endTurn();
  const start = performance.now();
  expect((await promptWith(engine, pdf, { pages: [2] })).attached).toEqual([[]]);
  expect(performance.now() - start).toBeLessThan(LIMITS.RENDER_TIME_BUDGET_MS + LIMITS.PAGE_GRACE_MS);
});

test("a page that was asked for stays that of its document when the agent reads another", async () => {
  const folder = await temporaryFolder();
  const engine = await startPlugin(plugin, folder);
  const done = (tool: string, input: object, attachments: object[] = []) => ({
    ...{ type: "tool", tool },
    state: { status: "completed", input, output: "Done", attachments },
  });
  const read = (name: string, length: number) => {
    const pdf = makePdf(Array.from({ length }, (): FixturePage => ({ lines: [name], size: [200, 800] })));
    const url = `data:application/pdf;base64,${pdf.toString("base64")}`;
    return done("read", { filePath: `/data/${name}` }, [{ id: name, type: "file", url }]);
  };
  const parts = [read("long.pdf", 5), done("tidewell_pdf_pages", { pages: [5] }), read("short.pdf", 1)];
  await engine.trigger("experimental.chat.messages.transform", {}, { messages: [{ info: {}, parts }] });
  expect(parts.map(({ state }) => state.attachments.length)).toEqual([3, 1, 1]);
  expect(parts[2]?.state.output).toContain('the PDF "short.pdf" with 1 page');
  expect(await readdir(folder)).toEqual([]);
});

test("a long text is cut between two pages", async () => {
  const engine = await startPlugin(plugin);
  const lines = Array.from({ length: 20 }, () => "word ".repeat(200));
  const pages = Array.from({ length: 30 }, (): FixturePage => ({ lines, size: [50, 50] }));
  const { parts } = await promptWith(engine, makePdf(pages));
  expect(parts[0].length).toBeLessThan(301_000);
  expect(parts[0].slice(0, 300)).toContain("Its text is cut off");
  expect(parts[0].slice(-10).trim()).toMatch(/word$/);
});

test("a workspace that takes no copies doesn't keep the document from the model", async () => {
  const folder = await temporaryFolder();
  await symlink(await temporaryFolder(), join(folder, ".opencode"));
  const engine = await startPlugin(plugin, folder);
  const { parts } = await promptWith(engine, makePdf([{ lines: ["Cover"] }]));
  expect(parts).toEqual([expect.stringContaining("Cover"), "page-1"]);
});
