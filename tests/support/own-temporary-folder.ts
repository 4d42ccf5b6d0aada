// What a browser or an app that was killed leaves among the temporary files goes with the test file that started it.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll } from "vitest";

// A short name: the paths of sockets below it may have 107 characters.
const folder = mkdtempSync(join(tmpdir(), "tw-"));
process.env.TMPDIR = folder;

afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
