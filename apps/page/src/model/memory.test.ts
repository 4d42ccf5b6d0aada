/*
 * Feeds cut-off JSON to Attachments and ListOrder through a memory that returns it for every name,
 * and expects both to start empty instead of throwing.
 */
import { expect, test } from "vitest";
import { Attachments } from "./attachments.ts";
import { ListOrder } from "./list-order.ts";
import { createStore } from "./state.ts";

test("the page starts with values that are damaged, as if they had never been kept", () => {
  const memory = { recall: () => '[{"id":', keep() {} };
  const store = createStore();
  new Attachments(store, memory, { put: async () => undefined, takeOut() {} });
  expect(store.get().attachments).toEqual([]);
  expect(new ListOrder(memory).latestFirst([])).toEqual([]);
});
