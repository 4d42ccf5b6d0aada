/*
 * Runs the filter for engine settings on small objects and texts, and compares both what is left
 * and the reason given. A table covers single mistakes, each of which must cost exactly the stated
 * part and be reported once. The other tests cover the opposite risk: valid or unknown settings
 * must come through unchanged, and an edit of a file's text must keep the comments around it.
 * Nothing here notes refused values at run time, so the results don't depend on the order of the
 * tests.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { describeRefusedValue } from "@tidewell/types/refused-settings.ts";
import { expect, it } from "vitest";
import { testHome } from "../../platform/store/store.fixture.ts";
import { acceptedSettings, acceptedText, requireAcceptedText } from "./accepted-settings.ts";

/**
 * Valid as it stands, so in a row that spreads it, the added member is the only mistake.
 */
const model = { name: "Large", limit: { context: 5, output: 5 } };
const local = { type: "local", command: ["node", "server.js"] };

// Each row holds the settings, what must be left, and a part of the reason. How much goes depends
// on the value: `cost: 5` takes the whole model `small` with it, while `cost: null` loses only
// that key.
it.each([
  [
    { provider: { acme: { models: { constructor: model, large: model } } } },
    { provider: { acme: { models: { large: model } } } },
    "provider.acme.models.constructor has a name",
  ],
  [{ agent: { toString: { prompt: "x" } } }, { agent: {} }, "agent.toString has a name"],
  // Only the wrong value is left out.
  [{ model: 5, theme: "dark" }, { theme: "dark" }, "model must be a text"],
  [{ plugin: ["a", 5, "b"] }, { plugin: ["a", "b"] }, "plugin.1 must be a text or a list"],
  [{ plugin: [["a", 5], "b"] }, { plugin: ["b"] }, "plugin.0.1 must be a group of settings in { }"],
  [
    { permission: { edit: "ask", bash: { "rm *": "never" } } },
    { permission: { edit: "ask", bash: {} } },
    'permission.bash.rm * must be "ask" or "allow" or "deny"',
  ],
  // An entry that could do harm by halves is left out whole.
  [
    { provider: { acme: { models: { large: model, small: { ...model, cost: 5 } } } } },
    { provider: { acme: { models: { large: model } } } },
    "provider.acme.models.small.cost must be a group of settings in { }",
  ],
  [
    { provider: { acme: { options: { baseURL: 5 }, models: { large: model } }, other: {} } },
    { provider: { other: {} } },
    "provider.acme.options.baseURL must be a text",
  ],
  [
    { provider: { acme: { models: { large: { ...model, cost: null } } } } },
    { provider: { acme: { models: { large: model } } } },
    "provider.acme.models.large.cost must be",
  ],
  [
    { provider: { acme: { models: { large: model, small: { limit: { context: 5, output: null } } } } } },
    { provider: { acme: { models: { large: model, small: {} } } } },
    "provider.acme.models.small.limit.output must be a number",
  ],
  [
    { agent: { careful: { prompt: "x", permission: { bash: "never" } } } },
    { agent: {} },
    'agent.careful.permission.bash must be "ask" or "allow" or "deny"',
  ],
  // The engine would take these entries for mere switches, which do nothing.
  [
    { mcp: { local, text: { ...local, command: "node", enabled: true } } },
    { mcp: { local } },
    "mcp.text.command must be a list",
  ],
  [{ mcp: { far: { type: "remote", enabled: true } } }, { mcp: {} }, "mcp.far.url is missing"],
  [{ agent: { a: { prompt: "{file:/none/a.txt}" } } }, { agent: {} }, "agent.a.prompt names a file"],
  [{ agent: { a: { prompt: "Say {env:A" } } }, { agent: {} }, 'agent.a.prompt has a "{env:" without its "}"'],
])("leaves out of %j what the engine refuses, and says why", (settings, accepted, reason) => {
  const { settings: left, refused } = acceptedSettings(settings);
  expect(left).toEqual(accepted);
  // The list must have one entry, so a mistake that two checks report would fail here.
  expect(refused.map(describeRefusedValue)).toEqual([expect.stringContaining(reason)]);
});

it("lets through what the engine takes, keys that nobody knows included", () => {
  const { folder } = testHome();
  // The file must exist before the check, which looks for it on the disk. `./a.txt` is found only
  // because `folder` is passed along.
  writeFileSync(join(folder, "a.txt"), "Be careful.");
  const settings = {
    keybinds: 5,
    provider: { acme: { extra: 1, options: { apiKey: "{env:KEY}", other: null } } },
    mcp: { local: { ...local, extra: 1 }, off: { enabled: false } },
    agent: { a: { color: "#00ff00", prompt: "{file:./a.txt}" }, b: { color: "accent", extra: null } },
  };
  expect(acceptedSettings(settings, folder)).toEqual({ settings, refused: [] });
  expect(() => requireAcceptedText(`// Mine\n${JSON.stringify(settings)}\n`, folder)).not.toThrow();
  // `acceptedText` would return such a text unchanged instead of throwing.
  expect(() => requireAcceptedText("{ broken", folder)).toThrow("can't read this text");
});

it("takes nothing else out of a person's file", () => {
  const text = (rest: string) => `{
  // At work
  "agent": {
    // Reads twice
    "careful": { "prompt": "x" }${rest}
  },
  "share": "manual"
}
`;
  // The wrong prompt takes all of `hasty` with it, as agents are left out whole.
  const { text: accepted, refused } = acceptedText(text(',\n    "hasty": { "prompt": 5 }'), "/");
  expect(refused).toHaveLength(1);
  // Taking out the entry may leave one blank line, which the comparison ignores.
  expect(accepted.replace(/\n +\n/, "\n")).toBe(text(""));
});
