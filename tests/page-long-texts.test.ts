// Long answers hold up neither the page nor the person, and nothing of them is lost.
import { resolve } from "node:path";
import { expect, test } from "vitest";
import { openPage } from "./support/browser.ts";
import { ask, isReady } from "./support/page.ts";
import { startProgram } from "./support/program.ts";
import { until } from "./support/until.ts";

/**
 * The rows are built, counted and looked for in the copy by this one number.
 */
const ROWS = 2_000;

test("a conversation full of long tables and code opens in short tasks, and is copied whole", async () => {
  const program = await startProgram({ env: { TIDEWELL_WEB_ROOT: resolve("apps/page/dist") } });
  const engine = `/workspace/${program.ids[0]}/opencode`;
  // The conversation is made through the server before any page is open, so that the page later
  // has to draw all of it at once.
  const { body: session } = await program.call("POST", `${engine}/session`, { body: { title: "Long" } });
  const rows = Array.from(
    { length: ROWS },
    (_, row) => `| item${row}. | ${row * 3} | **much** \`x${row}\` | here | there |`,
  );
  // The colon in the second column's rule asks for alignment to the right, which is checked below.
  const tables = `Prices\n\n| Name | Price | Stock | From | To |\n|---|--:|---|---|---|\n${rows.join("\n")}`;
  const code = Array.from({ length: 20_000 }, (_, line) => `${line};`).join("\n");
  // The messages are sent one after another, as each call must succeed before the next. The code
  // block is followed by a line of text that shows whether anything after it can be found.
  for (const text of [tables, tables, tables, tables, `\`\`\`\n${code}\n\`\`\`\n\nEnd of code`]) {
    const body = { parts: [{ type: "text", text: `/say ${text}` }] };
    expect((await program.call("POST", `${engine}/session/${session.id}/message`, { body })).status).toBe(
      200,
    );
  }
  const page = await openPage(program.url);
  await isReady(page);
  // The observer starts before the conversation opens, so it sees every long task of the drawing.
  // Browsers report only tasks of more than 50 milliseconds here, and longest stays 0 if there are
  // none.
  await page.evaluate(`{
    globalThis.longest = 0;
    globalThis.openedAt = performance.now();
    new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) longest = Math.max(longest, duration);
    }).observe({ type: "longtask" });
    void __tidewellControl.execute("conversation.open", { id: "${session.id}" });
  }`);
  await until("all tables are drawn", async () => {
    // Four tables of 2,000 rows with 5 cells give 40,000 cells. The header cells are th elements
    // and don't count.
    return (await page.evaluate(`document.querySelectorAll(".answer td").length`)) === 4 * ROWS * 5;
  });
  // Compare with the whole time, which also holds on a slow machine. If the work were not divided into slices, the
  // longest task would take most of it.
  expect(await page.evaluate("longest / (performance.now() - openedAt)")).toBeLessThan(0.3);

  // The browser's find() searches onward from the selection, so this is first set back to the
  // start of the transcript. The comma passes on the result of find().
  const find = (text: string) =>
    page.evaluate(`getSelection().collapse(document.querySelector(".transcript"), 0), find("${text}")`);
  // A row in the middle and the text after the code must both be found, even though neither needs
  // to be in view.
  expect([await find("much x1000"), await find("End of code")]).toEqual([true, true]);

  const price = 'document.querySelector(".answer td + td")';
  // The pattern is tied only to the end, because Chromium may report the value with a prefix, as
  // in "-webkit-right".
  expect(await page.evaluate(`getComputedStyle(${price}).textAlign`)).toMatch(/right$/);

  // The selection's text stands in for the clipboard. Table and code come back as one string with
  // a separator that occurs in neither.
  const copied = String(
    await page.evaluate(`{
      getSelection().selectAllChildren([...document.querySelectorAll(".answer")].at(0));
      const table = getSelection().toString();
      getSelection().selectAllChildren(document.querySelector(".long-code"));
      [table, getSelection().toString()].join("\\n====\\n");
    }`),
  );
  const [table = "", copiedCode] = copied.split("\n====\n");
  // An exact count catches rows that are missing as well as rows that are copied twice.
  expect(table.match(/item\d+\./g)).toHaveLength(ROWS);
  // In the last row the price is 1999 * 3 = 5997. Tabs divide the cells, and the Markdown signs
  // are gone.
  expect(table).toContain("item1999.\t5997\tmuch x1999\there\tthere");
  expect(copiedCode?.trimEnd()).toBe(code);
});

test("a model that repeats a word without an end doesn't hold up the page", async () => {
  const program = await startProgram({ env: { TIDEWELL_WEB_ROOT: resolve("apps/page/dist") } });
  const page = await openPage(program.url);
  await isReady(page);
  // Replaces the parts of each assistant message that the page fetches with one text of 30,000
  // times 6 = 180,000 characters. The address may lead to a list of messages or to a single one,
  // so both forms are handled, and the person's messages stay as they are.
  await page.evaluate(`{
    const { fetch } = globalThis;
    const parts = [{ id: "p", type: "text", text: "again ".repeat(30_000) }];
    const goOn = (message) => (message.info?.role === "assistant" ? { ...message, parts } : message);
    globalThis.fetch = async (url, options) => {
      const answer = await fetch(url, options);
      if (!/\\/message[?/]/.test(url)) return answer;
      const found = await answer.json();
      return Response.json(Array.isArray(found) ? found.map(goOn) : goOn(found));
    };
    globalThis.longest = 0;
    new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) longest = Math.max(longest, duration);
    }).observe({ type: "longtask" });
  }`);
  // The turn keeps running, so the page has to treat the endless text as an answer that is still
  // being written.
  await ask(page, "/slow 600000");
  await until("the words are drawn", () => page.evaluate(`document.querySelector(".answer p") !== null`));
  // It takes a part of a second, but far longer if each letter has all that follow it looked through.
  expect(await page.evaluate("longest")).toBeLessThan(5_000);
});
