/*
 * Checks the text that a page yields once people have written, drawn or commented on it, and
 * whether the page counts as showing more than its text. Small PDFs are built from raw drawing
 * operators and notes, opened with PDFium and read page by page. Positions are in points from the
 * lower left corner, so the coordinates of a note or line decide which words it belongs to.
 */
import { expect, test } from "vitest";
import { processorTime } from "../../tests/support/processor-time.ts";
import { makeNotedPdf, STAMPED } from "./pdf.fixture.ts";
import { withPdfDocument } from "./pdfium.ts";

/**
 * Three lines with baselines at 160, 120 and 80. The middle one is drawn in three pieces, so that
 * "three months" has a known place for marks to cover.
 */
const LEASE = [
  "BT /F 12 Tf 20 160 Td (Name: ..........) Tj 150 0 Td (Born: ..........) Tj ET",
  "BT /F 12 Tf 20 120 Td (The notice period is ) Tj (three months ) Tj (from today.) Tj ET",
  "BT /F 12 Tf 40 80 Td (I agree) Tj ET",
].join(" ");
const OWN = ["Name: .......... Born: ..........", "The notice period is three months from today.", "I agree"];
const AROUND_MONTHS = "/Rect [126 117 197 130] /QuadPoints [126 130 197 130 126 117 197 117]";
const read = (...pages: Parameters<typeof makeNotedPdf>) =>
  withPdfDocument(makeNotedPdf(...pages), async ({ pageContent }) => {
    const contents = [];
    // Pages are read in order and in one open document. The test of the repeated emblem needs
    // this, as a later page's result depends on the earlier ones.
    for (const page of pages.keys()) contents.push(await pageContent(page + 1));
    return contents;
  });

test.each([
  [
    "a typed word",
    "/Subtype /FreeText /Rect [55 155 110 170] /Contents (Ada)",
    0,
    "Name: .......... [added: Ada] Born: ..........",
  ],
  [
    "one farther right",
    "/Subtype /FreeText /Rect [210 155 290 170] /Contents (1815)",
    0,
    "Name: .......... Born: .......... [added: 1815]",
  ],
  [
    "a comment",
    "/Subtype /Text /Rect [350 115 370 135] /T (Mr B,) /Contents (Why?)",
    1,
    `${OWN[1]} [comment by Mr B: Why?]`,
  ],
  [
    "a struck-out word",
    `/Subtype /StrikeOut ${AROUND_MONTHS} /Contents (six)`,
    1,
    "The notice period is [struck out: three months] [comment: six] from today.",
  ],
  [
    "a highlighted one",
    `/Subtype /Highlight ${AROUND_MONTHS}`,
    1,
    "The notice period is [highlighted: three months] from today.",
  ],
  [
    "a signature",
    "/Subtype /Ink /Rect [90 75 200 95] /InkList [[90 75 200 95]]",
    2,
    "I agree [signed, stamped or drawn here]",
  ],
  [
    "a stamp",
    `/Subtype /Stamp /Rect [90 75 200 95] ${STAMPED}`,
    2,
    "I agree [signed, stamped or drawn here; APPROVED]",
  ],
])(
  "%s stands in the text where somebody has put it, and the page is shown",
  async (_case, note, line, expected) => {
    const [page] = await read({ content: LEASE, notes: [note] });
    // Only the line with the given index may change. A note without marked words goes beside the
    // nearest word and never splits it: Ada's box lies over the dots after "Name:", and the
    // insertion moves on to their end. A comment on marked words follows their closing bracket.
    expect(page?.text.split("\n")).toEqual(OWN.map((own, at) => (at === line ? expected : own)));
    expect(page?.isPictured).toBe(true);
  },
);

test("a note as large as the universe costs no time", async () => {
  // The rectangle contains every letter, so all distances are 0 and can't tell where the note
  // belongs. The test therefore asks only that its words appear.
  const notes = ["/Subtype /Text /Rect [-1e30 -1e30 1e30 1e30] /Contents (Big)"];
  expect((await read({ content: LEASE, notes }))[0]?.text).toContain("[comment: Big]");
});

test("a page of thousands of coloured fields is read soon, also as one group", async () => {
  const fields = "0.8 g 20 20 6 6 re f ".repeat(9000);
  // 39 lines of 352 characters are 13,728 letters. Comparing each with all 9000 fields would take
  // over 120 million steps per page. `0 g` makes the text black again after the grey fields.
  const words = `BT 0 g /F 2 Tf 5 TL 5 195 Td ${`(${"1234567890 ".repeat(32)}) Tj T* `.repeat(39)} ET`;
  const table = `${fields} ${words}`;
  expect(await processorTime(() => read({ content: table }, { content: "/Before Do" }))).toBeLessThan(3000);
});

test("links and hidden notes add nothing", async () => {
  // Flag 2 means hidden in a PDF. The link covers all the words, yet must neither mark them nor
  // make the page pictured.
  const notes = ["/Subtype /Link /Rect [0 0 400 200]", "/Subtype /Text /F 2 /Rect [0 0 9 9] /Contents (Old)"];
  expect(await read({ content: LEASE, notes })).toEqual([{ text: OWN.join("\n"), isPictured: false }]);
});

test("a line through words strikes them out, one below them or across the page doesn't", async () => {
  const line = (from: number, y: number, to: number) => `${from} ${y} m ${to} ${y} l S `;
  const struck = line(126, 124, 196);
  const [page] = await read({ content: `${LEASE} ${struck}${line(20, 118, 120)}${line(0, 84, 400)}` });
  expect(page).toEqual({
    text: [OWN[0], "The notice period is [struck out: three months] from today.", OWN[2]].join("\n"),
    isPictured: true,
  });
});

const WORD = "BT /F 12 Tf 40 80 Td (Yes) Tj ET";
// The cases come in pairs that differ in little: the same small square counts when filled but not
// when only outlined, and a ring counts where a rounded box doesn't. One picture 2 points high is
// ignored like a rule, but 30 of them stacked make a scan 60 points high, as each `cm` outside `q`
// and `Q` adds to the last.
test.each([
  ["a box around words", "30 70 100 30 re S", false],
  [
    "a rounded one",
    "40 70 m 90 70 l 100 70 100 75 100 80 c 100 100 l 40 100 l 30 100 30 95 30 90 c 30 80 l s",
    false,
  ],
  ["a coloured field with words", "0.8 g 30 70 100 30 re f 0 g", false],
  ["a line of a table", "0 70 m 400 70 l S", false],
  ["white paint", "1 g 200 70 100 30 re f 0 g", false],
  ["an empty box for a tick", "20 80 10 10 re S", false],
  ["a tick", "20 80 m 30 90 l S", true],
  ["a box that was filled", "20 80 10 10 re f", true],
  ["a ring around a word", "30 85 m 30 110 70 110 70 85 c 70 60 30 60 30 85 c S", true],
  ["a thin picture", "q 400 0 0 2 0 80 cm /Picture Do Q", false],
  ["a scan in strips", "1 0 0 1 0 2 cm q 400 0 0 2 0 0 cm /Picture Do Q ".repeat(30), true],
  ["a drawing that was placed there", "q 4 0 0 4 0 0 cm /Stamp Do Q", true],
  ["a small picture", "q 80 0 0 20 200 80 cm /Picture Do Q", true],
])("whether %s says more than the text: %#", async (_case, drawing, expected) => {
  // The drawing comes before the word, so a filled field lies behind it instead of covering it.
  const [page] = await read({ content: `${drawing} ${WORD}` });
  expect(page?.text).toContain("Yes");
  expect(page?.isPictured).toBe(expected);
});

test("an emblem that is on each page is shown once, and a signature on the last page, too", async () => {
  const emblem = `${WORD} q 50 0 0 20 20 170 cm /Picture Do Q`;
  const signed = `${emblem} q 80 0 0 20 200 80 cm /Picture Do Q`;
  const pages = await read({ content: emblem }, { content: emblem }, { content: signed });
  // The second page has nothing but the emblem already seen on the first. The third repeats it
  // too, but its additional picture makes it count again.
  expect(pages.map(({ isPictured }) => isPictured)).toEqual([true, false, true]);
});

test("a word that was parted at the end of a line keeps its hyphen", async () => {
  // `T*` starts a new line after the hyphen. The two parts are expected to be joined without a
  // line break or space.
  const content = "BT /F 12 Tf 14 TL 20 160 Td (general-) Tj T* (purpose tool) Tj ET";
  expect((await read({ content }))[0]?.text).toBe("general-purpose tool");
});
