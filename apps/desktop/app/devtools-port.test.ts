import { describe, expect, it } from "vitest";
import { chooseDevToolsPort, extraSwitches } from "./devtools-port.ts";

describe("the DevTools port", () => {
  it.each([
    ["9300", 9300],
    [" 9300x", 9300],
    ["65536", 0],
    ["abc", 9225],
    ["0", 9225],
    [undefined, 9225],
  ])("%s gives %s", async (wanted, port) => {
    expect(await chooseDevToolsPort(wanted, async (candidate) => candidate === 9225)).toBe(port);
  });

  it("is none when all are taken", async () => {
    expect(await chooseDevToolsPort("", async () => false)).toBe(0);
  });
});

describe("further switches", () => {
  it("have a value or not", () => {
    expect(extraSwitches(" --disable-gpu  -- lang=a=b =c ")).toEqual([
      ["disable-gpu"],
      ["lang", "a=b"],
      ["=c"],
    ]);
    expect(extraSwitches(undefined)).toEqual([]);
  });
});
