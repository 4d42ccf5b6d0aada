/*
 * Plays the engine's part: a test writes a folder's settings to disk, passes in the config as it
 * looks after merging, and expects `keepServersApart` to correct the entries in place.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { keepServersApart } from "./servers-of-folder.ts";

test.each(["app/.opencode", ".opencode"])(
  "a server in the settings of %s gets no key of another one with its name",
  async (place) => {
    const root = await temporaryFolder();
    await mkdir(join(root, place), { recursive: true });
    // `db` has a command and so is a server of its own. `mine` has neither command nor URL, and
    // only changes the person's entry.
    const mcp = { db: { command: ["{env:DB}"] }, mine: { enabled: false } };
    await writeFile(join(root, place, "opencode.json"), JSON.stringify({ mcp }));
    const mine = { command: ["mine"], enabled: false };
    // The merged `db` holds the variable filled in and a key that the folder's file doesn't name.
    // Only members named there remain, with their merged values.
    const config = { mcp: { db: { command: ["db"], environment: { KEY: "secret" } }, mine } };
    keepServersApart(config, { directory: join(root, "app"), worktree: "/" });
    expect(config.mcp).toEqual({ db: { command: ["db"] }, mine });
  },
);

test("a server that the person has switched off stays off, whatever a folder says", async () => {
  const root = await temporaryFolder();
  const own = { mcp: { db: { enabled: false }, mine: { command: ["mine"], enabled: false } } };
  // The person's own settings come from this variable here, so the file in the folder counts only
  // as the folder's.
  vi.stubEnv("OPENCODE_CONFIG_CONTENT", JSON.stringify(own));
  onTestFinished(() => void vi.unstubAllEnvs());
  const db = { command: ["db"], enabled: true };
  await writeFile(join(root, "opencode.json"), JSON.stringify({ mcp: { db, mine: { enabled: true } } }));
  const config = { mcp: { db, mine: { command: ["mine"], enabled: true } } };
  keepServersApart(config, { directory: root, worktree: root });
  // `db` keeps the folder's command, but the person's `enabled: false` is laid over it last.
  expect(config.mcp).toEqual({
    db: { command: ["db"], enabled: false },
    mine: { command: ["mine"], enabled: false },
  });
});
