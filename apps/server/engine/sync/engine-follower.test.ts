import { expect, onTestFinished, test, vi } from "vitest";
import type { EngineEvent } from "../calls/events.ts";
import { frameReader } from "./engine-follower.ts";

const frameOf = (type: string, properties: object = {}) =>
  `data: ${JSON.stringify({ directory: "/a", payload: { type, properties } })}`;

test("gives each reader its own events in their order, though another one fails or never ends", () => {
  const seen: string[][] = [[], [], [], []];
  const endings = [
    () => {
      throw new Error("broken");
    },
    () => Promise.reject(new Error("broken")),
    () => new Promise(() => {}),
    () => {},
  ];
  const types = [["a"], ["a"], ["a", "b"], ["b"]];
  const readers = endings.map((end, index) => ({
    types: types[index] ?? [],
    take({ type, properties }: EngineEvent) {
      seen[index]?.push(`${type}${properties.id}`);
      return end();
    },
  }));
  const read = frameReader(readers);
  for (const [id, type] of ["a", "b", "c", "a"].entries()) read(frameOf(type, { id, about: "a" }));
  expect(seen).toEqual([["a0", "a3"], ["a0", "a3"], ["a0", "b1", "a3"], ["b1"]]);
});

test("decodes only what somebody takes", () => {
  const take = vi.fn();
  const decode = vi.spyOn(JSON, "parse");
  onTestFinished(() => decode.mockRestore());
  const read = frameReader([
    { types: ["permission.asked"], take },
    { types: ["message.part.updated"], matters: (frame) => frame.includes("error"), take },
  ]);
  const delta = { delta: "after permission.asked", field: "text" };
  const frames = [
    frameOf("message.part.delta", delta),
    frameOf("message.part.updated", { part: { type: "text" } }),
    frameOf("message.part.updated.1", { error: true }),
  ];
  for (const frame of frames) read(frame);
  expect(decode).not.toHaveBeenCalled();
  read(frameOf("message.part.updated", { error: true }));
  read(frameOf("permission.asked"));
  expect(take.mock.calls.map(([{ type }]) => type)).toEqual(["message.part.updated", "permission.asked"]);
});
