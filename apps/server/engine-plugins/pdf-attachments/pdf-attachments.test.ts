import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { workspaceConversationFilesDir } from "@tidewell/paths";
import { resetDerivedPdfMemory } from "@tidewell/pdf-attachments";
import { encode } from "jpeg-js";
import { PNG } from "pngjs";
import { expect, test, vi } from "vitest";
import { type FixturePage, makePdf } from "../../../../packages/pdf-attachments/pdf.fixture.ts";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { forgetCopies } from "../../engine/calls/kept-copies.ts";
import { startPlugin } from "../engine.fixture.ts";
import plugin from "./index.ts";
import { type Engine, promptWith } from "./prompt.fixture.ts";

/** Longer limits, so that all pages come on a busy machine, too. */
vi.mock("../../../../packages/pdf-attachments/limits.ts", async (original) => ({
  ...(await original<typeof import("../../../../packages/pdf-attachments/limits.ts")>()),
  TEXT_TIME_BUDGET_MS: 60_000,
  RENDER_TIME_BUDGET_MS: 60_000,
  PICTURE_MS: 60_000,
}));

const urlOf = (pdf: Buffer) => `data:application/pdf;base64,${pdf.toString("base64")}`;

/** Returns what the model would get of a stored message. */
async function shown(engine: Engine, parts: object[]): Promise<string> {
  const messages = [{ info: { role: "user", sessionID: "ses_1" }, parts: [...parts] }];
  await engine.trigger("experimental.chat.messages.transform", {}, { messages });
  return JSON.stringify(messages);
}

async function hasAll(engine: Engine, parts: object[]): Promise<boolean> {
  const text = await shown(engine, parts);
  return text.includes("Tulips") && text.includes("data:image/png");
}

test("a PDF stays as it was attached or read, whatever becomes of its file and of the engine", async () => {
  const folder = await temporaryFolder();
  const path = join(folder, "plan.pdf");
  const pdf = makePdf([{ lines: ["Tulips"] }, {}, {}, {}]);
  await writeFile(path, pdf);
  const file = {
    ...{ id: "p", sessionID: "ses_1", type: "file", mime: "application/pdf", filename: "plan.pdf" },
    url: urlOf(pdf),
  };
  const sentence = `Called the Read tool with the following input: ${JSON.stringify({ filePath: path })}`;
  const attached = [{ id: "s", type: "text", synthetic: true, text: sentence }, { ...file }];
  const attachments = [{ ...file, id: "t", filename: undefined }];
  const read = [
    { type: "tool", tool: "read", state: { status: "completed", input: { filePath: path }, attachments } },
  ];

  let engine = await startPlugin(plugin, folder);
  await engine.trigger("chat.message", {}, { message: {}, parts: attached });
  const call = { tool: "read", sessionID: "ses_1", args: { filePath: path } };
  await engine.trigger("tool.execute.after", call, { output: "", attachments });
  for (const stored of [attached, read]) {
    expect(JSON.stringify(stored)).toContain(`"mime":"text/plain"`);
    expect(JSON.stringify(stored)).not.toContain("base64");
  }
  await writeFile(path, makePdf([{ lines: ["Roses"] }]));
  for (const stored of [attached, read]) expect(await hasAll(engine, stored)).toBe(true);
  expect(await engine.run("tidewell_pdf_pages", { pages: [4] })).toContain("Its image follows");

  await rm(folder, { recursive: true });
  resetDerivedPdfMemory();
  engine = await startPlugin(plugin, folder);
  for (const stored of [attached, read]) expect(await hasAll(engine, stored)).toBe(true);

  await rm(workspaceConversationFilesDir(folder), { recursive: true });
  resetDerivedPdfMemory();
  engine = await startPlugin(plugin, folder);
  for (const stored of [attached, read])
    expect(await shown(engine, stored)).toContain("changed or deleted since");
  await mkdir(folder);
  await writeFile(path, pdf);
  expect(await engine.run("tidewell_pdf_pages", { pages: [1] })).toContain("Tulips");
});

test("what two conversations have read stays when one of them is deleted", async () => {
  const folder = await temporaryFolder();
  const filePath = join(folder, "plan.pdf");
  const pdf = makePdf([{ lines: ["Tulips"] }]);
  await writeFile(filePath, pdf);
  const engine = await startPlugin(plugin, folder);
  const attachments = [{ id: "p", type: "file", url: urlOf(pdf) }];
  const call = { tool: "read", args: { filePath } };
  for (const sessionID of ["ses_0", "ses_1"]) {
    attachments[0] = { id: "p", type: "file", url: urlOf(pdf) };
    await engine.trigger("tool.execute.after", { ...call, sessionID }, { output: "", attachments });
  }
  await forgetCopies(folder, ["ses_0"]);
  await rm(filePath);
  resetDerivedPdfMemory();
  const state = { status: "completed", input: call.args, attachments };
  expect(await shown(await startPlugin(plugin, folder), [{ type: "tool", state }])).toContain("Tulips");
});

test("of two documents of one name, the agent gets the pages of the one whose path it gives", async () => {
  const folder = await temporaryFolder();
  const engine = await startPlugin(plugin, folder);
  const stored: object[] = [];
  for (const year of ["2025", "2026"]) {
    // From a Mac, whose names have "ü" in two pieces.
    const filePath = join(folder, year, "Büro.pdf".normalize("NFD"));
    await mkdir(dirname(filePath));
    const pdf = makePdf([{ lines: [`Sales of ${year}`] }]);
    await writeFile(filePath, pdf);
    const attachments = [{ id: year, type: "file", url: urlOf(pdf) }];
    stored.push({ type: "tool", state: { status: "completed", input: { filePath }, attachments } });
  }
  await shown(engine, stored);
  const pageOf = (document: string) => engine.run("tidewell_pdf_pages", { pages: [1], document });
  expect(await pageOf(join(folder, "2025/Büro.pdf"))).toContain("Sales of 2025");
  expect(await pageOf("2025/Büro.pdf")).toContain("Sales of 2025");
  expect(await pageOf("Büro.pdf")).toContain("Sales of 2026");
  await expect(pageOf("2024/Büro.pdf")).rejects.toThrow("Read it first");
});

test("a page comes as an image only when its text doesn't say it all", async () => {
  const engine = await startPlugin(plugin);
  const { parts } = await promptWith(
    engine,
    makePdf([{ lines: ["Said"] }, { lines: ["Half"], scan: true }, {}]),
  );
  expect(parts).toEqual([expect.stringContaining("Said"), "page-2", "page-3"]);
  expect(parts[0]).toContain(
    "Images of pages 2-3 follow its text. To see how other pages look, call tidewell_pdf",
  );
});

test("the last page of a long contract is shown if it has more than text, and named to a model that can't see", async () => {
  const terms = Array.from({ length: 24 }, (): FixturePage => ({ lines: ["Terms"], size: [99, 99] }));
  const contract = makePdf([...terms, { lines: ["Signed"], scan: true }]);
  const { parts } = await promptWith(await startPlugin(plugin), contract);
  expect(parts).toEqual([expect.stringContaining("Images of page 25 follow"), "page-25"]);
  const blind = { "": { limit: { context: 9e4 }, capabilities: { input: { image: false } } } };
  const client = { config: { providers: async () => ({ data: { providers: [{ models: blind }] } }) } };
  const read = await promptWith(await startPlugin(plugin, "", {}, client), contract);
  expect(read.parts).toEqual([expect.stringContaining("more than text on page 25: you can't see it")]);
});

test("of a long scan the agent is told which pages it sees, and how it gets the others", async () => {
  const engine = await startPlugin(plugin);
  const { parts } = await promptWith(engine, makePdf(Array.from({ length: 22 }, () => ({ size: [9, 9] }))));
  expect(parts[0]).toContain("no text on pages 1-20: look at the image");
  expect(parts[0]).toContain("no text on pages 21-22: tidewell_pdf_pages gives the image");
});

test("a damaged page hides no other, and is named", async () => {
  const engine = await startPlugin(plugin);
  const pages = ["One", "Two", "Three"].map((line) => ({ lines: [line], scan: true }));
  const whole = makePdf(pages).toString("latin1");
  const damaged = Buffer.from(whole.replace("[5 0 R 7 0 R", "[5 0 R 99 0 R"), "latin1");
  const { parts } = await promptWith(engine, damaged);
  expect(parts).toEqual([expect.stringMatching(/One[\s\S]*Three/), "page-1", "page-3"]);
  expect(parts[0]).toContain("nothing of page 2 can be read");
});

test("the agent is told of the files inside a portfolio", async () => {
  const engine = await startPlugin(plugin);
  const names = [
    "Übersicht.xlsx",
    "two\nlines.pdf",
    ...Array.from({ length: 30 }, (_, index) => `${index}.txt`),
  ];
  const { parts } = await promptWith(engine, makePdf([{ lines: ["Open me in another program"] }], names));
  expect(parts[0]).toContain(
    `It also holds 32 other files, which aren't read here: "Übersicht.xlsx", "two lines.pdf", "0.txt"`,
  );
  expect(parts[0]).toContain(`"17.txt", ….`);
});

test("of a page with a very long text, and of pages far behind, the agent gets all that it asks for", async () => {
  const engine = await startPlugin(plugin);
  const numbers = Array.from({ length: 6000 }, (_, index) => `${index + 100_000_000}`);
  const lines = Array.from({ length: 60 }, (_, line) =>
    numbers.slice(line * 100, line * 100 + 100).join(" "),
  );
  const later = Array.from({ length: 301 }, (_, index): FixturePage => ({ lines: [`Page ${index + 2}`] }));
  const attachments = [{ id: "long", type: "file", url: urlOf(makePdf([{ lines }, ...later])) }];
  const text = await shown(engine, [{ type: "tool", state: { status: "completed", attachments } }]);
  const [, next = ""] = /cut off within page 1; .*? with (\{.*?\})/.exec(text.replaceAll("\\", "")) ?? [];
  const rest = String(await engine.run("tidewell_pdf_pages", JSON.parse(next)));
  const got = new Set(`${text} ${rest}`.match(/\d{9}/g));
  expect(numbers.filter((number) => !got.has(number))).toEqual([]);
  expect(rest).not.toContain("cut off");

  const both = String(await engine.run("tidewell_pdf_pages", { pages: [302, 1] }));
  expect(both.slice(0, 100)).toContain("\nPage 302\n");
  expect(both.slice(-100)).toMatch(/cut off; .*"from":\d+/);
});

test("a page that was asked for stays that of its document when the agent reads another", async () => {
  const folder = await temporaryFolder();
  const engine = await startPlugin(plugin, folder);
  const done = (tool: string, input: object, attachments: object[] = []) => ({
    ...{ type: "tool", tool },
    state: { status: "completed", input, output: "Done", attachments },
  });
  const read = (name: string, length: number) => {
    const pdf = makePdf(Array.from({ length }, (): FixturePage => ({ lines: [name], scan: true })));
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

test("a disk that takes no copies doesn't keep the document from the model", async () => {
  const folder = await temporaryFolder();
  // Nothing can be stored below a file, as on a full disk.
  const all = workspaceConversationFilesDir(folder);
  await mkdir(dirname(all), { recursive: true });
  await writeFile(all, "");
  const engine = await startPlugin(plugin, folder);
  const pdf = makePdf([{ lines: ["Cover"], scan: true }]);
  const { parts } = await promptWith(engine, pdf);
  expect(parts).toEqual([expect.stringContaining("Cover"), "page-1"]);

  const path = join(folder, "cover.pdf");
  const sentence = `Called the Read tool with the following input: ${JSON.stringify({ filePath: path })}`;
  const before = { id: "s", type: "text", synthetic: true, text: sentence };
  const stored = async () => {
    const sent = [before, { id: "p", type: "file", filename: "cover.pdf", url: urlOf(pdf) }];
    await engine.trigger("chat.message", {}, { message: {}, parts: sent });
    return sent;
  };
  expect(JSON.stringify(await stored())).toContain("base64");
  await writeFile(path, pdf);
  const linked = await stored();
  expect(JSON.stringify(linked)).not.toContain("base64");
  expect(await shown(engine, linked)).toContain("Cover");
  await engine.endTurn();
  await rm(path);
  expect(await shown(engine, linked)).toContain("Cover");
});

/** Makes a picture that is red at its top, and blue below. */
function photograph(width: number, height: number): Buffer {
  const data = Buffer.alloc(width * height * 4, Buffer.from([0, 0, 255, 255]));
  data.fill(Buffer.from([255, 0, 0, 255]), 0, width * 100 * 4);
  return encode({ width, height, data }, 80).data;
}

/** Adds the note by which a camera says that it was held upright. */
function held(photo: Buffer): Buffer {
  const note = Buffer.from("ffe1002245786966000049492a0008000000010012010300010000000600000000000000", "hex");
  return Buffer.concat([photo.subarray(0, 2), note, photo.subarray(2)]);
}

test("a large picture gets as small as models want it, wherever it comes from", async () => {
  const engine = await startPlugin(plugin);
  const file = (mime: string, bytes: Buffer) => ({
    type: "file",
    mime,
    url: `data:${mime};base64,${bytes.toString("base64")}`,
  });
  const small = file("image/jpeg", photograph(300, 200));
  const broken = file("image/jpeg", held(photograph(2600, 200)).subarray(0, 60));
  const parts = [file("image/jpeg", held(photograph(2600, 1300))), small, broken];
  await engine.trigger("chat.message", {}, { message: {}, parts });
  expect(parts.slice(1)).toEqual([small, broken]);
  const clear = PNG.sync.write(new PNG({ width: 300, height: 2500 }));
  const attachments = [file("image/png", clear)];
  await engine.trigger("tool.execute.after", { tool: "read", args: {} }, { attachments });
  const content = [{ type: "image", mimeType: "image/png", data: clear.toString("base64") }];
  await engine.trigger("tool.execute.after", { tool: "notes_draw", args: {} }, { content });

  const pictures = [parts[0]?.url.split(",")[1], attachments[0]?.url.split(",")[1], content[0]?.data];
  const seen = pictures.map((picture) => {
    const { width, height, data } = PNG.sync.read(Buffer.from(picture ?? "", "base64"));
    return { size: [width, height], right: [...data.subarray((width - 1) * 4, width * 4)] };
  });
  const white = { size: [188, 1568], right: [255, 255, 255, 255] };
  expect(seen).toEqual([{ size: [784, 1568], right: [254, 0, 0, 255] }, white, white]);
});
