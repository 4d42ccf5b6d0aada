/*
 * Walks through three starts of the server with one workspace and checks which leftover files each
 * start removes. The starts share the stored list of written folders, so their order matters: the
 * first finds no list and searches everything, the later ones follow the list.
 */
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { testHome } from "../../platform/store/store.fixture.ts";
import { noteWriting, removeLeftOversInWorkspaces } from "./left-over-files.ts";

test("what a crash left goes where the server has written, and a whole workspace is searched only once", async () => {
  const { config, folder } = testHome();
  const root = join(folder, "work");
  config.workspaces = [{ id: "ws", name: "", path: root, preset: "", workspaceType: "local" }];
  const { signal } = new AbortController();
  const leave = (place: string) => {
    // No process has an id as high as this.
    const path = join(root, place, `.a.${2 ** 30}.${randomUUID()}.tmp`);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, "");
    return path;
  };
  /** Returns which of the places are clean after the next start of the server. */
  const cleanAfterStart = async (...places: string[]) => {
    const files = places.map(leave);
    // The copied config stands for a new start, so folders noted under the original don't count as
    // new and leave the list after cleaning.
    await removeLeftOversInWorkspaces({ ...config }, signal);
    return places.filter((_, index) => !existsSync(files[index] ?? ""));
  };
  expect(await cleanAfterStart("docs/deep", "node_modules")).toEqual(["docs/deep"]);
  await noteWriting(config, { id: "ws" }, join(root, "notes/a.md"));
  const places = ["docs", "notes", "", ".opencode/skills/one"];
  expect(await cleanAfterStart(...places)).toEqual(["notes", "", ".opencode/skills/one"]);
  // The start before has emptied the list, so "notes" is not visited again.
  expect(await cleanAfterStart("notes")).toEqual([]);
});
