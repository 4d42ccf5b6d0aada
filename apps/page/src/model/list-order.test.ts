/*
 * Checks that ListOrder goes by when the person wrote, not by the engine's `updated`, and that
 * withoutSubtasks hides a conversation only while its parent is listed and it isn't open itself.
 * The first test is one running story: each step builds on the times that earlier calls left
 * behind.
 */
import { expect, it, vi } from "vitest";
import { ListOrder, withoutSubtasks } from "./list-order.ts";
import { createMemory } from "./memory.ts";

it("changes only when the person writes, also after a new start", () => {
  vi.useFakeTimers({ now: 1_000 });
  const kept = new Map<string, string>();
  const memory = createMemory({
    getItem: (name) => kept.get(name) ?? null,
    setItem: (name, value) => void kept.set(name, value),
    removeItem: (name) => void kept.delete(name),
  });
  const order = new ListOrder(memory);
  const ids = (times: Record<string, number>, one = order) =>
    one
      .latestFirst(Object.entries(times).map(([id, updated]) => ({ id, updated, title: "" })))
      .map(({ id }) => id);
  expect(ids({ a: 1, b: 2 })).toEqual(["b", "a"]);
  // The agent works in "a", which stays below "b".
  expect(ids({ a: 900, b: 2 })).toEqual(["b", "a"]);
  // "a" gets 1000, the faked clock. "b" keeps the 2 it was first seen with, so its 950 doesn't
  // count and even "c" with 3 stands above it.
  order.noteWritten("a");
  expect(ids({ a: 901, b: 950, c: 3 })).toEqual(["a", "c", "b"]);
  expect(ids({ a: 901, b: 950 }, new ListOrder(memory))).toEqual(["a", "b"]);
  // "d" was begun on a computer whose clock is ahead.
  expect(ids({ a: 901, b: 950, d: 90_000 })).toEqual(["d", "a", "b"]);
  // The latest known time is the 90000 of "d", so "b" gets 90001 instead of the clock's 1000.
  order.noteWritten("b");
  expect(ids({ a: 901, b: 950, d: 90_000 })).toEqual(["b", "d", "a"]);
});

it("leaves out what the agent has begun for a part of its work", () => {
  const about = { title: "", updated: 0 };
  const all = [
    { id: "letter", ...about },
    { id: "numbers", parentId: "letter", ...about },
    { id: "orphan", parentId: "deleted", ...about },
  ];
  const ids = (openId: string) => withoutSubtasks(all, openId).map(({ id }) => id);
  expect(ids("letter")).toEqual(["letter", "orphan"]);
  expect(ids("numbers")).toEqual(["letter", "numbers", "orphan"]);
});
