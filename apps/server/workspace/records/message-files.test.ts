/*
 * Checks which inbox files count as attached to a message, and which are left without a
 * conversation. The first test gives single messages to `filesOf` with a made-up inbox. The second
 * puts a real file in a temporary folder and lets a fake engine serve the conversation in pages;
 * the files it finds are then passed to `filesOfNobody`.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import type { EngineCallOptions } from "../../engine/proxy/client.ts";
import { resolveInboxDir } from "../files/boxes.ts";
import { filesOf, filesOfConversation, filesOfNobody } from "./message-files.ts";

const SENTENCE = 'Called the Read tool with the following input: {"filePath":"/inbox/a.txt"}';
const words = (text: string, synthetic = false) => ({ type: "text", text, synthetic });
/**
 * The default id matches no entry of the inbox below, so such a part can only be found by its
 * address.
 */
const file = (url: string, id = "prt_0") => ({ id, type: "file", filename: "b.zip", url });

test.each([
  ["by its address", [file("file:///inbox/a.txt")], ["a.txt"]],
  ["behind a link", [file("file:///real/a.txt")], ["a.txt"]],
  ["that the engine has taken in", [words(SENTENCE, true)], ["a.txt"]],
  ["that came without a path", [file("data:;base64,", "prt_1")], ["prt_1/b.zip", "prt_1-b.zip"]],
  ["not of another folder", [file("file:///other/inbox/a.txt")], []],
  ["not for its name", [words("/inbox/a.txt"), words(SENTENCE), words("See /inbox/a.txt\n", true)], []],
  ["not for a mention", [words("Sum up @/inbox/a.txt, please"), file("file:///inbox/a.txt")], []],
])("a message has brought a file: %s", (_name, parts, expected) => {
  // The two "prt_1" entries are the newer and older form of a copy: both give "prt_1" when cut at
  // the first slash or hyphen. "prt_2" must never be returned.
  const inbox = ["a.txt", "prt_1/b.zip", "prt_1-b.zip", "prt_2/b.zip"].map((path) => ({
    id: "",
    path,
    size: 0,
    updatedAt: 0,
  }));
  expect(filesOf({ parts }, ["/inbox", "/real"], inbox)).toEqual(expected);
});

test("conversations are searched to their beginning, in pages that are not too large", async () => {
  const root = await temporaryFolder();
  const path = join(resolveInboxDir(root), "first.txt");
  await mkdir(resolveInboxDir(root), { recursive: true });
  await writeFile(path, "");
  // Only the oldest message has the file, so a search that stops early finds nothing.
  const messages = Array.from({ length: 450 }, (_, index) => ({
    info: { role: "user" },
    parts: index === 0 ? [file(pathToFileURL(path).href)] : [],
  }));
  const engine = {
    async get(asked: string, { query }: EngineCallOptions = {}) {
      if (asked.includes("broken")) return { response: { ok: false, status: 500, headers: new Headers() } };
      const end = Number(query?.before ?? messages.length);
      const start = Math.max(0, end - Number(query?.limit));
      const headers = new Headers(start > 0 ? { "x-next-cursor": String(start) } : {});
      // A page of over 300 messages comes back without data. The first request, for 2000, would
      // cover all 450, so the limit drops to 200. The pages then start at 250, 50 and 0.
      const data = end - start > 300 ? undefined : messages.slice(start, end);
      return { data, response: { ok: true, status: 200, headers } };
    },
  };
  const files = await filesOfConversation("ses_1", { path: root }, engine);
  expect(files).toEqual(["first.txt"]);
  const ofNobody = (others: unknown) => filesOfNobody(files, { path: root }, engine, others);
  expect(await ofNobody([])).toEqual(files);
  // The fake engine ignores the id, so "ses_2" has the same file and keeps it.
  expect(await ofNobody([{ id: "ses_2" }])).toEqual([]);
  // One conversation that fails, or a list that is no array, must throw: otherwise a file still in
  // use could pass as nobody's.
  for (const broken of [[{ id: "broken" }], { message: "no" }])
    await expect(ofNobody(broken)).rejects.toThrow("can't be read");
});
