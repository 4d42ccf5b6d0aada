/*
 * Runs the log file sink on real files, in a temporary folder made anew for each test. The
 * process's one sink would outlive a test, so it is reset before the folder goes. Writes are
 * synchronous, so the result can be read from disk right after a call.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createServerLogFileSink, resetServerLogFileSink, resolveServerLogFileSink } from "./log-file.ts";

let folder = "";
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "log-file-"));
});
afterEach(() => {
  resetServerLogFileSink();
  rmSync(folder, { recursive: true });
});

test("lines are appended, in folders made for them, also after a close", () => {
  const sink = createServerLogFileSink({ path: join(folder, "a/b/server.log") });
  sink.write("first");
  sink.close();
  sink.write("second");
  sink.close();
  expect(readFileSync(sink.path, "utf8")).toBe("first\nsecond\n");
});

test("a full file becomes the one older file", () => {
  const path = join(folder, "server.log");
  const sink = createServerLogFileSink({ path, maxBytes: 12 });
  // Each line takes 6 bytes with its line break, so two fill the 12. The third and fifth lines
  // rotate first, and the second rotation replaces `aaaaa` and `bbbbb`.
  for (const line of ["aaaaa", "bbbbb", "ccccc", "ddddd", "eeeee"]) sink.write(line);
  sink.close();
  expect(readFileSync(path, "utf8")).toBe("eeeee\n");
  expect(readFileSync(`${path}.1`, "utf8")).toBe("ccccc\nddddd\n");
  expect(existsSync(`${path}.2`)).toBe(false);
  // The size is read from disk at reopening: 27 bytes exceed 12, so `next` starts a new file.
  writeFileSync(path, "left full by an earlier run");
  sink.write("next");
  sink.close();
  expect(readFileSync(path, "utf8")).toBe("next\n");
});

test("a path that cannot be written silences the sink for good", () => {
  writeFileSync(join(folder, "file"), "");
  const sink = createServerLogFileSink({ path: join(folder, "file/server.log") });
  sink.write("lost");
  // With the obstacle gone a write could succeed, so only the remembered failure prevents it.
  rmSync(join(folder, "file"));
  sink.write("lost too");
  expect(existsSync(sink.path)).toBe(false);
});

test("the first look at the environment decides for the process", () => {
  const env = (path: string) => ({ TIDEWELL_SERVER_LOG_FILE: path });
  resetServerLogFileSink();
  expect(resolveServerLogFileSink(env(" "))).toBeNull();
  // The null from the blank path is remembered too.
  expect(resolveServerLogFileSink(env("/later.log"))).toBeNull();
  resetServerLogFileSink();
  const sink = resolveServerLogFileSink(env(`  ${folder}/server.log `));
  expect(sink?.path).toBe(`${folder}/server.log`);
  expect(resolveServerLogFileSink(env("/other.log"))).toBe(sink);
});
