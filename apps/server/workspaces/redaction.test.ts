import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, it } from "vitest";
import { resolveServerConfig } from "../core/config.ts";
import {
  readManagedRuntimeConfigDebug,
  redactManagedRuntimeConfigContent,
  redactManagedRuntimeValue,
  runtimeConfigKeys,
} from "./redaction.ts";

it("hides credentials wherever they stand and keeps the rest", () => {
  const config = {
    model: "maker/model",
    mcp: {
      "github-token": {
        type: "local",
        command: [
          "npx",
          "--api-key",
          "SECRET",
          "--token=SECRET",
          "-e",
          "GITHUB_TOKEN=SECRET",
          "X-Api-Key: SECRET",
        ],
        environment: { ANY: "SECRET", PORT: 3000 },
      },
      remote: {
        url: "https://me:SECRET@host.example/mcp?plan=free&api_key=SECRET",
        headers: { "X-Any": "SECRET", nested: { deep: ["SECRET"] } },
        oauth: { clientId: "id", clientSecret: "SECRET" },
      },
    },
    provider: { maker: { options: { apiKey: "SECRET", baseURL: "http://a", headers: { x: "SECRET" } } } },
    permission: { bash: { "print token": "ask" } },
    note: "send Bearer SECRET with it",
  };
  const shown = redactManagedRuntimeValue(config);
  expect(JSON.stringify(shown)).not.toContain("SECRET");
  expect(shown).toMatchObject({
    model: "maker/model",
    mcp: {
      "github-token": { type: "local", environment: { PORT: 3000 } },
      remote: {
        url: "https://[redacted]@host.example/mcp?plan=free&api_key=[redacted]",
        oauth: { clientId: "id" },
      },
    },
    provider: { maker: { options: { baseURL: "http://a" } } },
    permission: { bash: { "print token": "ask" } },
    note: "send Bearer [redacted] with it",
  });
});

it("keeps keys that an object would swallow", () => {
  const text = '{"__proto__":{"password":"SECRET","name":"a"},"constructor":"b"}';
  expect(JSON.parse(redactManagedRuntimeConfigContent(text))).toEqual(
    JSON.parse(text.replace("SECRET", "[redacted]")),
  );
  expect(redactManagedRuntimeConfigContent(text)).toContain('"__proto__"');
});

it("shows a file with comments without them", () => {
  const text = '{\n  // "apiKey": SECRET\n  "a": 1, /* token SECRET */ "password": "SECRET",\n}';
  expect(JSON.parse(redactManagedRuntimeConfigContent(text))).toEqual({ a: 1, password: "[redacted]" });
});

it.each([
  ["plain Bearer SECRET text", "plain Bearer [redacted] text"],
  ['{"a" : "SECRET", "b": ["SECRET\\"SECRET"]', '{"a" : [redacted], "b": [[redacted]]'],
  ['{"a": SECRET", "b": "SECRET" // old: SECRET\n}', '{"a": [redacted], "b": [redacted]\n}'],
  ["// SECRET", "[redacted]"],
  ["{ apiKey: SECRET, /* SECRET */ }", "{ [redacted], [redacted] }"],
])("hides the values of a text that does not parse: %s", (text, shown) => {
  expect(redactManagedRuntimeConfigContent(text)).toBe(shown);
});

it("lists the settings that a runtime configuration holds", () => {
  expect(runtimeConfigKeys({ permission: { bash: "ask" }, plugin: [], mcp: {} })).toEqual([]);
  const row = { provider: { a: 1 }, permission: { external_directory: { "/a/*": "allow" } }, plugin: ["a"] };
  expect(runtimeConfigKeys(row)).toEqual(["plugin", "permission", "provider"]);
});

it("shows the engine's configuration file once there is one", async () => {
  const folder = mkdtempSync(join(tmpdir(), "tidewell-redaction-"));
  try {
    const config = await resolveServerConfig({ workspaces: [], configPath: join(folder, "server.json") });
    const missing = await readManagedRuntimeConfigDebug(config);
    expect(missing).toMatchObject({ managedFileRebuiltAt: null, managedFileContentRedacted: null });
    mkdirSync(dirname(missing.managedFilePath), { recursive: true });
    writeFileSync(missing.managedFilePath, '{"apiKey":"SECRET"}');
    expect(await readManagedRuntimeConfigDebug(config)).toEqual({
      managedFilePath: missing.managedFilePath,
      managedFileRebuiltAt: expect.any(Number),
      managedFileContentRedacted: '{\n  "apiKey": "[redacted]"\n}',
    });
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
});
