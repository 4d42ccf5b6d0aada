/*
 * Drives the zoom with a map as its memory and a list that records each applied factor, in order.
 */
import { expect, test } from "vitest";
import type { Memory } from "./memory.ts";
import { Zoom } from "./zoom.ts";

test("the page grows and shrinks by steps, and keeps its size for the next start", async () => {
  const kept = new Map<string, string>();
  const memory: Memory = {
    recall: (name) => kept.get(name) ?? "",
    keep: (name, value) => void kept.set(name, value),
  };
  const factors: number[] = [];
  // `push` returns the new length, so this always resolves to true.
  const apply = async (factor: number) => factors.push(factor) > 0;
  const zoom = new Zoom(apply, memory);
  await zoom.restore();
  // A key that is held down asks for several steps at once.
  await Promise.all(["in", "in", "out", "reset", "out"].map((step) => zoom.change(step)));
  expect(factors).toEqual([1, 1.1, 1.25, 1.1, 1, 0.9]);
  await new Zoom(apply, memory).restore();
  expect(factors.at(-1)).toBe(0.9);
  // The stored 3 counts, not the 0.9 applied last: from there, a step in would make an eighth
  // call.
  kept.set("zoom", "3");
  await zoom.change("in");
  expect(factors).toHaveLength(7);
});
