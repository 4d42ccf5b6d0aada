import { describe, expect, it } from "vitest";
import { createDesktopInvoke, desktopErrorMessageWithCauses } from "./command-channel.ts";

function chain(length: number, cause?: unknown): unknown {
  return length === 0 ? cause : new Error(`m${length}`, { cause: chain(length - 1, cause) });
}

const circle = new Error("a", { cause: new Error("b") });
Object.assign(Object(circle.cause), { cause: circle });
const trap = new Proxy(
  {},
  {
    get: () => {
      throw new Error("no");
    },
  },
);

describe("the command channel", () => {
  it("runs commands of its own table alone, and tells the page why one failed", async () => {
    const invoke = createDesktopInvoke({
      echo: (...args) => args,
      fail: () => {
        throw new RangeError("too far", { cause: new TypeError("no road") });
      },
    });
    expect(await invoke("page", "echo", 1, undefined)).toEqual(["page", 1, undefined]);
    await expect(invoke("page", "fail")).rejects.toThrow(/^RangeError: too far: no road$/);
    for (const name of ["constructor", "__proto__", "__evalRelaunch", undefined, ["echo"]]) {
      await expect(invoke("page", name)).rejects.toThrow(
        `Desktop bridge method is not implemented yet: ${name}`,
      );
    }
  });

  it.each([
    [new RangeError("RangeError: far"), "RangeError: far"],
    [new Error(" padded "), "padded"],
    [new Error("same", { cause: new Error("same", { cause: "text" }) }), "same: text"],
    [chain(10), "m10: m9: m8: m7: m6: m5: m4: m3"],
    [circle, "a: b"],
    [null, "Unknown desktop command error"],
    [42, "42"],
    [trap, "Unknown error"],
    [new Error("x".repeat(2_500)), `${"x".repeat(1_997)}...`],
  ])("words failure %#", (error, text) => {
    expect(desktopErrorMessageWithCauses(error)).toBe(text);
  });
});
