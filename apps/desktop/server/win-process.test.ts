/*
 * Checks how a recorded process is told from another one with the same id, and that only a proven
 * one is killed. Classification and refusals run on made-up descriptions, with a mock in place of
 * the kill. One test then describes and ends a real "sleep" process through the default functions,
 * which on Linux means ps and a signal. The last test covers the quoting of text for PowerShell.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { expect, it, vi } from "vitest";
import {
  classifyOwnedProcess,
  describeProcess,
  isProcessAlive,
  type ProcessDescription,
  powerShellText,
  terminateVerified,
} from "./win-process.ts";

const executable = "C:\\Program Files\\Velmora\\resources\\opencode.exe";
const record = { pid: 4711, imageName: "opencode.exe", expectedPath: executable, startedAtMs: 1_000_000 };
const live: ProcessDescription = {
  pid: 4711,
  parentPid: 1,
  name: "OpenCode.exe",
  commandLine: `"${executable}" serve`,
  executablePath: executable.toLowerCase(),
  createdAtMs: 999_500,
};

// The start times may differ by up to 5000 ms: 1,005,000 against 1,000,000 still passes, and one
// more millisecond doesn't. The wrong path has to replace the command line too, because finding
// the expected path in either field is enough. A record with a pid alone proves nothing, hence
// "unknown".
it.each([
  ["ours", record, live],
  ["ours", record, { ...live, createdAtMs: 1_005_000 }],
  ["reused", record, { ...live, createdAtMs: 1_005_001 }],
  ["reused", record, { ...live, name: "notepad.exe" }],
  ["reused", record, { ...live, executablePath: "D:\\opencode.exe", commandLine: "D:\\opencode.exe" }],
  ["unknown", { pid: 4711 }, live],
  ["unknown", null, live],
  ["gone", record, null],
] as const)("is %s", (verdict, recorded, found) => {
  expect(classifyOwnedProcess(recorded, found)).toBe(verdict);
});

it("kills nothing without proof", () => {
  const kill = vi.fn(() => true);
  const end = (recorded: Parameters<typeof terminateVerified>[0], found: ProcessDescription | null) =>
    terminateVerified(recorded, { describe: () => found, kill });
  expect(end(record, { ...live, name: "notepad.exe" })).toEqual({ status: "skipped", reason: "reused" });
  expect(end({ pid: 4711 }, live)).toEqual({ status: "skipped", reason: "unknown" });
  expect(end({ ...record, pid: 0 }, live)).toEqual({ status: "skipped", reason: "no identity recorded" });
  // The description would match the record, so only the check made before describing keeps the
  // test and its parent out of reach.
  for (const pid of [process.pid, process.ppid]) {
    expect(end({ ...record, pid }, live)).toEqual({ status: "skipped", reason: "self" });
  }
  expect(end(record, null)).toEqual({ status: "gone" });
  expect(kill).not.toHaveBeenCalled();
});

it("kills a proven process, and tells of one that stays", async () => {
  const child = spawn("sleep", ["60"]);
  await once(child, "spawn");
  const pid = child.pid ?? 0;
  expect(describeProcess(pid)).toMatchObject({ pid, name: "sleep", commandLine: "sleep 60" });
  // This kill claims success but does nothing. The first look still finds the process, and the 150
  // ms sleep after it outlasts the limit of 1 ms, so the loop ends with "still-alive".
  expect(terminateVerified({ pid, imageName: "sleep" }, { kill: () => true, verifyTimeoutMs: 1 })).toEqual({
    status: "skipped",
    reason: "still-alive",
  });
  // The call blocks the thread, so Node can report the exit only after it returns. Listening
  // afterwards therefore misses nothing.
  terminateVerified({ pid, imageName: "sleep" }, { verifyTimeoutMs: 1 });
  await once(child, "exit");
  expect(isProcessAlive(pid)).toBe(false);
});

it("hands PowerShell texts that can't end early", () => {
  // The typographic quote is doubled like the plain one, as PowerShell would let either end the
  // text.
  expect(powerShellText("a'; exit ’b")).toBe("'a''; exit ’’b'");
});
