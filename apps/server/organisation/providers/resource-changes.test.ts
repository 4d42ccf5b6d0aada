/*
 * Checks which changes the sync reports between installed and offered resources, and which state
 * it leaves in the document. The change tests pass plain objects through `sync`, which normalises
 * the offers and sets the clock to 1 unless a test gives another time. Where a test runs the sync
 * repeatedly, it feeds the returned `tidewell` into the next call, so the stored state is read
 * back as well. The last tests cover input that can't be read.
 */
import { describe, expect, it } from "vitest";
import { normalizeResourceSnapshot } from "./cloud-resources.ts";
import { readDesktopCloudSyncState, syncDesktopCloudResources } from "./resource-changes.ts";

const identity = { organizationId: "org", orgMemberId: "mem" };

function snapshot(resources: Record<string, unknown>) {
  const normal = normalizeResourceSnapshot({ ...identity, resources });
  // Throws on a broken fixture, so that a typing mistake in a test doesn't pass for an empty set
  // of offers.
  if (!normal) throw new Error("The snapshot is not valid");
  return normal;
}

const sync = (tidewell: Record<string, unknown>, resources: Record<string, unknown>, now = 1) =>
  syncDesktopCloudResources({ tidewell, snapshot: snapshot(resources), now });

describe("changes since the installation", () => {
  it("are told of what is installed, and of nothing else", () => {
    // `same` has equal stamps and gives no change. The id " n " must match the offered "n", and
    // its missing stamp makes it "new" instead of "modified".
    const providers = { a: { updatedAt: "1" }, b: { updatedAt: "1" }, same: { updatedAt: "1" }, " n ": {} };
    const llmProviders = { a: "2", c: "2", same: "1", n: "3" };
    const { changes, state } = sync({ cloudImports: { providers } }, { llmProviders });
    expect(changes).toMatchObject([
      { id: "a", kind: "modified", previousLastUpdatedAt: "1", nextLastUpdatedAt: "2", queuedAt: 1 },
      { id: "b", kind: "removed", previousLastUpdatedAt: "1", nextLastUpdatedAt: null },
      { id: "n", kind: "new", previousLastUpdatedAt: null, nextLastUpdatedAt: "3" },
    ]);
    expect(state.entries["org::mem"]?.pendingChanges).toEqual(changes);
  });

  it("find a plugin wherever it is offered now, with its files", () => {
    // The file without an id must give no change at all.
    const files = [{ configObjectId: "f1", updatedAt: "1" }, { configObjectId: "f2" }, {}];
    const plugins = { p: { marketplaceId: "old", updatedAt: "1", files }, gone: { files: [files[0]] } };
    const configItems = [{ configItemId: "f1", lastUpdatedAt: "2" }];
    const offered = { pluginId: "p", lastUpdatedAt: "1", configItems };
    const marketplaces = {
      old: { lastUpdatedAt: "1" },
      new: { lastUpdatedAt: "1", plugins: [offered] },
    };
    // `p` itself still has stamp "1", so only its files are reported. "old" no longer offers it,
    // so they carry "new" as their marketplace.
    const { changes } = sync({ cloudImports: { plugins } }, { marketplaces });
    expect(
      changes.map(({ id, kind, marketplaceId, pluginId }) => [id, kind, marketplaceId, pluginId]),
    ).toEqual([
      ["f1", "modified", "new", "p"],
      ["f2", "removed", "new", "p"],
      ["gone", "removed", undefined, undefined],
      ["f1", "removed", undefined, "gone"],
    ]);
  });

  it("wait until a later one takes their place", () => {
    const document = { cloudImports: { providers: { a: { updatedAt: "1" }, b: { updatedAt: "1" } } } };
    const first = sync(document, { llmProviders: { a: "2", b: "2" } }, 1);
    // The offers equal the installed stamps again, which finds nothing but must not empty the
    // queue.
    const inStep = sync(first.tidewell, { llmProviders: { a: "1", b: "1" } }, 2);
    expect(inStep.changes).toEqual([]);
    expect(inStep.state.entries["org::mem"]).toMatchObject({ fetchedAt: 2, pendingChanges: first.changes });
    // Only `a` differs now. Its new change goes to the end, while `b` keeps its place and its time
    // 1.
    const third = sync(inStep.tidewell, { llmProviders: { a: "3", b: "1" } }, 3);
    const pending = third.state.entries["org::mem"]?.pendingChanges;
    expect(pending?.map(({ id, queuedAt }) => [id, queuedAt])).toEqual([
      ["b", 1],
      ["a", 3],
    ]);
  });
});

describe("what is stored", () => {
  it("keeps the entries of other members and drops what can't be understood", () => {
    const valid = {
      snapshot: snapshot({}),
      pendingChanges: [{ id: "x", kind: "odd" }, null],
      fetchedAt: "x",
    };
    // `JSON.parse` creates "__proto__" as an ordinary own key, whereas an object literal would set
    // the prototype.
    const entries = JSON.parse(`{"__proto__":{"snapshot":{}},"bad":{"snapshot":{}}}`);
    const desktopCloudSync = { entries: { ...entries, other: valid }, version: 9, updatedAt: "x" };
    expect(readDesktopCloudSyncState({ desktopCloudSync })).toMatchObject({
      version: 1,
      updatedAt: 0,
      entries: { other: { ...identity, contextKey: "other", fetchedAt: 0, pendingChanges: [] } },
    });
    const { state } = sync({ desktopCloudSync }, {});
    expect(Object.keys(state.entries)).toEqual(["other", "org::mem"]);
  });

  it.each([null, { ...identity, resources: [] }, { ...identity, orgMemberId: " ", resources: {} }])(
    "is no snapshot: %j",
    (value) => {
      expect(normalizeResourceSnapshot(value)).toBeNull();
    },
  );
});
