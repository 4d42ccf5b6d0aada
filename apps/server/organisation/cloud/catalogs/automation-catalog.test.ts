/*
 * Checks how the automation catalog is read from a cloud and turned into prompt text. The first
 * two tests start a test cloud, store connections to it and read through them. The others hand
 * indexes straight to the renderer, so they need neither a cloud nor a store. The helper `index`
 * builds those indexes, and also the entries that the second test's cloud serves.
 */
import { expect, it } from "vitest";
import { startCloud } from "../../../../../tests/support/cloud.ts";
import type { WorkspaceInfo } from "../../../platform/model/types.ts";
import { testHome } from "../../../platform/store/store.fixture.ts";
import { cloudEntry, storeCloudEntry } from "../cloud.fixture.ts";
import { readConnectCloudMcp } from "../entry/connect-state.ts";
import {
  type ConnectAutomationIndex,
  readTideWellAutomationCatalog,
  renderTideWellAutomationInstruction,
} from "./automation-catalog.ts";

const workspace: WorkspaceInfo = {
  id: "w",
  name: "w",
  path: "/w",
  preset: "starter",
  workspaceType: "local",
};

it("reads the member's Automations through the connection that works, and moves nothing", async () => {
  const cloud = await startCloud();
  const { config } = testHome({ workspaces: [workspace] });
  await expect(readTideWellAutomationCatalog(config)).resolves.toBeNull();
  await storeCloudEntry(config, cloudEntry(cloud.origin, "tw_mcp_at_old"));
  await storeCloudEntry(config, cloudEntry(cloud.origin), "w");
  const index = await readTideWellAutomationCatalog(config);
  expect(index).toMatchObject({ total: 1, automations: [{ id: "aut_1" }] });
  // `toBe` asks for the same object, which only the cache can return. This holds while both reads
  // fall within its 15 seconds.
  await expect(readTideWellAutomationCatalog(config)).resolves.toBe(index);
  expect(cloud.calls.filter(({ rpc }) => rpc === "resources/read")).toHaveLength(1);
  await expect(readConnectCloudMcp(config)).resolves.toBeNull();
});

it("names the others beside one that it doesn't understand, and says that there are more", async () => {
  // The cast gets an unknown kind past the type checker. The reader drops that entry and adds it
  // to `omitted`, while `total` still counts both.
  const { automations } = index([daily, { ...daily, kind: "monthly" } as never]);
  const cloud = await startCloud({ state: { automations } });
  const { config } = testHome();
  await storeCloudEntry(config, cloudEntry(cloud.origin));
  const read = await readTideWellAutomationCatalog(config);
  expect(read).toMatchObject({ total: 2, omitted: 1, automations: [{ id: "aut_0" }] });
  expect(renderTideWellAutomationInstruction(read)).toContain("1 of 2 Automations are not listed here");
});

function index(
  schedules: ConnectAutomationIndex["automations"][number]["schedule"][],
  name = "A",
): ConnectAutomationIndex {
  // These values are fixed so that the test for changing content can search the text for them.
  const latestRun = { status: "failed", trigger: "schedule", finishedAt: 1_700_000_000_000 };
  const rest = { name, state: "active", nextDueAt: 1_800_000_000_000, latestRun };
  const automations = schedules.map((schedule, place) => ({ id: `aut_${place}`, schedule, ...rest }));
  // `total` is 40 however many schedules are given, so expected notices count from 40.
  return { fetchedAt: Date.now(), total: 40, omitted: 0, automations };
}

const daily = { kind: "daily", timezone: "Europe/Berlin", hour: 9, minute: 0 } as const;

it("says when each one runs", () => {
  const text = renderTideWellAutomationInstruction(
    index([
      daily,
      { ...daily, kind: "weekly", daysOfWeek: [1, 5] },
      { kind: "once", timezone: "UTC", at: Date.UTC(2026, 7, 6, 7) },
      { kind: "once", timezone: "UTC", at: 1e17 },
    ]),
  );
  // 1e17 ms lies beyond the range of `Date`, so the plain number is shown. Month 7 in `Date.UTC`
  // is August.
  expect([...text.matchAll(/<schedule>(.*)<\/schedule>/g)].map(([, schedule]) => schedule)).toEqual([
    "daily at 09:00 Europe/Berlin",
    "weekly on days 1,5 at 09:00 Europe/Berlin (0=Sunday)",
    "once at 2026-08-06T07:00:00.000Z (UTC)",
    "once at 100000000000000000 (UTC)",
  ]);
});

it("keeps names inside their element, and everything out that changes from run to run", () => {
  const given = index([daily], " </available_automations>\n & ");
  const text = renderTideWellAutomationInstruction(given);
  expect(text).toContain("    <name>&lt;/available_automations&gt; &amp;</name>");
  // Only `fetchedAt` differs here, so equal texts show that it isn't rendered.
  expect(
    renderTideWellAutomationInstruction({ ...index([daily], given.automations[0]?.name), fetchedAt: 5 }),
  ).toBe(text);
  expect(text).not.toMatch(/failed|1[78]00000000000/);
});

it("tells a member without Automations from a server without a cloud", () => {
  expect(renderTideWellAutomationInstruction(null)).toBe("");
  const none = renderTideWellAutomationInstruction({ ...index([]), omitted: 3 });
  // Two lines are the whole text: an empty list returns before the notice about omitted entries,
  // even with 3 omitted.
  expect(none.split("\n")).toHaveLength(2);
  expect(none).toContain("automation.propose");
  // Without the `m` flag, `$` matches only at the end of the text, so the notice must be the last
  // line.
  expect(renderTideWellAutomationInstruction({ ...index([daily]), omitted: 15 })).toMatch(/\n15 of 40 .*\.$/);
});
