/*
 * Runs installation, removal and the undoing of cut-short installations against real folders, and
 * checks what stays on disk. Each test gets its state from `install`, or from `installInPart`,
 * which completes an installation and then rewrites the registry so that the plugin looks
 * unfinished. The assertions mostly read the workspace folder itself: an empty listing shows that
 * the folders made for the plugin went along with its files.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, it } from "vitest";
import { withFileLock } from "../../platform/store/file-lock.ts";
import { runtimeStorageDir } from "../../platform/store/runtime-db.ts";
import { testHome } from "../../platform/store/store.fixture.ts";
import {
  installCloudPlugin,
  keptFilesWarnings,
  removeCloudPlugin,
  undoInterruptedInstallations,
} from "./install.ts";
import { changePluginRegistry, installationTrace, withEntry } from "./registry.ts";

/** Leaves the workspace as if this process had begun an installation and not finished it. */
async function installInPart(since: number) {
  const installed = await install();
  // `since` decides how the trace is judged. With the current time it is the work of this running
  // process; with 0 it counts as abandoned, because this process did not run then, even though its
  // pid is alive.
  const worker = { pid: process.pid, since };
  // A completed installation stores its trace without `worker` and lists the plugin. Both are
  // turned back here, since a trace without a listed plugin is what `undoInterruptedInstallations`
  // looks for.
  await changePluginRegistry(installed.config, "one", (current) => ({
    ...current,
    plugins: {},
    traces: withEntry(current.traces, "kit", { ...installationTrace(current, "kit"), worker }),
  }));
  return installed;
}

/**
 * Makes one skill per title, all with the same text. The title "One" ends up at
 * `.opencode/skills/kit-plugin/one/SKILL.md`.
 */
async function install(titles = ["One"]) {
  const { config, folder } = testHome();
  const workspaceRoot = join(folder, "work");
  mkdirSync(workspaceRoot);
  const place = { serverConfig: config, workspaceId: "one", workspaceRoot };
  config.workspaces = [{ id: "one", name: "", path: workspaceRoot, preset: "", workspaceType: "local" }];
  const plugin = { id: "kit", name: "Kit", description: null, updatedAt: null };
  const latestVersion = { id: "v", rawSourceText: "Body", normalizedPayloadJson: null };
  const facts = { description: null, currentRelativePath: null, status: "active", updatedAt: null };
  const memberships = titles.map((title) => {
    const configObject = { id: title, objectType: "skill", title, ...facts, latestVersion };
    return { configObjectId: title, configObject };
  });
  const resolved = { plugin, memberships };
  await installCloudPlugin({ ...place, resolved });
  // `files` reads the folder anew at each call, and only its top level: [".opencode"] means that
  // something is left, [] that nothing is.
  return { config, place, resolved, files: () => readdirSync(workspaceRoot) };
}

it("removes what an unfinished installation has left", async () => {
  const { place, files } = await installInPart(Date.now());
  expect(files()).toEqual([".opencode"]);
  const path = ".opencode/skills/kit-plugin/one/SKILL.md";
  // The registry no longer lists the plugin, so this rests on the fallback to `unfinishedPlugin`.
  expect(await removeCloudPlugin({ ...place, pluginId: "kit" })).toMatchObject({
    pluginId: "kit",
    files: [{ objectType: "skill", path }],
  });
  expect(files()).toEqual([]);
});

it("takes over the plugin's files in a copied workspace, except those that somebody has changed", async () => {
  const { place, resolved } = await install(["One", "Two"]);
  // Workspace "two" has no trace of the plugin, so the installation can recognise the copied files
  // only by their text.
  const copy = { ...place, workspaceId: "two", workspaceRoot: `${place.workspaceRoot}-2` };
  cpSync(place.workspaceRoot, copy.workspaceRoot, { recursive: true });
  const two = join(copy.workspaceRoot, ".opencode/skills/kit-plugin/two/SKILL.md");
  // One of the two copied files is now changed. As 1 is less than 2, `findCopies` still counts
  // both as the plugin's; with both changed it would take over neither.
  writeFileSync(two, "My own");
  const { item, warnings } = await installCloudPlugin({ ...copy, resolved });
  const skills = () => readdirSync(join(copy.workspaceRoot, ".opencode/skills"), { recursive: true }).sort();
  expect(skills()).toEqual([
    ...["kit-plugin", "kit-plugin/one", "kit-plugin/one/SKILL.md"],
    ...["kit-plugin/two", "kit-plugin/two/SKILL.md"],
  ]);
  expect(item.files).toHaveLength(2);
  expect(warnings).toEqual([expect.stringContaining("was changed since it was installed")]);
  // A removal would keep the changed file, and with it the folders around it. Once it is gone, the
  // copied folders can be swept as empty.
  rmSync(two);
  await removeCloudPlugin({ ...copy, pluginId: "kit" });
  expect(readdirSync(copy.workspaceRoot)).toEqual([]);
});

it("undoes nothing that is complete, or that somebody is at work on", async () => {
  // The first is passed over because the plugin is listed, the second because its worker still
  // runs.
  for (const { config, files } of [await install(), await installInPart(Date.now())]) {
    await undoInterruptedInstallations(config);
    expect(files()).toEqual([".opencode"]);
  }
  const left = await installInPart(0);
  await undoInterruptedInstallations(left.config);
  expect(left.files()).toEqual([]);
});

it("does not begin while another server installs or removes something", async () => {
  const { config, place, files } = await install();
  // Declared outside so that it can be awaited after the lock is released. Awaiting it under the
  // lock would never end.
  let removal: Promise<unknown> | undefined;
  await withFileLock(join(runtimeStorageDir(config), "plugins"), async () => {
    removal = removeCloudPlugin({ ...place, serverConfig: { ...config }, pluginId: "kit" });
    // The wait gives a removal that ignores the lock 300 ms to delete files, which the next check
    // would notice.
    await Promise.race([removal, setTimeout(300)]);
    expect(files()).toEqual([".opencode"]);
  });
  await removal;
  expect(files()).toEqual([]);
});

it("leaves a file to whoever has changed it, and says so", async () => {
  const path = ".opencode/skills/kit-plugin/one/SKILL.md";
  const { config, place } = await installInPart(0);
  const removed = await install();
  for (const { workspaceRoot } of [place, removed.place]) writeFileSync(join(workspaceRoot, path), "My own");
  // Both ways of taking a plugin out are covered: the undoing at start for the first workspace, an
  // explicit removal for the second.
  await undoInterruptedInstallations(config);
  const item = await removeCloudPlugin({ ...removed.place, pluginId: "kit" });
  for (const { workspaceRoot } of [place, removed.place])
    expect(existsSync(join(workspaceRoot, path))).toBe(true);
  // The returned item still names the file although the registry has dropped the plugin. The
  // warning comes from the file still being there.
  expect(await keptFilesWarnings(removed.place, item)).toEqual([
    `${path} was changed since it was installed and stays as it is.`,
  ]);
});
