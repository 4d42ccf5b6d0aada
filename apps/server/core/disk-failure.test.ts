/*
 * Checks that a refused path is reported as the nearest existing folder, here the temporary one,
 * and that a refused program start is not taken for disk trouble.
 */
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { diskFailure } from "./disk-failure.ts";

it("names what stands in the way, not the file that could not be made", () => {
  const refusal = { code: "EACCES", syscall: "mkdir" };
  // The ".tmp" name is dropped before the climb begins.
  for (const path of ["", "not/there", "not/there/.x.json.1.tmp"]) {
    const message = `The permissions of ${tmpdir()} don't allow this.`;
    expect(diskFailure({ ...refusal, path: join(tmpdir(), path) })?.message).toBe(message);
  }
  expect(diskFailure({ ...refusal, syscall: "spawn opencode" })).toBeUndefined();
});
