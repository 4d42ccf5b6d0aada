import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { until } from "../../engine/proxy/proxy.fixture.ts";
import { testHome } from "../../platform/store/store.fixture.ts";
import { ReloadEventStore } from "./reload-events.ts";
import { startReloadWatchers } from "./reload-watcher.ts";

test("sees a file in a folder that was made anew, and takes the server's own changes as known", async () => {
  const { config, folder: path } = testHome();
  config.workspaces = [{ id: "a", name: "a", path, preset: "", workspaceType: "local" }];
  const [outer, inner] = [join(path, "opencode.jsonc"), join(path, ".opencode/opencode.jsonc")];
  mkdirSync(join(path, ".opencode"));
  const reloadEvents = new ReloadEventStore();
  const watchers = startReloadWatchers({ config, reloadEvents, debounceMs: 5 });
  onTestFinished(() => watchers.close());
  await watchers.begun;
  const changed = () => reloadEvents.list("a").at(-1)?.trigger.path;

  rmSync(join(path, ".opencode"), { recursive: true });
  mkdirSync(join(path, ".opencode"));
  writeFileSync(outer, "{}");
  await until(() => changed() === outer);
  writeFileSync(inner, "{}");
  await until(() => changed() === inner);

  writeFileSync(outer, "[]");
  await watchers.refreshWorkspace("a", ["config"]);
  writeFileSync(inner, "[]");
  await until(() => reloadEvents.list("a").at(-1)?.seq === 3);
  expect(changed()).toBe(inner);
});
