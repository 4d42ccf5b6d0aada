/*
 * Puts questions to real shells, to see that a time limit ends what they run and that many
 * questions share few of them. The scripts print process ids, which tell what still runs and how
 * many shells have answered.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { processAlive } from "./process-alive.ts";
import { Shells } from "./shells.ts";

test("a program that doesn't end is ended at the limit, and what it has written comes", async () => {
  // With exec, sleep keeps the process id that was just printed, so the id shows whether the
  // sleeping program itself has ended.
  const shells = new Shells(`[ "$line" = "quick" ] || sh -c 'echo $$; exec sleep 600'; printf done`);
  const pid = Number(await shells.ask("endless", 1000));
  expect(pid).toBeGreaterThan(0);
  await expect.poll(() => processAlive(pid)).toBe(false);
  expect(await shells.ask("quick")).toBe("done");
});

test("hundreds of questions share few shells, and those that hang keep no other waiting", async () => {
  const shells = new Shells(`while [ ! -e "$line" ]; do sleep 0.1; done; printf $$`);
  const late = join(mkdtempSync(join(tmpdir(), "shells-")), "late");
  // Each of these holds a shell of its own until the file exists, hence the ten different ids at
  // the end.
  const stuck = Array.from({ length: 10 }, () => shells.ask(late));
  const answers = await Promise.all(Array.from({ length: 300 }, () => shells.ask("/")));
  expect(new Set(answers).size).toBeLessThan(100);
  writeFileSync(late, "");
  expect(new Set(await Promise.all(stuck)).size).toBe(10);
});
