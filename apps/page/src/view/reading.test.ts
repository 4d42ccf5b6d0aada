/*
 * Checks a text's way from Markdown to HTML, both whole and while it is still being written. Where
 * HTML is compared, readMarkdown gives the blocks and toHtml renders them, which is also when the
 * words inside a block are read. The checks on dividing join the pieces again and look for losses.
 * One test measures processor time, not output.
 */
import { Marked } from "marked";
import { expect, test } from "vitest";
import { divideText } from "./long-text.tsx";
import { type Reading, readMarkdown, toHtml, withoutLooseEnd } from "./reading.ts";
import { divide } from "./text-blocks.ts";
import { withoutMarks } from "./without-marks.ts";

const html = (reading: Reading | undefined) => reading && toHtml(reading.tokens);

// The third text names its address only after several blocks, so readMarkdown has to read
// everything again for the link at the top.
test.each([
  "Title\n===\n\n- one\n\n  more\n- [ ] two\n\n1. a\n\n2. b\n\n*c*\n\n    code\n",
  "| a | b |\n|---|--:|\n| *1* | `2` |\n\nText\n| c |\n|---|\n| 3 |\n\n```js\nx\n\n\ny\n```\n> quote\nlazy\n\n---\n",
  "See [this][a].\n\nMore\n\nAnd more\n\n[a]: https://example.org/one\n\nThe [end][a]",
  "<!-- open\n\n# no title\n\n-->\n\n<pre>\n\n*a*\n</pre>\n\nEnd  \r\nof *it*",
])("a text that is being written reads like one that came whole: %j", (text) => {
  let reading: Reading | undefined;
  for (let length = 1; length <= text.length; length++) {
    const written = text.slice(0, length);
    reading = readMarkdown(written, reading);
    // Rendering at every length matters: settled blocks are handed on already read inside, and
    // would show their words twice if a later round read them again.
    expect(html(reading)).toBe(html(readMarkdown(written)));
  }
  const whole = new Marked({ gfm: true, breaks: true }).parse(text, { async: false });
  // Comments and open checkboxes are left out, as the renderer in reading.ts writes them
  // differently from plain marked.
  if (!/<!--|\[ \]/.test(text)) expect(html(reading)).toBe(whole);
});

test("pieces of long lists and tables hold every entry once, and what stands above what is written stays", () => {
  const rows = Array.from({ length: 400 }, (_, index) => `row${index}.`);
  const list = rows.map((row, index) => `${index + 1}. ${row} ${"word ".repeat(5)}`).join("\n");
  const table = `| Name |\n|---|\n${rows.map((row) => `| ${row} |`).join("\n")}`;
  const piecesOf = (text: string) =>
    divide(readMarkdown(text) ?? { tokens: [], links: "" }).flatMap((block) =>
      block.kind === "piece" ? [block.piece] : block.kind === "table" ? block.pieces : [],
    );
  for (const text of [list, table]) {
    const pieces = piecesOf(text);
    expect(pieces.length).toBeGreaterThan(3);
    const shown = pieces.map(({ tokens }) => toHtml(tokens)).join("");
    expect(shown.match(/row\d+\./g)).toEqual(rows);
    // Leaves out the last piece, which may change when the text goes on. Both lists are cut by the
    // shorter text's count, so pieces added below don't matter.
    const sources = (all: typeof pieces) => all.slice(0, pieces.length - 1).map(({ source }) => source);
    expect(sources(piecesOf(`${text}\n\nAnd more`))).toEqual(sources(pieces));
  }
  // marked writes no start attribute for a list that begins at 1, so a second piece that lost its
  // numbering would give undefined here.
  expect(piecesOf(list).map(({ tokens }) => /<ol start="(\d+)"/.exec(toHtml(tokens))?.[1])[1]).toMatch(/\d+/);
});

// An emoji takes two UTF-16 units. Behind the single "a", one occupies places 9,999 and 10,000, so
// a plain cut at 10,000 would leave half a character in each run, which \p{Cs} finds.
test.each([
  "x".repeat(45_001),
  "🙂".repeat(12_345),
  "line of words\n".repeat(4_000),
  `a${"🙂".repeat(12_345)}`,
])("a long text is divided without loss", (text) => {
  const runs = divideText(text);
  expect(runs.join("")).toBe(text);
  expect(runs.every((run) => run.length <= 10_000 && !/\p{Cs}/u.test(run))).toBe(true);
});

test.each(["[](", "=", "_a"])("a model that repeats %j without an end doesn't hold up the page", (sign) => {
  // About 100,000 characters stay below MAX_LENGTH; a longer text would be turned down unread and
  // the test would measure nothing.
  const text = `It costs $5 ${sign.repeat(100_000 / sign.length)}\n`;
  // The processor's time, as a busy machine may take far longer.
  const before = process.cpuUsage();
  withoutMarks(withoutLooseEnd(text));
  toHtml(readMarkdown(text)?.tokens ?? []);
  // Far longer if each sign had all that follow it looked through.
  expect(process.cpuUsage(before).user).toBeLessThan(3_000_000);
});

// Between the dollars of "$5, *not* $6" stands none of the signs \ ^ _ { = that FORMULA asks for,
// so the stars still become emphasis.
test.each([
  ["\\(a_1 \\cdot b_2\\) and $x^2 = \\{1\\}$", "<p>\\(a_1 \\cdot b_2\\) and $x^2 = \\{1\\}$</p>"],
  ["It costs $5, *not* $6.", "<p>It costs $5, <em>not</em> $6.</p>"],
  ["H<sub>2</sub>O, <b>bold</b>", "<p>H<sub>2</sub>O, &#60;b&#62;bold&#60;/b&#62;</p>"],
  [
    "<details>\n<summary>More</summary>\n\nText\n</details>",
    "<details>\n<summary>More</summary><p>Text</p>\n</details>",
  ],
])("%s keeps its signs", (text, html) => {
  expect(toHtml(readMarkdown(text)?.tokens ?? []).trim()).toBe(html);
});

test.each([
  ["**注意：**这很重要。これは**「強調」**です", "<b>注意：</b>这很重要。これは<b>「強調」</b>です"],
  ["**중요(重要)**입니다, 运行**`npm i`**。", "<b>중요(重要)</b>입니다, 运行<b><code>npm i</code></b>。"],
  ["张**、李**：138****5678，**重点：**好", "张**、李**：138****5678，<b>重点：</b>好"],
  ["开https://a.org/b。然后", '开<a href="https://a.org/b">https://a.org/b</a>。然后'],
  [
    "www.a.org/b에서 https://a.org/见",
    '<a href="http://www.a.org/b">www.a.org/b</a>에서 <a href="https://a.org/">https://a.org/</a>见',
  ],
  [
    "https://a.org/wiki/日本（",
    '<a href="https://a.org/wiki/%E6%97%A5%E6%9C%AC">https://a.org/wiki/日本</a>（',
  ],
])("in %s, without spaces between the words, the right ones are bold or a link", (text, html) => {
  const shown = toHtml(readMarkdown(text)?.tokens ?? []).replaceAll("strong>", "b>");
  expect(shown.trim()).toBe(`<p>${html}</p>`);
});

test.each([
  ["See [the law](https://a.exam", "See the law"],
  ["See [the l", "See the l"],
  ["See [1] and ![the l", "See [1] and the l"],
  ["Prices:\n\n| a | b |\n|--", "Prices:\n\n"],
  ["| a | b |\n|---|---|\n| 1 | 2", "| a | b |\n|---|---|\n| 1 | 2"],
  ["```\n| a [b", "```\n| a [b"],
])("%j, still being written, shows as %j", (text, shown) => {
  expect(withoutLooseEnd(text)).toBe(shown);
});
