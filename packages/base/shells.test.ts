import { expect, test } from "vitest";
import { processAlive } from "./process-alive.ts";
import { Shells } from "./shells.ts";

test("a program that doesn't end is ended at the limit, and what it has written comes", async () => {
  const shells = new Shells(`[ "$line" = "quick" ] || sh -c 'echo $$; exec sleep 600'; printf done`);
  const pid = Number(await shells.ask("endless", 1000));
  expect(pid).toBeGreaterThan(0);
  await expect.poll(() => processAlive(pid)).toBe(false);
  expect(await shells.ask("quick")).toBe("done");
});
