/*
 * Sends writes through the patched file module and looks at what reaches the disk. The steps build
 * on each other: each depends on what the file holds by then, and on whether a tool call has
 * announced the schema line.
 */
import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { startPlugin } from "../engine.fixture.ts";
import { personFiles } from "../person-files/index.ts";
import { definePlugin } from "../plugin-host.ts";
import { keepSettingsAsWritten } from "./settings-as-written.ts";

const fs = process.getBuiltinModule("node:fs");
/**
 * Behind an opening brace this is exactly the beginning by which the engine's addition is known.
 */
const LINE = '\n  "$schema": "https://opencode.ai/config.json",';

test("of all writes only the engine's own line and its list of packages stay out", async () => {
  const { writeFile } = fs;
  const { writeFile: writeLater } = fs.promises;
  // The patch holds for the whole process, so both functions are put back even if the test fails.
  onTestFinished(() => void Object.assign(fs, { writeFile }));
  onTestFinished(() => void Object.assign(fs.promises, { writeFile: writeLater }));
  keepSettingsAsWritten();
  const path = join(await temporaryFolder(), "opencode.json");
  const write = async (text: string) => {
    // A skipped write has to call back too, or this promise would never settle.
    await new Promise((done) => fs.writeFile(path, Buffer.from(text), {}, done));
    return readFile(path, "utf8").catch(() => undefined);
  };
  const [before, after] = ['{ "model": "a/b" }', `{${LINE} "model": "a/b" }`];
  // Somebody has taken the file away since the engine read it.
  expect(await write(after)).toBeUndefined();
  expect(await write(before)).toBe(before);
  // The file exists without the line by now, so the addition is dropped and the old text stays.
  expect(await write(after)).toBe(before);

  const engine = await startPlugin(definePlugin(personFiles));
  const call = (tool: string) =>
    engine.trigger("tool.execute.before", { tool }, { args: { filePath: path, content: LINE } });
  // The app's own tools and the agent's commands write in another way.
  await call("write");
  await engine.trigger("config", { formatter: true });
  await call("bash");
  expect(await write(after)).toBe(before);
  // So that the agent may replace the file.
  await engine.trigger("tool.execute.after", { tool: "write", args: { filePath: path } });
  // The call's arguments hold the schema's address and the file's name, which lets one write
  // through.
  await call("write");
  expect(await write(after)).toBe(after);
  // The line is in the file already, so this write needs no announcement.
  expect(await write(after.replace("a/b", "a/c"))).toContain("a/c");
  expect(await write(before)).toBe(before);
  // The announcement was used up by the earlier write, so the same text is held back again.
  expect(await write(after)).toBe(before);

  const folder = await temporaryFolder();
  await mkdir(join(folder, ".opencode"));
  const lists = ["package.json", ".opencode/package.json"].map((name) => join(folder, name));
  for (const list of lists)
    await fs.promises.writeFile(list, '{ "dependencies": { "@opencode-ai/plugin": "1" } }');
  // The list at the top of the folder is the project's own and is written. Only the one in
  // `.opencode` stays out.
  expect(lists.map((list) => fs.existsSync(list))).toEqual([true, false]);
});
