/*
 * Runs the workspace documents against a real database in a temporary home. The tests cover
 * concurrent updates, seeding, reads before anything is stored, and unusual member names. Where
 * the public functions can't produce a state, such as malformed JSON, the test writes it over a
 * second connection.
 */
import { existsSync } from "node:fs";
import { expect, test } from "vitest";
import { testConfig } from "../model/config.fixture.ts";
import { byHand, testHome } from "./store.fixture.ts";
import {
  hasTidewellWorkspaceConfig,
  mergeTidewellWorkspaceConfigs,
  readTidewellWorkspaceConfig,
  seedTidewellWorkspaceConfigIfEmpty,
  writeTidewellWorkspaceConfig,
} from "./workspace-config.ts";

test("patches of many clients at once all survive, on a fresh home and from two servers on one file", async () => {
  const { config } = testHome();
  // A separate config object with the same path stands for the second server.
  const second = testConfig({ configPath: config.configPath });
  const names = Array.from({ length: 20 }, (_, index) => `member${index}`);
  // Each updater spreads the document it is given and adds one member, so an update based on an
  // outdated document would drop names written by others.
  await Promise.all(
    names.map((name, index) =>
      writeTidewellWorkspaceConfig(index % 2 ? config : second, "ws", (current) => ({
        ...current,
        [name]: index,
      })),
    ),
  );
  expect(Object.keys(await readTidewellWorkspaceConfig(config, "ws"))).toEqual(expect.arrayContaining(names));
});

test("only the first seed of several takes, and a stored document is never seeded over", async () => {
  const { config, database } = testHome();
  const seeds = await Promise.all(
    [1, 2, 3].map((version) => seedTidewellWorkspaceConfigIfEmpty(config, "ws", { version })),
  );
  expect(seeds).toEqual([{ version: 1 }, { version: 1 }, { version: 1 }]);

  // An empty document is still a row, so the seed after it must return `{}` and not `{ version: 1
  // }`.
  await writeTidewellWorkspaceConfig(config, "empty", () => ({}));
  expect(await seedTidewellWorkspaceConfigIfEmpty(config, "empty", { version: 1 })).toEqual({});

  // Without a WHERE clause this breaks every row. The cut-off array reads as `{}`, yet its row
  // still counts as present and blocks the seed.
  byHand(database, (db) => db.exec("UPDATE tidewell_workspace_configs SET config_json = '[1'"));
  expect(await seedTidewellWorkspaceConfigIfEmpty(config, "ws", { version: 1 })).toEqual({});
  expect(await hasTidewellWorkspaceConfig(config, "ws")).toBe(true);
});

test("reading an empty home gives the empty document and creates nothing", async () => {
  const { folder, config } = testHome();
  expect(await readTidewellWorkspaceConfig(config, "ws")).toEqual({});
  expect(await hasTidewellWorkspaceConfig(config, "ws")).toBe(false);
  expect(existsSync(`${folder}/state`)).toBe(false);
});

test("stored members win over legacy ones, and a member named like a prototype stays a member", async () => {
  const { config } = testHome();
  // `JSON.parse` makes `__proto__` an ordinary own member, whereas an object literal written this
  // way would set the prototype.
  const legacy = JSON.parse('{"workspace":{"name":"old"},"blueprint":1,"__proto__":{"a":1}}');
  const merged = mergeTidewellWorkspaceConfigs(legacy, { workspace: { preset: "starter" } });
  await writeTidewellWorkspaceConfig(config, "__proto__", () => merged);
  // Comparing text shows own members and their order. `name` is gone because the stored
  // `workspace` replaces the legacy one whole.
  expect(JSON.stringify(await readTidewellWorkspaceConfig(config, "__proto__"))).toBe(
    '{"workspace":{"preset":"starter"},"blueprint":1,"__proto__":{"a":1}}',
  );
});
