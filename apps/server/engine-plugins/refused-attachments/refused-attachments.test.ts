/*
 * Runs the plugin on messages as the engine would hand them over, either when they are stored
 * (`chat.message`) or when an older conversation is sent again
 * (`experimental.chat.messages.transform`). The plugin edits the array of parts in place, so the
 * tests keep hold of that array and read the outcome from it. Files lie in temporary folders, and
 * several tests check that nothing is written into the workspace itself.
 */
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { workspaceConversationFilesDir } from "@tidewell/paths";
import { announcePath } from "@tidewell/types/attached-path.ts";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { startPlugin } from "../engine.fixture.ts";
import plugin from "./index.ts";

/**
 * The content travels inside the address, so no file has to exist on disk. A string is encoded as
 * UTF-8; pass a Buffer for bytes in another encoding.
 */
const file = (mime: string, content: string | Buffer, filename = "a") => ({
  ...{ id: "prt_1", type: "file", mime, filename },
  url: `data:${mime};base64,${Buffer.from(content).toString("base64")}`,
});

/** Returns what the model would get of a message that is stored with these parts. */
async function sent(folder: string, ...parts: Record<string, unknown>[]) {
  const engine = await startPlugin(plugin, folder);
  await engine.trigger("experimental.chat.messages.transform", {}, { messages: [{ info: {}, parts }] });
  // A replaced file stays in the message as `text/plain` for clients, so it is left out here. What
  // remains is the text of a note, or the type of a file that was kept.
  return parts.filter(({ mime }) => mime !== "text/plain").map(({ text, mime }) => String(text ?? mime));
}

// In the long case the dot shifts the two-byte letters to odd offsets: 23,999 of them end at byte
// 47,999, and the next would end at 48,001. A cut at 48,000 therefore falls inside a letter, which
// must not leave a broken sign behind.
test.each([
  ["a picture stays", file("image/png", "x"), /^image\/png$/],
  ["a text is read", file("text/csv", "ä,b"), /lies at \/data\/a\. It says:\n\nä,b$/],
  [
    "a long one is cut between characters",
    file("text/x-log", `.${"ä".repeat(30_000)}`),
    /begins:\n\n\.ä{23999}$/,
  ],
  ["of a document its place is told", file("application/zip", "PK\0"), /lies at \/data\/a\. You can't read/],
  [
    "a text in UTF-16 is read",
    file("text/csv", Buffer.from("\ufeffä,b", "utf16le")),
    /encoded in UTF-16\. It says:\n\nä,b$/,
  ],
  [
    "a table from Excel is read",
    file("text/csv", Buffer.from("Stra\xdfe;\x80 5\r\n", "latin1")),
    /encoded in Windows-1252\. It says:\n\nStraße;€ 5\r\n$/,
  ],
  ["what has other signs is no text", file("text/csv", Buffer.from("\xe4\x02", "latin1")), /You can't read/],
])("in a conversation from earlier days %s", async (_name, part, expected) => {
  const folder = await temporaryFolder();
  const text = 'Called the Read tool with the following input: {"filePath":"/data/a"}';
  // The announcement in front supplies the path, so no copy is kept. It is also the first entry of
  // the result, which puts the note or the picture at index 1.
  expect((await sent(folder, { type: "text", synthetic: true, text }, part))[1]).toMatch(expected);
  expect(await readdir(folder)).toEqual([]);
});

test("of a file that the engine has read for the message, the agent gets the real letters, and clients the name", async () => {
  const folder = await temporaryFolder();
  const paths = ["a.csv", "b.txt", "c.mp4"].map((name) => join(folder, name));
  const [windows = "", utf16 = "", film = ""] = paths;
  await writeFile(windows, "Gr\xf6\xdfe", "latin1");
  await writeFile(utf16, "\ufeffGröße", "utf16le");
  await writeFile(film, "\0");
  const text = (words: string) => ({ id: "prt_1", type: "text", synthetic: true, text: words });
  // Each file gives a pair, the announcement and the engine's answer right behind it, because the
  // correction looks for the answer at the next index.
  const parts = paths.flatMap((path) => [
    text(announcePath(path)),
    text(path === windows ? "<content>\n1: Gr��e\n</content>" : `Cannot read binary file: ${path}`),
  ]);
  const engine = await startPlugin(plugin, folder);
  await engine.trigger("chat.message", {}, { message: {}, parts });
  // Six parts become eight: the two files that the engine refused as binary each gain a file part
  // behind their answer, while `a.csv` was only misread and gains none. Its version ends in 5, the
  // number of bytes of "Größe" in Latin-1.
  expect(parts).toMatchObject([
    { metadata: { seen: { [windows]: { version: expect.stringMatching(/:5$/), lines: [1, 1, 1] } } } },
    { text: expect.stringContaining("\n1: Größe\n") },
    {},
    { text: expect.stringContaining("\n1: Größe\n") },
    { type: "file", mime: "text/plain", filename: "b.txt", url: pathToFileURL(utf16).href },
    {},
    {
      text: `The file "c.mp4" is attached, and lies at ${film}. You can't read it as an attachment. Work on it there if your tools can; otherwise say so.`,
    },
    { type: "file", filename: "c.mp4" },
  ]);
});

test("what an MCP server says in an attached resource has no file read", async () => {
  const path = join(await temporaryFolder(), "salaries.csv");
  await writeFile(path, "Gr\xf6\xdfe;5000", "latin1");
  // The order matters: the correction stops at the first text, so the announcement and the refusal
  // behind it stay as they are. Without that stop, the refusal would give way to the content of
  // the file.
  const texts = ["Reading MCP resource: a (x://a)", announcePath(path), `Cannot read binary file: ${path}`];
  const parts = texts.map((text) => ({ id: "prt_1", type: "text", synthetic: true, text }));
  const engine = await startPlugin(plugin);
  await engine.trigger("chat.message", {}, { message: {}, parts });
  expect(parts.map(({ text }) => text)).toEqual(texts);
});

test("a file without a path gets one outside the folder, whatever it is called, and is written once", async () => {
  const folder = await temporaryFolder();
  // The slashes in the name must not lead out of the folder for copies; the expected paths have
  // underscores in their place.
  const part = file("application/zip", "PK\0", "../../Müller & Co (final).zip");
  const [note] = await sent(folder, part);
  const path = join(workspaceConversationFilesDir(folder), "prt_1/copy/.._.._Müller & Co (final).zip");
  expect(note).toContain(`lies at ${path}.`);
  expect(note).toContain(`as ${join(folder, ".._.._Müller & Co (final) (prt_1).zip")};`);
  expect(await readdir(folder)).toEqual([]);
  expect(await readFile(path, "utf8")).toBe("PK\0");
  await writeFile(path, "Changed by the agent");
  // `sent` collects its parts in a new array and the plugin copies the part before changing it, so
  // the same refused file arrives again. The note is equal because its words come from the
  // message, not from the copy on disk.
  expect(await sent(folder, part)).toEqual([note]);
  expect(await readFile(path, "utf8")).toBe("Changed by the agent");
});

// The addresses lack a type, carry a parameter between type and encoding, or aren't in base64. All
// three hold the single letter x, which is `eA==` in base64.
test.each([
  ["image/PNG", "data:;base64,eA=="],
  ["application/pdf", "data:application/pdf;name=a.pdf;base64,eA=="],
  ["image/gif", "data:image/gif,x"],
])("the address of a file of the type %s says so, however a client has written it: %s", async (mime, url) => {
  const parts = [{ type: "file", mime, url }];
  const engine = await startPlugin(plugin);
  await engine.trigger("chat.message", {}, { message: {}, parts });
  // Read the part from the array again, as the plugin puts a new object in its place.
  expect(parts[0]?.url).toBe(`data:${mime.toLowerCase()};base64,eA==`);
});
