import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { testConfig } from "../../platform/model/config.fixture.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { readLeftOutSettings } from "../configuration/left-out-settings.ts";
import { RefusedStartError } from "./startup.ts";
import { startOnWorkingSettings } from "./working-settings.ts";

let file: string;
let config: ServerConfig;

beforeEach(async () => {
  const home = await temporaryFolder();
  vi.stubEnv("OPENCODE_CONFIG_DIR", join(home, "engine"));
  file = join(home, "engine/opencode.jsonc");
  await mkdir(dirname(file));
  config = testConfig({ configPath: join(home, "server.json") });
});
afterEach(() => vi.unstubAllEnvs());

/** Starts an engine that accepts only settings that match `fits`. */
const start = (fits: RegExp, isNeeded = true) =>
  startOnWorkingSettings(config, { files: [file], isNeeded }, async () => {
    // Read anew on each attempt, so a retry sees the changed file. A missing file becomes a text
    // that patterns can match.
    const text = await readFile(file, "utf8").catch(() => "no file");
    if (!fits.test(text)) throw new RefusedStartError({ file, place: "share", keys: [] });
    return text;
  });

it("starts without what the engine refuses, and says what that is and where the whole lies", async () => {
  const text = '{\n  // mine\n  "theme": "dark",\n  "model": 5\n}\n';
  await writeFile(file, text);
  expect(await start(/^(?!.*model)/s)).toMatch(/mine\n {2}"theme": "dark"\n/);
  const [left, ...others] = await readLeftOutSettings(config, "any");
  expect(others).toEqual([]);
  expect(left).toMatchObject({ file, values: [{ key: "model", reason: "must be a text" }] });
  expect(await readFile(left?.copy ?? "", "utf8")).toBe(text);
});

it("goes back to what worked last where the mistake can't be left out, unless another engine serves", async () => {
  await writeFile(file, '{ "share": "manual" }');
  await start(/manual/);
  await writeFile(file, '{ "share": ');
  // With another engine serving, the file must stay broken, so the next start still has something
  // to repair.
  await expect(start(/manual/, false)).rejects.toThrow("doesn't accept the settings");
  expect(await start(/manual/)).toBe('{ "share": "manual" }');

  // The file now equals the remembered copy, so nothing is left to try: the refusal is thrown and
  // no second backup is written.
  await expect(start(/never/)).rejects.toThrow("doesn't accept the settings");
  expect(await readFile(file, "utf8")).toBe('{ "share": "manual" }');
  expect(await readdir(join(dirname(file), "migrated-workspace-configs"))).toHaveLength(1);
});

it("brings back nothing that the person has deleted since", async () => {
  await writeFile(file, '{ "share": "manual" }');
  await start(/manual/);
  await rm(file);
  // This start remembers "{}\n" for the missing file, replacing the copy that held "manual".
  await start(/no file/);
  await writeFile(file, '{ "theme": ');
  expect(await start(/}/)).toBe("{}\n");
});
