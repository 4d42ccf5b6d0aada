/*
 * Runs the guard on real processes but with invented memory figures. Each test hands it a function
 * that returns one shared object, and lowers `available` there to make the guard act at its next
 * look. The spy around that function counts the looks, so a test knows when the guard has had its
 * chance.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { processAlive } from "@tidewell/base/process-alive.ts";
import { expect, it, onTestFinished, vi } from "vitest";
import { guardMemory } from "./memory-guard.ts";

const MEGABYTE = 2 ** 20;

/** Starts a shell, as an engine, with two programs below it. Returns their ids, the larger one's first. */
async function startHungry() {
  // Filling the buffer with ones makes the system really provide the memory. Otherwise it could be
  // merely reserved and not count as held.
  const holding = (size: number) =>
    `${process.execPath} -e 'globalThis.kept = Buffer.alloc(${size * MEGABYTE}, 1); console.log(process.pid); setInterval(() => {}, 1000)'`;
  const engine = spawn("sh", ["-c", `${holding(200)} & ${holding(1)} & wait`], { detached: true });
  // The shell leads a group of its own, so the negative id ends it together with both programs.
  onTestFinished(() => void process.kill(-(engine.pid ?? 0), "SIGKILL"));
  let said = "";
  engine.stdout.on("data", (text) => {
    said += text;
  });
  await expect.poll(() => said.split("\n").length).toBe(3);
  const ids = said.trim().split("\n").map(Number);
  const size = async (pid: number) =>
    Number(/RssAnon:\s*(\d+)/.exec(await readFile(`/proc/${pid}/status`, "utf8"))?.[1]);
  const sizes = await Promise.all(ids.map(size));
  return { engine, ids: (sizes[0] ?? 0) > (sizes[1] ?? 0) ? ids : ids.reverse() };
}

it.runIf(process.platform === "linux")(
  "ends the program that has taken the memory once hardly any memory is left, and no other one",
  async () => {
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    onTestFinished(() => void warn.mockRestore());
    const { engine, ids } = await startHungry();
    // The guard acts below 5 % of 700 MB, which is 35 MB: 70 leaves it idle, 30 makes it act. A
    // program is ended above 25 %, or 175 MB, so only the one with 200 MB qualifies.
    const memory = { total: 700 * MEGABYTE, available: 70 * MEGABYTE };
    const looks = vi.fn(() => memory);
    onTestFinished(guardMemory(engine.pid ?? 0, looks));
    await expect.poll(() => looks.mock.calls.length).toBeGreaterThan(1);
    expect(ids.map(processAlive)).toEqual([true, true]);
    memory.available = 30 * MEGABYTE;
    await expect.poll(() => processAlive(ids[0] ?? 0)).toBe(false);
    const { length } = looks.mock.calls;
    // Wait for two more looks, so that at least one has run to its end while memory is still
    // short.
    await expect.poll(() => looks.mock.calls.length).toBeGreaterThan(length + 1);
    expect(processAlive(ids[1] ?? 0)).toBe(true);
    expect(warn).toHaveBeenCalledOnce();
    expect(await readFile(`/proc/${engine.pid}/oom_score_adj`, "utf8")).toBe("500\n");
    engine.kill();
    await once(engine, "exit");
  },
);

it.runIf(process.platform === "linux")(
  "ends an engine that takes in a file without an end, but none that is large while there is room",
  async () => {
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    onTestFinished(() => void warn.mockRestore());
    const large =
      "globalThis.kept = Buffer.alloc(300 * 2 ** 20, 1); console.log(); setInterval(() => {}, 1000)";
    const engine = spawn(process.execPath, ["-e", large]);
    onTestFinished(() => void engine.kill("SIGKILL"));
    await once(engine.stdout, "data");
    // The guard acts below 20 MB here. The engine has no programs to blame, and its 300 MB exceed
    // half of the total, 200 MB, so it is ended itself.
    const memory = { total: 400 * MEGABYTE, available: 100 * MEGABYTE };
    const looks = vi.fn(() => memory);
    onTestFinished(guardMemory(engine.pid ?? 0, looks));
    await expect.poll(() => looks.mock.calls.length).toBeGreaterThan(2);
    expect(processAlive(engine.pid ?? 0)).toBe(true);
    const ended = once(engine, "exit");
    memory.available = 10 * MEGABYTE;
    expect(await ended).toEqual([null, "SIGKILL"]);
  },
);
