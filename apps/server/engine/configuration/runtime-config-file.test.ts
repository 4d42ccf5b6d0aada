/*
 * Covers the generated engine configuration in two stages: first the object built from a stored
 * snapshot, then the file written from it. The file tests store settings in the engine-global row
 * and let the writer, or the subscription that runs it in the background, bring the file up to
 * date. Each gets its own temporary folder, config and path, so none sees another's file.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { until } from "../../../../tests/support/until.ts";
import { testConfig } from "../../platform/model/config.fixture.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import {
  writeGlobalRuntimeOpencodeConfig,
  writeRuntimeOpencodeConfig,
} from "../../platform/store/engine-config.ts";
import { fastVariantId } from "./fast-variants.ts";
import { builtInPluginPaths, managedPolicyPluginPath } from "./plugin-paths.ts";
import {
  buildTidewellRuntimeConfig,
  buildTidewellRuntimeConfigObjectFromSnapshot,
  keepTidewellRuntimeConfigFileFresh,
  TIDEWELL_PLAN_MODE_PROMPT,
  tidewellRuntimeConfigFilePath,
  writeTidewellRuntimeConfigFile,
} from "./runtime-config-file.ts";

const ENTRY = { type: "local", command: ["serve"] };

describe("the rendered configuration", () => {
  it("has the product's agents and plugins when nothing is stored", () => {
    const rendered = buildTidewellRuntimeConfigObjectFromSnapshot({});
    // The provider settings are missing because the builder adds those keys only when it has
    // something to put in them.
    expect(Object.keys(rendered).sort()).toEqual(["agent", "default_agent", "mcp", "permission", "plugin"]);
    expect(rendered).toMatchObject({
      default_agent: "tidewell",
      agent: {
        tidewell: { mode: "primary", temperature: 0.2, permission: { skill: { "get-started": "deny" } } },
        plan: { prompt: TIDEWELL_PLAN_MODE_PROMPT },
      },
      mcp: {},
      permission: {},
      plugin: builtInPluginPaths(),
    });
  });

  it("carries the stored settings, less what is not for the engine", () => {
    const permission = { external_directory: { "*": "ask" } };
    const rendered = buildTidewellRuntimeConfigObjectFromSnapshot({
      default_agent: "mine",
      managedPolicy: { allowCustomProviders: false, execution: { commands: "deny" } },
      plugin: [managedPolicyPluginPath(), "mine", "/elsewhere/managed-policy.js"],
      disabled_providers: [],
      mcp: { "tidewell-connect-a": ENTRY, "tidewell-direct-b": ENTRY, off: { enabled: false } },
      permission,
      provider: { mine: { models: { a: { name: "A" } } }, broken: 1 },
    });
    // The policy plugin is dropped, while the managed-policy.js from another folder stays. The
    // empty disabled_providers comes straight from the stored settings, as the builder replaces it
    // only with a list that has entries.
    expect(rendered).toMatchObject({
      default_agent: "mine",
      plugin: [...builtInPluginPaths(), "mine", "/elsewhere/managed-policy.js"],
      disabled_providers: [],
    });
    expect(rendered.mcp).toEqual({ "tidewell-direct-b": ENTRY, off: { enabled: false } });
    // The execution policy adds no limit here, so the stored permissions come out unchanged.
    expect(rendered.permission).toEqual(permission);
    expect(rendered.provider).toEqual({ mine: { models: { a: { name: "A" } } } });
    expect(rendered).not.toHaveProperty("managedPolicy");
    expect(rendered).not.toHaveProperty("enabled_providers");
  });

  it("writes out the Fast variants of a cloud model", () => {
    // One marker with two efforts becomes five variants: low and high as they are, a Fast one for
    // each, and a Fast one without an effort. The marker itself is gone from the result.
    const marker = { disabled: true, tidewellNativeFast: 1, reasoningEfforts: ["low", "high"] };
    const snapshot = {
      provider: { cloud: { models: { m: { variants: { __tidewell_catalog_fast_v1: marker } } } } },
    };
    // Building must not change the snapshot that it is given, so keep a copy to compare with.
    const before = structuredClone(snapshot);
    expect(buildTidewellRuntimeConfigObjectFromSnapshot(snapshot).provider).toEqual({
      cloud: {
        models: {
          m: {
            variants: {
              low: { reasoningEffort: "low" },
              high: { reasoningEffort: "high" },
              [fastVariantId("low")]: { reasoningEffort: "low", serviceTier: "priority" },
              [fastVariantId("high")]: { reasoningEffort: "high", serviceTier: "priority" },
              [fastVariantId()]: { serviceTier: "priority" },
            },
          },
        },
      },
    });
    expect(snapshot).toEqual(before);
  });
});

describe("the file", () => {
  let folder: string;
  let config: ServerConfig;
  let path: string;

  beforeEach(async () => {
    folder = await mkdtemp(join(tmpdir(), "runtime-config-"));
    config = testConfig({ configPath: join(folder, "state", "server.json") });
    path = tidewellRuntimeConfigFilePath(config);
  });
  afterEach(() => rm(folder, { recursive: true, force: true }));

  const setMcp = (mcp: Record<string, unknown>) => writeGlobalRuntimeOpencodeConfig(config, () => ({ mcp }));

  it("is private, and touched only when its content differs", async () => {
    await setMcp({ b: { ...ENTRY, z: 1, a: 2 }, a: ENTRY });
    expect(await writeTidewellRuntimeConfigFile(config)).toEqual({ path, changed: true });
    const before = await stat(path);
    // Windows has no such permission bits. The mask removes the file type, which mode holds as
    // well.
    if (process.platform !== "win32") expect(before.mode & 0o777).toBe(0o600);

    // The same content with its keys in another order gives the same sorted text, so no write
    // follows.
    await setMcp({ a: ENTRY, b: { a: 2, z: 1, ...ENTRY } });
    expect(await writeTidewellRuntimeConfigFile(config)).toEqual({ path, changed: false });
    expect((await stat(path)).mtimeMs).toBe(before.mtimeMs);

    // The engine adds this member to the file.
    const text = await readFile(path, "utf8");
    // Only the first brace is replaced, so the member lands at the top level. The comparison
    // leaves it out again, and the rest is the same text.
    await writeFile(path, text.replace("{", '{\n  "$schema": "https://engine.example/config.json",'));
    expect(await writeTidewellRuntimeConfigFile(config)).toEqual({ path, changed: false });
    await writeFile(path, "{}");
    expect(await writeTidewellRuntimeConfigFile(config)).toEqual({ path, changed: true });
    expect(await readFile(path, "utf8")).toBe(await buildTidewellRuntimeConfig(config));
    expect((await readdir(dirname(path))).filter((name) => name.includes("tmp"))).toEqual([]);
  });

  it("follows the engine-global row, and no other, until the subscription ends", async () => {
    await writeTidewellRuntimeConfigFile(config);
    const stop = keepTidewellRuntimeConfigFileFresh(config);
    await writeRuntimeOpencodeConfig(config, "workspace", () => ({ mcp: { other: ENTRY } }));
    await setMcp({ first: ENTRY });
    // The listener doesn't wait for its rewrite, so poll. By then the workspace row is stored,
    // too, and would show if it were read.
    await until(async () => (await readFile(path, "utf8")).includes('"first"'));
    expect(await readFile(path, "utf8")).not.toContain('"other"');

    stop();
    await setMcp({ second: ENTRY });
    // A listener that was still there would have started its rewrite first and left nothing to
    // change here.
    expect(await writeTidewellRuntimeConfigFile(config)).toEqual({ path, changed: true });
  });

  it("has a rewrite in the background that fails logged", async () => {
    const log = join(folder, "server.log");
    vi.stubEnv("TIDEWELL_SERVER_LOG_FILE", log);
    const stop = keepTidewellRuntimeConfigFileFresh(config);
    await setMcp({ first: ENTRY });
    // Let the first rewrite finish before the file is removed, or it could put the file back.
    await until(() => readFile(path).catch(() => undefined));
    await rm(path);
    // With a folder at the path, reading gives undefined, which differs from the new text, so a
    // write is tried and fails.
    await mkdir(join(path, "in-the-way"), { recursive: true });
    await setMcp({ second: ENTRY });
    await until(async () =>
      (await readFile(log, "utf8").catch(() => "")).includes("could not be brought up to date"),
    );
    stop();
    vi.unstubAllEnvs();
  });
});
