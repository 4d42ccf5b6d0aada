/*
 * Takes one snapshot file through its life: absent, of another shape, broken, valid and put aside.
 * The bridge given to `registerMigrationIpc` keeps the handlers in a map, from which `ask` calls
 * them by name. The steps share one folder, so their order matters.
 */
import { mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import type { Bridge, BridgeHandler } from "../shell/index.ts";
import { registerMigrationIpc } from "./migration.ts";

it("an older app's snapshot is read until the page has taken it over", async () => {
  const userData = await mkdtemp(join(tmpdir(), "tidewell-migration-"));
  const handlers = new Map<string, BridgeHandler>();
  const bridge: Pick<Bridge, "handle"> = { handle: (name, handler) => void handlers.set(name, handler) };
  registerMigrationIpc({ userData }, bridge);
  const ask = (name: string) =>
    Reflect.apply(handlers.get(`tidewell:migration:${name}`) ?? (() => {}), undefined, []);
  const write = (text: string) => writeFile(join(userData, "migration-snapshot.v1.json"), text);
  const warn = vi.spyOn(console, "warn").mockReturnValue();

  expect([await ask("readSnapshot"), await ask("ackSnapshot")]).toEqual([null, { ok: true, moved: false }]);
  // Readable JSON of another shape is no error and gives null without a warning. The version must
  // be the number 1, not the text "1".
  for (const other of ['{"version":"1"}', '{"version":2}', "[1]", "null"]) {
    await write(other);
    expect(await ask("readSnapshot")).toBeNull();
  }
  expect(warn).not.toHaveBeenCalled();
  await write("{");
  expect(await ask("readSnapshot")).toBeNull();
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();

  await write('{"version":1,"own":[2]}');
  expect(await ask("readSnapshot")).toEqual({ version: 1, own: [2] });
  expect(await ask("ackSnapshot")).toEqual({ ok: true, moved: true });
  expect(await ask("ackSnapshot")).toEqual({ ok: true, moved: false });
  expect(await readdir(userData)).toEqual(["migration-snapshot.v1.done.json"]);
  await rm(userData, { recursive: true });
});
