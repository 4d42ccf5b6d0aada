import { describe, expect, test } from "vitest";
import { processorTime } from "../../../../tests/support/processor-time.ts";
import {
  detectSensitiveKeySignals,
  detectSensitiveStringSignals,
} from "../../platform/redaction/secret-signals.ts";
import {
  collectWorkspaceExportWarnings,
  holdsKey,
  sanitizeTidewellTemplateConfig,
  stripSensitiveWorkspaceExportData,
} from "./export-safety.ts";

const MIXED = "Abcdefgh12345678";

describe("member names", () => {
  test.each([
    ["apiKey", 1, ["apiKey"]],
    ["x-api-key", null, ["apiKey"]],
    ["MY_API_KEY", "", ["apiKey"]],
    ["publicKey", "", []],
    ["public_private_key", "", []],
    ["privateKey", "", ["privateKey"]],
    ["Authorization", "", ["Bearer"]],
    ["refresh_token", "", ["token"]],
    ["client_secret", "", ["secret"]],
    ["passwd", "", ["password"]],
    ["awsCredentials", "", ["credentials"]],
    ["key", { a: 1 }, []],
    ["key", MIXED.slice(1), []],
    ["key", MIXED, ["key"]],
    ["key", "0123456789abcdef".repeat(2), ["key"]],
    ["key", `${MIXED};<`, []],
    ["--", "", []],
  ])("%s with %j raises %j", (key, value, signals) => {
    expect(detectSensitiveKeySignals(key, value)).toEqual(signals);
  });
});

describe("texts", () => {
  test.each([
    ["Authorization: Bearer abc.def==", ["Bearer"]],
    ["bearer abc", []],
    [`https://host.example/${"a".repeat(12)}`, ["long URL"]],
    [`https://host.example/${"a".repeat(11)}`, []],
    ["tokens secrets passwords my_api_key", []],
    ["access-token auth_token", ["token"]],
    ["ghp_abcdefgh", ["token"]],
    ["xoxb-1234567", ["token"]],
    ["xoxb-123456", []],
    ["AKIAABCDEFGH", ["token"]],
    ["SK-abcdefghijk", []],
    ["see eyJhbGci.eyJzdWIi.c2ln, there", ["JWT"]],
    ["x-eyJhbGci.a.b", ["JWT"]],
    ["aeyJhbGci.a.b", []],
    ["eyJhbGci.only-one", []],
    ["eyJhbGci.a.--", []],
    [`const key = "${MIXED}"`, ["key"]],
    [`{'key' : \`${MIXED}\`}`, ["key"]],
    [`key: 'not a secret, key: '${MIXED}'`, ["secret", "key"]],
    [`key = "Abcdefgh 12345678"`, []],
    [`monkey = "${MIXED}"`, []],
  ])("%s raises %j", (text, signals) => {
    expect(detectSensitiveStringSignals(` ${text}\n`)).toEqual(signals);
  });

  // For these texts, a pattern that starts over at each near-match would need minutes. One that remembers every step
  // would exhaust the stack.
  test.each([
    ["headers without a payload", "eyJa-"],
    ["headers in dots and hyphens", "eyJ.-"],
    ["token prefixes", "sk--\n"],
    ["hyphens after a prefix", "-", "sk"],
    ["blanks after a bearer", " ", "Bearer", "!"],
    ["blanks after a key", " ", "key", "!"],
    ["open quotes", `key="`],
    ["an endless value", "a", `key="`],
    ["quoted keys", `"key":`],
    ["half words", "client_api_access_"],
  ])("megabytes of %s are scanned at once", async (_name, piece, before = "", after = "") => {
    const text = before + piece.repeat(8_000_000 / piece.length) + after;
    expect(await processorTime(() => detectSensitiveStringSignals(text))).toBeLessThan(10_000);
  });
});

test("warnings name the section or file and at most four signals", () => {
  const warnings = collectWorkspaceExportWarnings({
    opencode: {
      model: "a/b",
      mcp: { docs: { headers: { Authorization: "x" } } },
      agent: { a: { prompt: "the password" } },
      someThing_else: ["apikey token secret password credentials"],
      constructor: { token: 1 },
    },
    files: [
      { path: " .opencode/tools/a.ts ", content: "password" },
      { path: ".opencode/agents/a.md", content: "password" },
      { path: "", content: "password" },
    ],
  });
  expect(warnings).toEqual([
    { id: "mcp-config", label: "MCP servers", detail: "Contains secret-like MCP config: Bearer." },
    { id: "config-agent", label: "Agent", detail: "Contains secret-like agent config: password." },
    {
      id: "config-someThing_else",
      label: "Some Thing else",
      detail: "Contains secret-like someThing_else config: apiKey, token, secret, password, ....",
    },
    {
      id: "config-constructor",
      label: "Constructor",
      detail: "Contains secret-like constructor config: token.",
    },
    {
      id: "portable-file:.opencode/tools/a.ts",
      label: ".opencode/tools/a.ts",
      detail: "Contains secret-like file content: password.",
    },
  ]);
});

test("stripping drops flagged content and what it leaves empty, in a copy", () => {
  const input = {
    opencode: {
      model: "a/b",
      mcp: {
        gone: { headers: { Authorization: "x" } },
        local: { type: "local", command: ["run", "--token", "hunter2", "--token", "-v"] },
        remote: { url: "https://mcp.example/a-rather-long-path", enabled: true },
      },
      provider: { p: { options: { apiKey: { env: "X" } } } },
    },
    files: [
      { path: ".opencode/plugins/bad.js", content: "password", size: 8 },
      { path: ".opencode/plugins/good.js", content: "fine", size: 4 },
      { path: ".opencode/agents/a.md", content: "password", size: 8 },
    ],
  };
  const before = structuredClone(input);
  expect(stripSensitiveWorkspaceExportData(input)).toEqual({
    opencode: {
      model: "a/b",
      mcp: { local: { type: "local", command: ["run", "-v"] }, remote: { enabled: true } },
    },
    files: input.files.slice(1),
  });
  expect(input).toEqual(before);
  expect(stripSensitiveWorkspaceExportData({ opencode: [] })).toEqual({ opencode: {}, files: [] });
});

describe("a text for the agent", () => {
  test.each([
    'curl -H "Authorization: Bearer 9f8a7b6c-5d4e3f2a1b" https://a.example',
    "curl -H 'X-Api-Key: 9f8a7b6c5d4e3f2a1b0c' https://a.example",
    "Run `export API_TOKEN=9f8a7b6c5d4e3f2a1b0c`.",
    "AWS_SECRET_ACCESS_KEY=wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY",
    "deploy --token 9f8a7b6c5d4e3f2a1b0c",
    '{ "apiKey": "9f8a7b6c5d4e3f2a1b0c" }',
    'api_key = "9f8a7b6c5d4e3f2a1b0c"',
    "API key: 9f8a7b6c5d4e3f2a1b0c",
    "API key: `9f8a7b6c5d4e3f2a1b0c`",
    "**Secret key**: `9f8a7b6c5d4e3f2a1b0c`",
    "**API key:** 9f8a7b6c5d4e3f2a1b0c",
    "- **Token**: `9f8a7b6c5d4e3f2a1b0c`",
    "| Token | 9f8a7b6c5d4e3f2a1b0c |",
    "curl -u admin:9f8a7b6c5d4e3f2a1b0c https://a.example",
    "export HF_TOKEN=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",
    "git clone https://me:9f8a7b6c5d4e3f2a@git.example/x",
    "Use sk-proj-9f8a7b6c5d4e3f2a1b0c for this",
    "-----BEGIN PRIVATE KEY-----\nMIIEvQIBADANBgkqhkiG9w0BAQEF\n-----END PRIVATE KEY-----",
  ])("stays behind with its key: %s", (text) => {
    expect(holdsKey(`# Deploy\n\n${text}\n`)).toBe(true);
  });

  test.each([
    "Ask for the password, and never store the API key. A token is a secret.",
    "GITHUB_TOKEN=<your token> ANTHROPIC_API_KEY=sk-ant-api03-... OPENAI_API_KEY=YOUR_OPENAI_API_KEY_HERE",
    'curl -H "Authorization: Bearer $SERVICE_TOKEN_2" "https://a.example?api_key=YOUR_API_KEY_HERE"',
    "git clone https://oauth2:$GITLAB_TOKEN_2@git.example/x; git clone https://oauth2:YOUR_ACCESS_TOKEN@b.example",
    "API_TOKEN={{ secrets.API_TOKEN_V2 }} DB_PASSWORD=$(cat secrets/database2.txt)",
    "GOOGLE_APPLICATION_CREDENTIALS=/home/me/keys/project-1a2b3c.json max_tokens: 8192",
    "uses: actions/checkout@8f4b7f84864484a7bf31766abe9204da3cbe65b3",
    "The secrets src/modules/auth2/index.ts reads. Basic authentication-v2-flow. version: 2024-11-05T12:00:00Z",
    "token = process.env.GITHUB_TOKEN_V2_PROD; password = base64.b64decode(text)",
    "The token `MultiplexedSessionPrecommitToken`, the secret `registry-credentials-v2`, | Token | `src/auth2.ts` |",
    '**API key:** https://a.example/v2beta/keys/9f8a7b6c5d4e "integrity": "sha512-9f8a7b6c5d4e3f2a1b0c"',
    "Look for `-----BEGIN PRIVATE KEY-----` in the changes, and for keys such as `ghp_xxxxxxxxxxxxxxxxxxxx`.",
  ])("goes along if it only speaks of one: %s", (text) => {
    expect(holdsKey(text)).toBe(false);
  });

  test.each([
    ["bearers", "bearer "],
    ["blanks", " ", "api key:"],
    ["quotes and colons", `": "`],
    ["an endless value", "a", "token="],
    ["an endless key", "a1", "token=/"],
    ["dots", ".", "token=a1"],
    ["signs of Markdown", "`| **"],
    ["logins for curl", " -u a1"],
    ["logins without an end", "://a1"],
    ["open key blocks", "-----BEGIN PRIVATE KEY-----"],
  ])("is searched at once, if it has megabytes of %s", async (_name, piece, before = "") => {
    const text = before + piece.repeat(8_000_000 / piece.length);
    expect(await processorTime(() => holdsKey(text))).toBeLessThan(10_000);
  });
});

test.each([
  [undefined, {}],
  [{ version: 1 }, { version: 1 }],
  [{ blueprint: { a: 1, materialized: { sessions: ["s"] } } }, { blueprint: { a: 1 } }],
  [{ blueprint: { materialized: { sessions: ["s"], b: 2 } } }, { blueprint: { materialized: { b: 2 } } }],
  [{ blueprint: "text" }, { blueprint: "text" }],
])("the template of %j is %j", (config, template) => {
  expect(sanitizeTidewellTemplateConfig(config)).toEqual(template);
});
