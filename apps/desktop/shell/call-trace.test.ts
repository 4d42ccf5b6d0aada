import { expect, it } from "vitest";
import { installCallTrace } from "./call-trace.ts";

it("writes each call down before it happens, and leaves out what there is not", () => {
  const lines: string[] = [];
  class View {
    size = 1;
    place(...args: unknown[]) {
      lines.push("placed");
      return args.length + this.size;
    }
  }
  const circle: { self?: unknown } = {};
  circle.self = circle;
  installCallTrace(
    (line) => lines.push(line),
    [
      ["View.place", View.prototype, "place"],
      ["View.fly", View.prototype, "fly"],
    ],
  );
  expect(new View().place({ x: 1 }, undefined, circle, "a".repeat(181))).toBe(5);
  expect(lines).toEqual([
    "[browser-trace] installed",
    `[browser-trace] View.place {"x":1}  ? ${"a".repeat(180)}...`,
    "placed",
  ]);
});
