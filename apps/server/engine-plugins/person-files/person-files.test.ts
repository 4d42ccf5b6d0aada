/*
 * Runs the plugin's tools on real files in temporary folders, and compares what they answer, whom
 * they ask and what is on the disk afterwards. `start` makes the folder, starts the plugin on it,
 * and returns the ways to call a tool, to have an answer of the engine's read tool corrected, and
 * to send the stored steps. The tests share nothing but these helpers. Within a test, the folder
 * and the steps sent last carry over from call to call, so the order of reading, remembering and
 * writing decides whether a file may be replaced. Refusals are told apart by a part of their
 * message.
 */
import {
  appendFile,
  chmod,
  link,
  mkdir,
  readdir,
  readFile,
  rm,
  stat,
  symlink,
  utimes,
  writeFile,
} from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { encodeText } from "@tidewell/base/encoded-text.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { addCopy, placeForResult } from "../../engine/calls/kept-copies.ts";
import { startPlugin } from "../engine.fixture.ts";
import { definePlugin } from "../plugin-host.ts";
import { personFiles } from "./index.ts";

/** A table as a bank exports it: no line end at its end. */
const TABLE = "Größe;Preis €\r\nStraße;5\r\nÜbung;7";
/**
 * Both outer lines are needed, as `readPatch` throws without them. The lines between go in as they
 * are, so each changed line must bring its sign.
 */
const patch = (...lines: string[]) => ({
  patchText: ["*** Begin Patch", ...lines, "*** End Patch"].join("\n"),
});

async function start(files: Record<string, string | Buffer> = {}) {
  const folder = await temporaryFolder();
  for (const [name, content] of Object.entries(files)) await writeFile(join(folder, name), content);
  const engine = await startPlugin(definePlugin(personFiles), folder);
  const signal = new AbortController().signal;
  /** Sends the model what these steps have stored. */
  const remember = (...steps: unknown[]) => {
    // Each call gives the whole conversation as it stands, not an addition to it: a step that is
    // left out here is forgotten, as after a summary.
    const parts = steps.map((state) => ({ type: "tool", state }));
    const messages = [{ info: { role: "assistant", sessionID: "ses_1" }, parts }];
    return engine.trigger("experimental.chat.messages.transform", {}, { messages });
  };
  return {
    folder,
    run: (tool: string, args: object, call: object = {}, abort = signal) =>
      engine.run(tool, args, abort, call),
    remember,
    /** Corrects the answer that the engine's own tool has given, and lets the model have it. */
    async read(filePath: string, offset = 1, limit = 2000) {
      const text = await readFile(join(folder, filePath), "utf8");
      const lines = text.replace("\ufeff", "").trimEnd().split("\n");
      const shown = lines.slice(offset - 1, offset - 1 + limit);
      const place = { lineStart: offset, lineEnd: offset - 1 + shown.length, totalLines: lines.length };
      const metadata: object = { display: { text: shown.join("\n"), ...place } };
      // The hook changes this object in place, so the caller finds the corrected text in the same
      // `answer`.
      const answer = { output: "<content>\n1: �\n</content>\n\nMore", metadata, attachments: [] };
      const args = { filePath, offset, limit };
      await engine.trigger("tool.execute.after", { tool: "read", sessionID: "ses_1", args }, answer);
      // Sends this answer alone. A test in which several reads count together has to send them all
      // once more.
      await remember(answer);
      return answer;
    },
    text: (name: string) => readFile(join(folder, name), "utf8"),
  };
}

describe("one word changed in a file changes nothing else in it", () => {
  const mac = (text: string) => text.replaceAll("\r\n", "\r");
  const unix = (text: string) => `${text.replaceAll("\r\n", "\n")}\n`;
  const same = (text: string) => text;
  // The form is used for the file at the start and for the expected one, so it has to fit both
  // prices. That is why the last pattern takes "5" and "6": it gives the line of "Straße" a bare
  // "\n" among three "\r\n", and the changed line must keep that rarer end.
  test.each([
    ["from Excel", "Windows-1252", false, same],
    ["from Excel in UTF-8", "UTF-8", true, same],
    ["from Notepad", "UTF-16", true, same],
    ["from an old Mac", "UTF-8", false, mac],
    ["from Linux", "UTF-8", false, unix],
    ["with both kinds of line ends", "UTF-8", false, (text: string) => `a\nb\r\n${text}\n`],
    [
      "with lines in a cell",
      "UTF-8",
      false,
      (text: string) => `${text.replace(/(;[56].*)\r\n/, "$1\n")}\r\n8\r\n`,
    ],
  ] as const)("%s", async (_name, encoding, hasMark, form) => {
    const bytes = (text: string) => encodeText({ text: form(text), encoding, hasMark });
    const { run, read, folder } = await start(
      Object.fromEntries(["e", "w", "p"].map((name) => [name, bytes(TABLE)])),
    );
    const { metadata } = await read("w");
    const shown = String(ensurePlainObject(ensurePlainObject(metadata).display).text).replace(/\r\n?/g, "\n");
    // Ends with a line end though the file may have none, as with TABLE itself. The comparison
    // below fails if `write` takes it over there.
    const content = `${shown.replace("ße;5", "ße;6 €")}\n`;
    await run("edit", { filePath: "e", oldString: "Straße;5", newString: "Straße;6 €" });
    await run("write", { filePath: "w", content });
    await run("apply_patch", patch("*** Update File: p", "@@", " Größe;Preis €", "-Straße;5", "+Straße;6 €"));
    // Comparing bytes, not text, shows a lost byte order mark, another encoding and a changed line
    // end alike.
    const changed = bytes(TABLE.replace("ße;5", "ße;6 €"));
    for (const name of ["e", "w", "p"]) expect(await readFile(join(folder, name))).toEqual(changed);
  });
});

test("the agent reads the real letters, and where to go on in a long text", async () => {
  const lines = Array.from({ length: 2500 }, (_, index) => `${index + 1} größer`);
  const { read, folder } = await start({ "a.txt": Buffer.from(lines.join("\r\n"), "latin1"), "b.txt": "ü" });
  const { output } = await read("a.txt");
  expect(output).toMatch(/<content>\n1: 1 größer\n2: /);
  expect(output).toMatch(
    /\n2000: 2000 größer\n\n\(Showing lines 1-2000 of 2500\. Use offset=2001 .*\n\(.* encoded in Windows-1252\..*\n<\/content>\n\nMore$/,
  );
  expect((await read("b.txt")).output).toContain("1: �");
  // The cut goes through a letter that has two halves.
  await writeFile(join(folder, "c.txt"), `\ufeff.${"😀".repeat(1500)}`, "utf16le");
  expect((await read("c.txt")).output).toContain("😀�… (cut off)");
});

test("a letter that the file can't take is named before anybody is asked, and nothing is changed", async () => {
  const { run, read, folder } = await start({ "a.csv": Buffer.from("Gr\xf6\xdfe", "latin1") });
  await read("a.csv");
  // Throws as soon as the person would be asked. The tool then fails with another message than the
  // expected one.
  const ask = () => expect.unreachable();
  const change = run("edit", { filePath: "a.csv", oldString: "Größe", newString: "Wałęsa" }, { ask });
  await expect(change).rejects.toThrow('Windows-1252, which has no "ł"');
  await expect(run("write", { filePath: "a.csv", content: "→" }, { ask })).rejects.toThrow('no "→"');
  expect(await readFile(join(folder, "a.csv"), "latin1")).toBe("Gr\xf6\xdfe");
});

test("a new file is in the encoding that it declares", async () => {
  const { run, folder } = await start();
  const content = '<?xml version="1.0" encoding="ISO-8859-1"?>\n<name>M\xfcller</name>\n';
  await run("write", { filePath: "a.xml", content });
  // Latin-1 reads one letter from each byte, so the texts are equal only if "ü" is stored as a
  // single byte. In UTF-8 it would take two, and come back as two letters.
  expect(await readFile(join(folder, "a.xml"), "latin1")).toBe(content);
});

test("no new text takes the name of a document, which most programs would refuse", async () => {
  const { run, folder, text } = await start({
    "empty.docx": "",
    "notes.md": "Hello\n",
    "old.docx": "Hello\n",
  });
  const ask = () => expect.unreachable();
  // An empty document counts as new, and an ending in capitals counts like one in small letters.
  for (const filePath of ["letter.docx", "empty.docx", "list.XLSX", "letter.pdf"]) {
    await expect(run("write", { filePath, content: "Hello" }, { ask })).rejects.toThrow("mere text");
    const edit = { filePath, oldString: "", newString: "Hello" };
    await expect(run("edit", edit, { ask })).rejects.toThrow("mere text");
  }
  // In the first patch, `more.md` alone would be fine. The list of the folder below shows that it
  // isn't made either, as one refused file stops the whole patch.
  for (const lines of [
    ["*** Add File: more.md", "+Hello", "*** Add File: letter.docx", "+Hello"],
    ["*** Update File: notes.md", "*** Move to: notes.odt"],
  ])
    await expect(run("apply_patch", patch(...lines), { ask })).rejects.toThrow("mere text");
  expect(await readdir(folder)).toEqual(["empty.docx", "notes.md", "old.docx"]);
  // What lies there already can be changed, and be given a better name.
  await run("edit", { filePath: "old.docx", oldString: "Hello", newString: "Bye" });
  await run("apply_patch", patch("*** Update File: old.docx", "*** Move to: old.txt"));
  expect(await text("old.txt")).toBe("Bye\n");
  // The limits of the rule: the old endings `.doc` and `.xls` may hold HTML or rows as plain text,
  // and a PDF is let through if its text begins like one, or is empty.
  const fine = {
    "page.doc": "<p>a",
    "list.xls": "a;b",
    "test.png": "no picture",
    "a.pdf": "%PDF-1.4",
    "b.pdf": "",
  };
  for (const [filePath, content] of Object.entries(fine)) await run("write", { filePath, content });
});

test("in RTF the agent finds the letters that it has written, though they are stored as numbers", async () => {
  const { run, folder, text } = await start();
  const filePath = join(folder, "letter.rtf");
  await run("write", { filePath, content: "{\\rtf1 Größe\\par}\n" });
  await run("edit", { filePath, oldString: "ße", newString: "ßen" });
  await run(
    "apply_patch",
    patch("*** Update File: letter.rtf", "-{\\rtf1 Größen\\par}", "+{\\rtf1 Größter\\par}"),
  );
  const stored = await text("letter.rtf");
  // The numbers are code points in decimal: 246 is "ö" and 223 is "ß". Letters in a row share one
  // group, and the changes around them leave it whole.
  expect(stored).toBe("{\\rtf1 Gr{\\uc0\\u246 \\u223 }ter\\par}\n");
});

test("the agent's dots never take the place of a whole text, whatever tool writes them", async () => {
  const lease = "The tenant keeps to the lease.\n".repeat(9);
  const { run, read, text } = await start({ "lease.md": lease });
  // Without this read, the write could be refused for unread text, and the test wouldn't get to
  // the dots.
  await read("lease.md");
  const write = run("write", { filePath: "lease.md", content: "New\n…\n" });
  const add = run("apply_patch", patch("*** Add File: lease.md", "+New", "+…"));
  for (const change of [write, add]) await expect(change).rejects.toThrow('"…" would take the place');
  expect(await text("lease.md")).toBe(lease);
});

test("a file is only replaced by an agent that has all of its present text before it", async () => {
  const { run, read, remember, folder, text } = await start({ "a.csv": "1\n2\n3\n", "empty.txt": "" });
  const write = (content: string, call?: object) => run("write", { filePath: "a.csv", content }, call);
  const add = (line: string) => appendFile(join(folder, "a.csv"), line);
  const unread = "haven't read all of it";
  await expect(write("new\n")).rejects.toThrow(unread);
  // Deleting a file and adding it in the same patch comes to the same as replacing it, so it needs
  // the same reading.
  for (const lines of [
    ["*** Add File: a.csv", "+new"],
    ["*** Delete File: a.csv", "*** Add File: a.csv", "+new"],
  ])
    await expect(run("apply_patch", patch(...lines))).rejects.toThrow(unread);
  await run("write", { filePath: "empty.txt", content: "new\n" });
  const beginning = await read("a.csv", 1, 2);
  await expect(write("new\n")).rejects.toThrow(unread);
  await remember(beginning, await read("a.csv", 3));
  await write("1\n2\n");
  // No read is needed between the two writes, as the agent knows what it has written itself.
  await write("1\n");

  await add("5\n");
  const changed = "has changed since you last read or wrote it";
  await expect(write("new\n")).rejects.toThrow(changed);
  // A change of one line doesn't mean that the agent knows the others.
  await run("edit", { filePath: "a.csv", oldString: "1", newString: "4" });
  await expect(write("new\n")).rejects.toThrow(changed);
  await read("a.csv");
  // Appends a line while the person is asked, when the check for unread text is over. The file
  // must be compared again after the answer, or the "6" would be lost.
  await expect(write("new\n", { ask: () => add("6\n") })).rejects.toThrow("was changed meanwhile");
  expect(await text("a.csv")).toBe("4\n5\n6\n");

  await read("a.csv");
  const edited = await run("edit", { filePath: "a.csv", oldString: "4", newString: "3" });
  // After a summary, what was read before is gone.
  await remember();
  await expect(write("new\n")).rejects.toThrow(unread);
  // The stored edit is enough by itself: it was made when the whole text was known, so its result
  // is known as well.
  await remember(edited);
  await write("new\n");

  // One line of 4000 characters. It doesn't count as read even after a read of the whole file, as
  // the agent gets such a long line cut off.
  await writeFile(join(folder, "a.csv"), `${"1;".repeat(2000)}\n`);
  await read("a.csv");
  await expect(write("new\n")).rejects.toThrow(unread);
});

test("what the person has put back, with its old time, is only replaced once it is read again", async () => {
  const { run, read, remember, folder, text } = await start({ "a.md": "1\n2\n" });
  const path = join(folder, "a.md");
  const putBack = async () => {
    await writeFile(path, "1\n2\n");
    // Bytes and time are the same at each call, so neither tells the file that was put back from
    // the one that was read first. What tells them apart is the agent's own write in between.
    await utimes(path, 1, 1);
  };
  const write = () => run("write", { filePath: path, content: "new\n" });
  const edit = (oldString: string) => run("edit", { filePath: path, oldString, newString: "3" });
  const changed = "has changed since you last read or wrote it";
  await putBack();
  const whole = await read("a.md");
  const written = await write();
  await putBack();
  await expect(write()).rejects.toThrow(changed);
  await remember(whole, written);
  await expect(write()).rejects.toThrow(changed);
  // Steps count in their order. In the two refused writes above, the agent's own "new" was the
  // last text it knew, and the file no longer held that. Here the new read comes last, and fits
  // the file.
  await remember(whole, written, await read("a.md"));
  await write();

  // Of the first half it knows its own change, which is gone.
  await putBack();
  const half = await read("a.md", 1, 1);
  const edited = await edit("1");
  await putBack();
  await remember(half, edited, await read("a.md", 2));
  await expect(write()).rejects.toThrow("haven't read all of it");

  await read("a.md");
  const deleted = await run("apply_patch", patch("*** Delete File: a.md"));
  await putBack();
  // After its own deletion the agent knows the file as gone, so the earlier read of the very same
  // bytes no longer counts.
  await remember(whole, deleted);
  await expect(write()).rejects.toThrow(changed);
  expect(await text("a.md")).toBe("1\n2\n");

  // The engine lists the steps as they were begun.
  await read("a.md");
  const [first, last] = [await edit("1"), await edit("2")];
  // Hands over the edits in the wrong order. By their places in the list, the last known text
  // would be "3\n2\n"; by the times of their ends it is "3\n3\n", which is what the file holds.
  await remember(whole, { ...Object(last), time: { end: 2 } }, { ...Object(first), time: { end: 1 } });
  await write();
});

test("a file stays where it is on the disk, and no link leads elsewhere unseen", async () => {
  const { run, folder, text } = await start({ "a.txt": "one two\n", "b.txt": "mine\n" });
  const elsewhere = await temporaryFolder();
  // A hard link gives the file a second name. If a new file took the place of `a.txt`, this name
  // would keep the old text.
  await link(join(folder, "a.txt"), join(elsewhere, "mounted.txt"));
  // The text grows from 8 to 15 bytes, then shrinks to 6. As it is written into the same file,
  // whatever lies behind the new end has to be cut off.
  await run("edit", { filePath: "a.txt", oldString: "two", newString: "three four" });
  await run("edit", { filePath: "a.txt", oldString: "three four", newString: "2" });
  expect(await readFile(join(elsewhere, "mounted.txt"), "utf8")).toBe("one 2\n");

  await writeFile(join(elsewhere, "secret"), "one");
  await symlink(join(elsewhere, "secret"), join(folder, "minutes.md"));
  const asked: unknown[] = [];
  const ask = async (request: object) => void asked.push(request);
  const edit = { oldString: "one", newString: "two" };
  await run("edit", { ...edit, filePath: "minutes.md" }, { ask });
  const filepath = join(elsewhere, "secret");
  // The person sees where the link leads, not its own name: first the folder outside is asked for,
  // then the edit of the real file.
  expect(asked).toMatchObject([
    { permission: "external_directory", patterns: [`${elsewhere}/*`] },
    { permission: "edit", metadata: { filepath } },
  ]);

  /** Puts a link in the place of something while the person is asked. */
  const swap = (name: string) => async () => {
    await rm(join(folder, name), { recursive: true, force: true });
    await symlink(name === "sub" ? elsewhere : filepath, join(folder, name));
  };
  // Holds "one", so that the late edit would find its text here if it followed the new link.
  // Otherwise the unchanged content below would prove nothing.
  await writeFile(filepath, "one two\n");
  await mkdir(join(folder, "sub"));
  const late = [
    ["edit", { ...edit, filePath: "a.txt" }, "a.txt"],
    ["write", { filePath: "new.txt", content: "x" }, "new.txt"],
    ["write", { filePath: "sub/new.txt", content: "x" }, "sub"],
  ] as const;
  for (const [tool, args, name] of late)
    await expect(run(tool, args, { ask: swap(name) })).rejects.toThrow("was changed meanwhile");
  expect(await readFile(filepath, "utf8")).toBe("one two\n");
  expect(await readdir(elsewhere)).toEqual(["mounted.txt", "secret"]);
  expect(await text("b.txt")).toBe("mine\n");
});

test.each([
  ["delete it", "*** Delete File: CLAUDE.md"],
  ["rename it", "*** Update File: CLAUDE.md", "*** Move to: new.md"],
  ["take its place", "*** Add File: CLAUDE.md", "+See AGENTS.md"],
  ["move a file there", "*** Update File: a.md", "*** Move to: CLAUDE.md"],
  ["change another file as well", "*** Update File: a.md", "-a", "+b", "*** Delete File: CLAUDE.md"],
])("a patch that names a link to %s leaves the file behind it alone", async (_name, ...lines) => {
  const { run, read, folder, text } = await start({ "AGENTS.md": "Mine\n", "a.md": "a\n" });
  const [path, target] = [join(folder, "CLAUDE.md"), join(folder, "AGENTS.md")];
  await symlink("AGENTS.md", path);
  await read("AGENTS.md");
  // A function, as the same patch runs twice: once with a file behind the link, and once with the
  // link leading nowhere.
  const change = () => run("apply_patch", patch(...lines), { ask: () => expect.unreachable() });
  await expect(change()).rejects.toThrow(`${path} is a link to ${target}: nothing was changed`);
  // In the last case `a.md` comes before the link in the patch, and still has its old text: a
  // change that is fine by itself must not stay when the patch is refused.
  expect([await text("AGENTS.md"), await text("a.md")]).toEqual(["Mine\n", "a\n"]);
  // A link to nothing is refused with the same message. If it were followed, adding `CLAUDE.md`
  // could make `AGENTS.md` anew, which the list of the folder below would show.
  await rm(target);
  await expect(change()).rejects.toThrow(`${path} is a link to ${target}: nothing was changed`);
  expect(await readdir(folder)).toEqual(["CLAUDE.md", "a.md"]);
  // A link on the way to a file is no matter.
  await symlink(".", join(folder, "docs"));
  await run("apply_patch", patch("*** Delete File: docs/a.md"));
  expect(await readdir(folder)).toEqual(["CLAUDE.md", "docs"]);
});

test("a patch that fails for one file changes none", async () => {
  const { run, folder, text } = await start({ "a.txt": "a\n", "b.txt": "b\n" });
  // `b.txt` is a file, so nothing can be made below it. The change of `a.txt` comes first and
  // would work by itself.
  const change = run(
    "apply_patch",
    patch("*** Update File: a.txt", "-a", "+c", "*** Add File: b.txt/in.txt", "+d"),
  );
  await expect(change).rejects.toThrow();
  expect(await text("a.txt")).toBe("a\n");
  expect(await readdir(folder)).toEqual(["a.txt", "b.txt"]);
});

test("a patch of an attached file's copy is told once where the result belongs, unless it changes that, too", async () => {
  const { run, folder } = await start();
  const copy = await addCopy(folder, { name: "a.csv", bring: (path) => writeFile(path, "a\nb\n") });
  const result = placeForResult(copy, folder);
  // Gives one entry for each time the notice stands in the answer, and null if it is missing. A
  // list of one therefore means that two changes of the same copy are told of once.
  const advice = async (...lines: string[]) =>
    Object(await run("apply_patch", patch(...lines))).output.match(/only a copy/g);
  expect(
    await advice(`*** Update File: ${copy}`, "-a", "+c", `*** Update File: ${copy}`, "-b", "+d"),
  ).toEqual(["only a copy"]);
  expect(await advice(`*** Update File: ${copy}`, "-c", "+e", `*** Add File: ${result}`, "+e")).toBeNull();
});

test("a patch adds, moves and deletes files, and keeps their modes and links", async () => {
  const { run, folder, text } = await start({
    "run.sh": "one\ntwo\n",
    "gone.bin": Buffer.from([0, 1]),
    "real.md": "x",
  });
  await chmod(join(folder, "run.sh"), 0o750);
  await symlink("real.md", join(folder, "link.md"));
  const asked: unknown[] = [];
  // The last part still uses the old name `run.sh` after the move, and is taken as a change of the
  // same file. Its mark "one" puts "more" between "one" and "three".
  await run(
    "apply_patch",
    patch(
      ...["*** Update File: run.sh", "*** Move to: bin/run.sh", "@@", " one", "-two", "+three"],
      ...[
        "*** Add File: new.md",
        "+Hello",
        "*** Delete File: gone.bin",
        "*** Update File: link.md",
        "-x",
        "+y",
      ],
      ...["*** Update File: run.sh", "@@ one", "+more"],
    ),
    { ask: async (request: object) => void asked.push(request) },
  );
  // One question for the whole patch. Its five parts come to four files, as both changes of
  // `run.sh` make up one move.
  expect(asked).toMatchObject([
    { permission: "edit", metadata: { files: [{ type: "move" }, { type: "add" }, { type: "delete" }, {}] } },
  ]);
  expect(await readdir(folder)).toEqual(["bin", "link.md", "new.md", "real.md"]);
  expect([await text("bin/run.sh"), await text("new.md"), await text("real.md")]).toEqual([
    "one\nmore\nthree\n",
    "Hello\n",
    "y",
  ]);
  expect((await stat(join(folder, "bin/run.sh"))).mode & 0o777).toBe(0o750);
  const taken = patch("*** Update File: new.md", "*** Move to: real.md", "-Hello", "+Bye");
  await expect(run("apply_patch", taken)).rejects.toThrow("real.md exists already");
  // There is no `a.md` yet, so a look at the disk alone finds nothing wrong. The clash is between
  // two parts of the patch.
  const twice = patch(
    "*** Delete File: new.md",
    "*** Add File: a.md",
    "+a",
    "*** Update File: real.md",
    "*** Move to: a.md",
  );
  await expect(run("apply_patch", twice)).rejects.toThrow("two files");
  const move = patch("*** Update File: new.md", "*** Move to: other.md", "-Hello", "+Bye");
  // Makes a file at the target while the person is asked. A move that relied on an earlier look
  // would write over it.
  const ask = () => writeFile(join(folder, "other.md"), "Theirs");
  await expect(run("apply_patch", move, { ask })).rejects.toThrow("other.md was changed meanwhile");
  expect([await text("new.md"), await text("other.md")]).toEqual(["Hello\n", "Theirs"]);
});

// Root may write in spite of the modes that are set here, so the refusals wouldn't come.
test.skipIf(process.getuid?.() === 0)(
  "a file that the person has protected is left alone, unasked",
  async () => {
    const { run, read, folder, text } = await start({ "a.txt": "one", "b.txt": "one\n" });
    const ask = () => expect.unreachable();
    // The protected file comes second, so the unchanged `b.txt` at the end shows that the first
    // change doesn't stay when the second is refused.
    const removal = patch("*** Update File: b.txt", "-one", "+two", "*** Delete File: a.txt");
    await chmod(join(folder, "a.txt"), 0o444);
    await read("a.txt");
    const write = run("write", { filePath: "a.txt", content: "two" }, { ask });
    await expect(write).rejects.toThrow("EACCES");
    // On Linux, deleting a file takes write access to its folder, not to the file, so the system
    // itself would allow this. The refusal needs a look at the mode of the file.
    await expect(run("apply_patch", removal, { ask })).rejects.toThrow("EACCES");
    await chmod(join(folder, "a.txt"), 0o644);
    // Now the file may be written, but its folder may not, and a deletion is a change of the
    // folder.
    await chmod(folder, 0o555);
    onTestFinished(() => chmod(folder, 0o755));
    await expect(run("apply_patch", removal, { ask })).rejects.toThrow("EACCES");
    expect([await text("a.txt"), await text("b.txt")]).toEqual(["one", "one\n"]);
  },
);

test("a yes that comes after the turn was stopped, or with the stop, changes nothing", async () => {
  const { run, text } = await start({ "a.txt": "a" });
  const edit = { filePath: "a.txt", oldString: "a", newString: "b" };
  for (const isLate of [true, false]) {
    const stop = new AbortController();
    let allow = () => {};
    const ask = () => {
      const answer = new Promise<void>((resolve) => {
        allow = resolve;
      });
      // If late, the stop comes while the question is open, and the yes only after the call has
      // failed. Otherwise the stop is tied to the answer before the tool can wait for it, so it
      // runs first once `allow` is called, and the tool goes on with a signal that is already
      // aborted.
      if (isLate) setImmediate(() => stop.abort());
      else void answer.then(() => stop.abort());
      if (!isLate) allow();
      return answer;
    };
    await expect(run("edit", edit, { ask }, stop.signal)).rejects.toThrow("aborted");
    allow();
  }
  // Finds its "a" only if neither yes has changed the file, and shows that a stopped call doesn't
  // hold up the next one.
  await run("edit", { ...edit, newString: "c" });
  expect(await text("a.txt")).toBe("c");
});

test("calls at the same moment each find what the last one has written", async () => {
  const { run, text } = await start({ "a.txt": "one two three" });
  const words = { one: "1", two: "2", three: "3" };
  // If all three read the file at once, the last to write would undo the others, and leave
  // something like "one two 3". Each has to wait until the one before has written.
  await Promise.all(
    Object.entries(words).map(([oldString, newString]) =>
      run("edit", { filePath: "a.txt", oldString, newString }),
    ),
  );
  expect(await text("a.txt")).toBe("1 2 3");
});

test("a file of another folder asks for that first, unless both are in one repository", async () => {
  const { run, folder } = await start();
  const asked: unknown[] = [];
  const ask = async (request: object) => void asked.push(request);
  const [above, filePath] = [dirname(folder), `../${basename(folder)}.txt`];
  onTestFinished(() => rm(`${folder}.txt`, { force: true }));
  // A worktree of "/" doesn't count as a repository, though both folders lie below it, so the
  // folder above is asked for first. The next call has that folder as its worktree, and asks for
  // the edit alone.
  await run("write", { filePath, content: "" }, { ask, worktree: "/" });
  await run("write", { filePath, content: "" }, { ask, worktree: above });
  const edit = { permission: "edit", always: ["*"] };
  // The patterns of the edits begin at the worktree: below "/" the path just loses its first
  // slash, and below the folder above only the name is left.
  expect(asked).toMatchObject([
    { permission: "external_directory", patterns: [`${above}/*`] },
    { ...edit, patterns: [`${folder.slice(1)}.txt`] },
    { ...edit, patterns: [`${basename(folder)}.txt`] },
  ]);
});

// An empty old text is the way to fill a new or empty file, so the last case is refused because
// there is text already.
test.each([
  ["the text is there twice", "a\na\n", "a", "b", "multiple matches for oldString: 2"],
  ["the text isn't there", "a\n", "x", "b", "Could not find oldString"],
  ["there is nothing to change", "a\n", "a", "a", "No changes"],
  ["the file isn't empty", "a\n", "", "b", "isn't empty"],
])("an edit is refused when %s", async (_name, content, oldString, newString, reason) => {
  const { run, text } = await start({ "a.txt": content });
  await expect(run("edit", { filePath: "a.txt", oldString, newString })).rejects.toThrow(reason);
  expect(await text("a.txt")).toBe(content);
});

test("a part of a line is found in another form, and keeps that", async () => {
  // Old and new text differ in "5" and "6" alone. What stands around the digit is looked for with
  // any form of quotes, blanks and dashes, so it matches once, passes over the "5" at the end, and
  // stays as the file has it.
  const { run, text } = await start({ "a.md": "Er sagt: „5\u00a0€ – (netto)“. 5\n" });
  await run("edit", { filePath: "a.md", oldString: '"5 € - (netto)"', newString: '"6 € - (netto)"' });
  expect(await text("a.md")).toBe("Er sagt: „6\u00a0€ – (netto)“. 5\n");
});

test("a change of a whole long text is shown in part, with lines that are gone", async () => {
  const { run, text } = await start();
  const [filePath, content] = ["a.csv", "a;b\n".repeat(100_000)];
  const fresh = content.replaceAll("a", "c");
  for (const [tool, args] of [
    ["edit", { filePath, oldString: "a", newString: "c", replaceAll: true }],
    ["write", { filePath, content: fresh }],
  ] as const) {
    await run("write", { filePath, content });
    const { metadata } = ensurePlainObject(await run(tool, args));
    const { diff } = ensurePlainObject(metadata);
    expect(String(diff)).toMatch(/\n-a;b\n[\s\S]*\n\+c;b\n[\s\S]*\n… \(\d+ more lines\)\n$/);
    // In full, 100,000 removed and 100,000 added lines of 5 characters each would make a million.
    // Only the diff is cut: the file must be changed down to its end.
    expect(String(diff).length).toBeLessThan(250_000);
    expect(await text("a.csv")).toBe(fresh);
  }
});

test("lines that a model writes in its own form are found, and those that it keeps stay as they are", async () => {
  const { run, text } = await start({ "a.md": "\t“Hello” – he said  \n\tone\n\ttwo\n" });
  // Found in the third form of `placesOf`, in which tabs and blanks at the ends and the form of
  // quotes and dashes don't count. Comparing old and new text gives "two" as removed and "\tthree"
  // as added, so the first two lines are taken from the file, not from the model.
  const oldString = '"Hello" - he said\none\ntwo';
  await run("edit", { filePath: "a.md", oldString, newString: '"Hello" - he said\none\n\tthree' });
  expect(await text("a.md")).toBe("\t“Hello” – he said  \n\tone\n\tthree\n");
});

test("whoever has set up formatters keeps the engine's own tools, which start them, and others their own", async () => {
  const folder = await temporaryFolder();
  // There are search tools, too, where their program is installed.
  vi.stubEnv("PATH", "");
  onTestFinished(() => void vi.unstubAllEnvs());
  const start = () => startPlugin(definePlugin(personFiles), folder);
  const engine = await start();
  await engine.trigger("config", {});
  expect(engine.toolIds).toEqual(["edit", "write", "apply_patch"]);
  await engine.trigger("config", { formatter: true });
  expect(engine.toolIds).toEqual([]);
  await mkdir(join(folder, ".opencode/tool"), { recursive: true });
  // The name is enough: the file is empty, and yet the plugin started after it leaves out its own
  // `edit`.
  await writeFile(join(folder, ".opencode/tool/edit.ts"), "");
  const another = await start();
  await another.trigger("config", {});
  expect(another.toolIds).toEqual(["write", "apply_patch"]);
});

test("a refusal has a text read only where the engine has refused the very file that the agent may read", async () => {
  const folder = await temporaryFolder();
  const path = join(folder, "salaries.txt");
  await writeFile(path, "\ufeffAda;5000", "utf16le");
  // The engine refuses this one for its name.
  await writeFile(join(folder, "bank.xls"), "Ada;5000");
  await symlink(path, join(folder, "link"));
  const engine = await startPlugin(definePlugin(personFiles), folder);
  const refusal = `Cannot read binary file: ${path}`;
  // The first four get their text: by plain name, through a link, with the ending of an old table,
  // and with "./" in the path. Each of the others misses a condition: the call names another file
  // or none, the message doesn't begin with the refusal, or the tool isn't `read`.
  const calls: [tool: string, error: string, filePath?: string][] = [
    ["read", refusal, "salaries.txt"],
    ["read", refusal, "link"],
    ["read", `Cannot read binary file: ${folder}/bank.xls`, "bank.xls"],
    ["read", `Cannot read binary file: ${folder}/./salaries.txt`, `${folder}/./salaries.txt`],
    ["read", refusal, "other.txt"],
    ["read", refusal],
    ["read", `Denied by these rules: ${refusal}`, "salaries.txt"],
    ["files_read", refusal, "salaries.txt"],
  ];
  const parts = calls.map(([tool, error, filePath]) => ({
    ...{ type: "tool", tool },
    state: { status: "error", error, input: { filePath } },
  }));
  const messages = [{ info: { role: "assistant", sessionID: "ses_1" }, parts }];
  await engine.trigger("experimental.chat.messages.transform", {}, { messages });
  // The hook puts the text into the parts that it is given, so the same objects are looked at
  // again.
  const shown = parts.map(({ state }) => JSON.stringify(state).includes("Ada;5000"));
  expect(shown).toEqual([true, true, true, true, false, false, false, false]);
});
