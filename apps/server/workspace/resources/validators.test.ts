/*
 * Runs the validators over tables of inputs that they must accept or refuse. Name and spec checks
 * are matched by error code and config checks by message, so an input refused for the wrong reason
 * fails the test too. The cases are plain values and need no files or setup.
 */
import { expect, it } from "vitest";
import {
  sanitizeCommandName,
  validateCommandName,
  validateDescription,
  validateMcpConfig,
  validateMcpName,
  validatePluginSpec,
  validateSkillName,
  validateUserMcpName,
} from "./validators.ts";

// validateUserMcpName has two rows because it can throw two codes: "-tidewell-cloud" fails on its
// form before anyone asks whether it is reserved. The lengths 64 and 65, and 1024 and 1025, sit on
// both sides of a limit.
it.each([
  [
    validateSkillName,
    ["my-skill", "skill123", "a", "a".repeat(64)],
    "invalid_skill_name",
    ["", "MySkill", "my_skill", "a".repeat(65), "-a", "a-", "a--b", "a\n"],
  ],
  [validateDescription, ["a".repeat(1024)], "invalid_description", ["", "a".repeat(1025)]],
  [validatePluginSpec, ["x"], "invalid_plugin_spec", ["", "   "]],
  [
    validateCommandName,
    ["deploy", "-cmd", "a_b", "Cmd1"],
    "invalid_command_name",
    ["", "a/b", "a\\b", "a.b", "a b", "a\n"],
  ],
  [validateMcpName, ["my-server", "tidewell-cloud"], "invalid_mcp_name", ["", "-bad", "a.b", "a b"]],
  [
    validateUserMcpName,
    ["bigquery", "tidewell-cloud-2", "tidewell-connect"],
    "reserved_mcp_name",
    ["TIDEWELL-cloud", "tidewell-connect-1", "tidewell-direct-x"],
  ],
  [validateUserMcpName, [], "invalid_mcp_name", ["-tidewell-cloud"]],
] as const)("%o accepts and refuses names", (validate, accepted, code, refused) => {
  for (const value of accepted) expect(() => validate(value)).not.toThrow();
  for (const value of refused)
    expect(() => validate(value), value).toThrow(expect.objectContaining({ code }));
});

it("a command name loses its slashes", () => {
  // Trimming comes before the slashes go, so the space in "/ a" survives and is left for
  // validateCommandName to refuse.
  expect(["  hello ", "///deploy", "/ a"].map(sanitizeCommandName)).toEqual(["hello", "deploy", " a"]);
});

// An undefined message marks a config that must pass. The row with `command: 5` shows that a
// remote entry's command isn't looked at.
it.each([
  [{ type: "remote", url: "https://a.example" }, undefined],
  [{ type: "remote", url: "HTTP://127.0.0.1:3000/mcp", command: 5 }, undefined],
  [{ type: "local", command: ["npx", "server"] }, undefined],
  [{ type: "unknown" }, "MCP config type must be local or remote"],
  [{ type: "local", command: [] }, "Local MCP requires command array"],
  [{ type: "local", command: ["npx", " "] }, "Local MCP requires command array"],
  [{ type: "remote", url: "  " }, "Remote MCP requires url"],
  [{ type: "remote", url: "https://a.example " }, "Remote MCP url must not include surrounding whitespace"],
  [{ type: "remote", url: "https:a.example" }, "Remote MCP url must start with http(s)://"],
  [{ type: "remote", url: "file:///etc" }, "Remote MCP url must start with http(s)://"],
  [{ type: "remote", url: "http://" }, "Remote MCP requires a valid url"],
])("the MCP configuration %j: %s", (config, message) => {
  if (!message) expect(() => validateMcpConfig(config)).not.toThrow();
  else expect(() => validateMcpConfig(config)).toThrow(message);
});
