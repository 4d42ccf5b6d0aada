import { expect, it } from "vitest";
import { redactManagedRuntimeConfigContent, redactManagedRuntimeValue } from "./redaction.ts";
import { detectSensitiveStringSignals } from "./secret-signals.ts";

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
          "--env",
          "ANY=SECRET=",
          "--env=ANY=a=SECRET",
          "-eANY=SECRET",
          "WIKI_KEY=a SECRET",
          "npx --token=SECRET a; export WIKI_KEY=$(echo SECRET)",
          "--port=8080",
          "X-Api-Key: SECRET",
        ],
        environment: { ANY: "SECRET", PORT: 3000 },
      },
      remote: {
        url: "https://me:SECRET@host.example/mcp?plan=free&api_key=SECRET&key=SECRET",
        headers: { "X-Any": "SECRET", nested: { deep: ["SECRET"] } },
        oauth: { clientId: "id", clientSecret: "SECRET" },
      },
      known: { url: "https://mcp-2.host.example/api/v1/s/SECRETmMzQ1LTY3ODk/mcp" },
      bridge: { command: ["npx", "mcp-remote", "https://host.example/SECRETmMzQ1LTY3ODk"] },
      gateway: { url: "http://127.0.0.1:4000/mcp/managed/ws_f4df523b433e/notes" },
      harmless: { url: "https://host.example/google-workspace-2024/%E6%9D%B1%E4%BA%AC/m365-mcp-server" },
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
      "github-token": {
        type: "local",
        command: expect.arrayContaining(["WIKI_KEY=[redacted]", "--port=8080"]),
        environment: { PORT: 3000 },
      },
      remote: {
        url: "https://[redacted]@host.example/mcp?plan=free&api_key=[redacted]&key=[redacted]",
        oauth: { clientId: "id" },
      },
      known: { url: "https://mcp-2.host.example/api/v1/s/[redacted]/mcp" },
      bridge: { command: ["npx", "mcp-remote", "https://host.example/[redacted]"] },
      gateway: config.mcp.gateway,
      harmless: config.mcp.harmless,
    },
    provider: { maker: { options: { baseURL: "http://a" } } },
    permission: { bash: { "print token": "ask" } },
    note: "send Bearer [redacted] with it",
  });
});

it('keeps a member called "__proto__"', () => {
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

it.each([
  ["a service's key", "run ghp_0123456789abcdef now", "run [redacted] now"],
  [
    "a key in an address",
    "see https://a.example/x?api_key=SECRET&b=1",
    "see https://a.example/x?api_key=[redacted]&b=1",
  ],
  ["a login in an address", "postgres://me:SECRET@db/x", "postgres://[redacted]@db/x"],
  [
    "lines of an environment file",
    'PORT=1\nDB_PASSWORD=a&b\'c\nexport X_TOKEN="a b"',
    "PORT=1\nDB_PASSWORD=[redacted]\nexport X_TOKEN=[redacted]",
  ],
  [
    "a key block",
    "-----BEGIN RSA PRIVATE KEY-----\nSECRET\n-----END RSA PRIVATE KEY-----\nend",
    "[redacted]\nend",
  ],
  ["a key block without an end", "a -----BEGIN PRIVATE KEY-----\nSECRET", "a [redacted]"],
])("%s is hidden in views and stops an export", (_name, text, shown) => {
  expect(redactManagedRuntimeValue(text)).toBe(shown);
  expect(detectSensitiveStringSignals(text)).not.toEqual([]);
});
