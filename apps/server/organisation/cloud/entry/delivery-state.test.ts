/*
 * Drives a fresh delivery store through its marks and reads the outcome back as snapshots.
 * Revision "A" is recorded as desired before a test runs, so the marks have a record to act on.
 * The cases turn on whether the revision in a mark or a question equals the recorded one, and on
 * what survives when a record is replaced.
 */
import { beforeEach, expect, it } from "vitest";
import type { CloudMcpDesiredMetadata } from "../contracts.ts";
import { CLOUD_MCP_FAILURES } from "../failure-catalogue.ts";
import { failure } from "../failures.ts";
import { CloudMcpDeliveryStateStore } from "./delivery-state.ts";

const one = { id: "one" };
const refused = failure(CLOUD_MCP_FAILURES.registrationFailed);
const metadata: CloudMcpDesiredMetadata = {
  token: { present: true, metadata: {} },
  connectCatalogEnabled: true,
  trigger: "startup",
  updatedAt: 1,
};
let store: CloudMcpDeliveryStateStore;
const now = (revision: string | null = "A", directory: string | null = null) =>
  store.snapshot(one, directory, revision);

beforeEach(() => {
  store = new CloudMcpDeliveryStateStore();
  store.markDesired(one, null, "A", metadata);
});

it("counts a revision as applied only where that very revision was delivered", () => {
  store.markReady(one, null, "A");
  expect(now()).toMatchObject({ state: "ready", appliedRevision: "A" });
  // The record is for "A", so a question about "B" gets no applied revision, yet it still shows
  // the trigger of the recorded delivery.
  expect(now("B")).toMatchObject({ state: "pending", appliedRevision: null, trigger: "startup" });
  expect(store.snapshot({ id: "two" }, null, "A")).toMatchObject({ state: "pending", updatedAt: null });
  expect(now("A", "/elsewhere").state).toBe("pending");
  expect(now(null)).toMatchObject({ state: "not_desired", desiredRevision: null, updatedAt: null });
});

it("ignores what an overtaken delivery reports", () => {
  // From here the record is for "B", so the three marks for "A" change nothing, not even
  // `lastAttemptAt`.
  store.markDesired(one, null, "B", metadata);
  store.markRegistering(one, null, "A");
  store.markFailed(one, null, "A", refused);
  store.markReady(one, null, "A");
  expect(now("B")).toMatchObject({ state: "pending", appliedRevision: null, lastAttemptAt: null });
  expect(store.metadata(one, null, "A")).toBeNull();
  expect(store.latestMetadata(one, null)).toEqual(metadata);
});

it("goes through a delivery, its failure and its repair", () => {
  store.markRegistering(one, null, "A");
  expect(now()).toMatchObject({ state: "registering", lastAttemptAt: expect.any(Number) });
  store.markReady(one, null, "A");
  // A failure after a success keeps the applied revision. That is why wanting "A" again below
  // gives "ready" without another delivery, and drops the failure.
  store.markFailed(one, null, "A", refused);
  expect(now()).toMatchObject({ state: "failed", appliedRevision: "A", failure: refused });
  store.markDesired(one, null, "A", metadata);
  expect(now()).toMatchObject({ state: "ready", appliedAt: expect.any(Number) });
  expect(now()).not.toHaveProperty("failure");
});

it("trusts nothing after the engine was replaced", () => {
  store.markReady(one, null, "A");
  store.markWorkspaceStale(one, null);
  // A workspace without a record must not gain one by being marked, which the last line of this
  // test confirms.
  store.markWorkspaceStale({ id: "unknown" }, null);
  expect(now()).toMatchObject({ state: "stale", appliedRevision: null, appliedAt: null });
  // Going stale erased the applied revision, so the same "A" now starts as "pending" and not as
  // "ready".
  store.markDesired(one, null, "A", metadata);
  expect(now().state).toBe("pending");
  expect(store.latestMetadata({ id: "unknown" }, null)).toBeNull();
});
