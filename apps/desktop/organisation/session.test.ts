/*
 * Checks the sign-in's life when the password store is unavailable: it stays in memory for one
 * session object and leaves no file behind. Each open() stands for a new start of the app on the
 * same path.
 */
import { existsSync } from "node:fs";
import { mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { createOrganisationSession } from "./session.ts";

it("lasts until the app ends where nothing can be sealed, and no longer than the sign-out", async () => {
  const path = join(await mkdtemp(join(tmpdir(), "session-")), "session.bin");
  const storage = {
    available: async () => false,
    encrypt: async () => Promise.reject(new Error("no password store")),
    decrypt: async () => Promise.reject(new Error("no password store")),
  };
  const open = () => createOrganisationSession(path, () => storage);
  await writeFile(path, "the one before");
  // The store may only be closed.
  expect(await open().read()).toBe("");
  const session = open();
  expect(await session.keep("the session")).toBe(false);
  expect(await session.read()).toBe("the session");
  // A new session has nothing in memory, and keep() has deleted the old file, so it reads null
  // instead of "".
  expect(await open().read()).toBeNull();
  expect(existsSync(path)).toBe(false);
  await session.keep(null);
  expect(await session.read()).toBeNull();
});
