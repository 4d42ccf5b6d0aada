/*
 * Covers how the port's text is read, which browser profile receives the resulting switch, and how
 * a text of further switches is split.
 */
import { describe, expect, it } from "vitest";
import { devToolsPort, extraSwitches } from "./devtools-port.ts";
import { resolveIdentity } from "./identity.ts";
import { readInstallation } from "./installation.ts";
import { prepareShell } from "./prepare-shell.ts";

describe("the DevTools port", () => {
  // Parsing stops at the first character that is no digit, so " 9300x" passes. 65536 is one above
  // the highest port.
  it.each([
    ["9300", 9300],
    [" 9300x", 9300],
    ["65536", 0],
    ["abc", 0],
    ["-1", 0],
    ["0", 0],
    [undefined, 0],
  ])("%s gives %s", (wanted, port) => {
    expect(devToolsPort(wanted)).toBe(port);
  });

  it.each([
    ["9300", "9300"],
    [undefined, undefined],
  ])("of the variable %s is open for the built-in browser alone, never for the window", (wanted, port) => {
    const env: NodeJS.ProcessEnv = { TIDEWELL_DESKTOP_REMOTE_DEBUG_PORT: wanted };
    const installation = readInstallation();
    const app = prepareShell(installation, resolveIdentity(installation, null, env), env);
    expect(app.switchesFor("persist:tidewell-browser").get("remote-debugging-port")).toBe(port);
    expect(app.switchesFor("app").has("remote-debugging-port")).toBe(false);
    // The settled port is written back to the environment, where an unset variable becomes "0".
    expect(env.TIDEWELL_DESKTOP_REMOTE_DEBUG_PORT).toBe(port ?? "0");
  });
});

describe("further switches", () => {
  it("have a value or not", () => {
    // The lone "--" shrinks to nothing and is dropped. Only the first equals sign splits, and not
    // at position 0, so "=c" stays whole as a name.
    expect(extraSwitches(" --disable-gpu  -- lang=a=b =c ")).toEqual([
      ["disable-gpu"],
      ["lang", "a=b"],
      ["=c"],
    ]);
    expect(extraSwitches(undefined)).toEqual([]);
  });
});
