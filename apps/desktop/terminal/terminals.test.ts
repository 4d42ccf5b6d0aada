/*
 * Drives real shells through the handlers that `createTerminals` registers. `openWindow` plays the
 * window: it keeps the handlers in a map, calls them by short name through `ask`, and gathers what
 * comes back in `heard`. Output and exits flow only after `listen`, so the tests ask for that
 * before they create a shell. Ids count across the windows of one test, so its first shell is
 * `term_1`.
 */
import { mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { processAlive } from "@tidewell/base/process-alive.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { processorTime } from "../../../tests/support/processor-time.ts";
import { type BridgeHandler, Emitter, type PageEvents } from "../shell/index.ts";
import { createTerminals, type Terminals } from "./terminals.ts";

let home: string;
let terminals: Terminals;

beforeEach(async () => {
  home = await realpath(await mkdtemp(join(tmpdir(), "tidewell-terminal-")));
  await writeFile(join(home, "file"), "");
  vi.stubEnv("HOME", home);
  vi.stubEnv("SHELL", "/bin/sh");
  vi.stubEnv("PS1", "$ ");
  terminals = createTerminals();
});
afterEach(async () => {
  await terminals.stop();
  vi.unstubAllEnvs();
  await rm(home, { recursive: true, force: true });
});

/** Opens a window whose page takes output at once, unless it is busy. */
function openWindow() {
  const handlers = new Map<string, BridgeHandler>();
  const page = new Emitter<PageEvents>();
  const heard = { output: "", exits: [] as unknown[], isBusy: false };
  const ask = (name: string, ...args: unknown[]) =>
    Reflect.apply(handlers.get(`tidewell:terminal:${name}`) ?? (() => {}), undefined, [{ page }, ...args]);
  terminals.connect({
    handle: (name, handler) => void handlers.set(name, handler),
    emit(name, value) {
      const { terminalId, data } = Object(value);
      if (name.endsWith("exit")) heard.exits.push(value);
      else heard.output += data;
      // `Terminal` counts text as underway before it sends it, so an answer from inside `emit`
      // already lowers the count. A busy page leaves it standing.
      if (data && !heard.isBusy) ask("acknowledge", { terminalId, length: data.length });
      return true;
    },
  });
  const run = (id: string, line: string) => ask("write", id, `${line}\r`);
  const says = (text: string | RegExp) => expect.poll(() => heard.output).toMatch(text);
  return { page, heard, ask, run, says };
}

test("a shell runs in the size, the folder and the surroundings that the page may expect", async () => {
  const { ask, run, says } = openWindow();
  ask("listen");
  // 10.7 columns become 10 and then the minimum of 20, and 3 rows become 5. `stty` names the rows
  // first. The folder given is a file, so the shell starts at home.
  expect(await ask("create", { cols: 10.7, rows: 3, cwd: join(home, "file") })).toEqual({
    terminalId: "term_1",
  });
  run("term_1", "stty size; pwd; echo $TERM+$COLORTERM+$TIDEWELL_TERMINAL");
  await says("5 20");
  await says(home);
  await says(/xterm-256color\+t/);
  ask("resize", "term_1", 100.5, 30);
  ask("resize", "term_1", "7", Number.NaN);
  run("term_1", "clear; stty size");
  await says("30 100");
  expect(await ask("create", { cols: "100" })).toEqual({ terminalId: "term_2" });
  run("term_2", "stty size");
  await says("24 80");
});

test("the page of another window has no power over it", async () => {
  const own = openWindow();
  const other = openWindow();
  for (const { ask } of [own, other]) ask("listen");
  await own.ask("create");
  // Each window looks ids up in its own map, so these three calls find no terminal.
  other.run("term_1", "echo FOREIGN");
  other.ask("resize", "term_1", 33, 33);
  other.ask("kill", "term_1");
  own.run("term_1", "stty size; exit 3");
  await expect.poll(() => own.heard.exits).toEqual([{ terminalId: "term_1", exitCode: 3, signal: 0 }]);
  expect(own.heard.output).toContain("24 80");
  expect(own.heard.output).not.toContain("FOREIGN");
  expect(other.heard).toMatchObject({ output: "", exits: [] });
});

test("what happens while the page loads anew is told to the new one", async () => {
  const { page, heard, ask, run, says } = openWindow();
  ask("listen");
  await ask("create");
  // The terminal echoes the typed line. The shell drops the two quotes, so `before` without them
  // can come only from the command. The dot shows that the whole process number has arrived.
  run("term_1", "echo be''fore $$.");
  await says(/before \d+\./);
  const shell = Number(/before (\d+)\./.exec(heard.output)?.[1]);
  // `read` holds the shell until the empty line below, so the rest is printed while no page
  // listens.
  run("term_1", "read line; echo mean''while; exit 4");
  page.emit("navigated", { url: "", inPlace: false });
  Object.assign(heard, { output: "" });
  run("term_1", "");
  await expect.poll(() => processAlive(shell)).toBe(false);
  expect(heard).toMatchObject({ output: "", exits: [] });
  ask("listen");
  await says(/before.*meanwhile/s);
  await expect.poll(() => heard.exits).toMatchObject([{ exitCode: 4 }]);
});

test("a program waits while the page is behind, and goes on with it", async () => {
  const { heard, ask, run, says } = openWindow();
  ask("listen");
  await ask("create");
  heard.isBusy = true;
  run("term_1", "seq 100000; echo al''l");
  await says("2000");
  // Another terminal can write as much meanwhile.
  const other = openWindow();
  other.ask("listen");
  await other.ask("create");
  other.run("term_2", "seq 100000; echo al''l");
  await other.says("all");
  // The full count would be 688,895 characters with its line ends. Without receipts the terminal
  // pauses once more than 32,768 are underway.
  const { length } = heard.output;
  expect(length).toBeLessThan(100_000);
  // Set before the receipt, so that the output which it releases is acknowledged too.
  heard.isBusy = false;
  ask("acknowledge", { terminalId: "term_1", length });
  await says("all");
});

test.each([false, true])(
  "the last words of a shell arrive before its end is told; busy page: %s",
  async (isBusy) => {
    const { heard, ask, run } = openWindow();
    ask("listen");
    await ask("create");
    heard.isBusy = isBusy;
    // `exec` puts `seq` in the shell's place, so no prompt follows the last number. Its 46,893
    // characters exceed the 32,768 that may be underway without a receipt.
    run("term_1", "exec seq 8000");
    await expect.poll(() => heard.exits).toHaveLength(1);
    expect(heard.output).toMatch(/\n7999\r\n8000\r\n$/);
  },
);

test("text for a program that reads nothing holds up nobody else, and arrives whole", async () => {
  const { ask, run, says } = openWindow();
  ask("listen");
  await ask("create");
  // Without `-icanon`, the terminal would hold back text that has no line end, and without `-echo`
  // it would send each x back. During the sleep nobody reads, so the text outgrows the system's
  // buffer and waits for later tries.
  run("term_1", "stty -echo -icanon; echo re''ady; sleep 0.5; head -c 300000 | wc -c");
  await says("ready");
  expect(await processorTime(() => ask("write", "term_1", "x".repeat(300_000)))).toBeLessThan(300);
  await says("300000");
});

test("everything in it ends with its window, also what ignores its terminal's end", async () => {
  const { page, ask, run, says, heard } = openWindow();
  ask("listen");
  await ask("create");
  // The first `sleep` inherits the ignored SIGHUP, so it lives on until the SIGKILL after the
  // grace second.
  run("term_1", "(trap '' HUP; sleep 1000) & one=$!; sleep 1000 & echo pids $one $! $$.");
  await says(/pids \d+ \d+ \d+\./);
  const pids = (/pids (\d+) (\d+) (\d+)\./.exec(heard.output) ?? []).slice(1).map(Number);
  expect(pids.filter(processAlive)).toHaveLength(3);
  page.emit("destroyed", undefined);
  await terminals.stop();
  await expect.poll(() => pids.filter(processAlive)).toEqual([]);
});
