/*
 * Checks what the logger sends to its two outputs, the line writer and the file sink, and what is
 * blanked on the way. In recordingLogger, arrays collect both outputs, so a test can log first and
 * then compare the lines with the records parsed from the file entries. Other tests pass a writer
 * that records or throws, with null for the file. The last one bundles the logger into a child
 * process, whose standard output can be full without harm to the test runner.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, openSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "esbuild";
import { expect, test } from "vitest";
import { agentToken } from "../model/agent-token.ts";
import { testConfig } from "../model/config.fixture.ts";
import type { ServerConfig, WorkspaceInfo } from "../model/types.ts";
import { createServerLogger, logRequest } from "./logger.ts";
import { redactLogAttributes } from "./redaction.ts";

const workspace: WorkspaceInfo = {
  id: "w",
  name: "w",
  path: "/w",
  preset: "starter",
  workspaceType: "remote",
  opencodePassword: "workspace-secret",
};

function config(overrides: Partial<ServerConfig> = {}): ServerConfig {
  // The client token is the start of the host token. Replacing the short one first would turn
  // "secret-of-the-host" into "<redacted>-of-the-host", so these values reveal a wrong order.
  const secrets = { token: "secret", hostToken: "secret-of-the-host" };
  return testConfig({ ...secrets, workspaces: [workspace], ...overrides });
}

/**
 * Passes both outputs, so neither the real standard output nor the default file sink is used. The
 * arrays returned are the ones that the logger goes on filling.
 */
function recordingLogger(settings = config()) {
  const lines: string[] = [];
  const file: string[] = [];
  const sink = { path: "", write: (line: string) => void file.push(line), close() {} };
  return { logger: createServerLogger(settings, (line) => void lines.push(line), sink), lines, file };
}

test("credential-looking keys are blanked at any depth, other values stay", () => {
  // A credential's key blanks its value whole, so the object under password is not searched. The
  // null under auth.token is kept, and failure is cleaned by the form of its text, as its key
  // names no credential.
  const attributes = {
    Authorization: "Bearer x",
    "mcp.headers.authorization": "x",
    apiKey: "x",
    api_key: "x",
    "connect.token": "x",
    nested: [{ password: { a: 1 }, name: "n" }],
    failure: "https://me:pw@a.example refused Bearer abc",
    "engine.rollover.reason": "config",
    "auth.token": null,
    "process.pid": 7,
  };
  const blank = "<redacted>";
  expect(redactLogAttributes(attributes)).toEqual({
    ...attributes,
    Authorization: blank,
    "mcp.headers.authorization": blank,
    apiKey: blank,
    api_key: blank,
    "connect.token": blank,
    nested: [{ password: blank, name: "n" }],
    failure: "https://[REDACTED]@a.example refused Bearer [REDACTED]",
  });
  expect(attributes.apiKey).toBe("x");
});

test("the file gets the whole record without known secrets, standard output the message as it is", () => {
  const settings = config();
  const { logger, lines, file } = recordingLogger(settings);
  // Set after the logger was made. It is blanked below only if the secrets are read anew for each
  // record.
  settings.opencodePassword = "engine-secret-set-later";
  const message = "Token secret, host secret-of-the-host";
  logger.log("warn", message, {
    Authorization: "Bearer abc",
    nested: { texts: ["engine-secret-set-later", "workspace-secret", agentToken(settings)] },
  });
  expect(lines).toEqual([message]);
  const record = JSON.parse(file[0] ?? "");
  expect(record).toMatchObject({
    timeUnixNano: expect.stringMatching(/^\d+000000$/),
    severityText: "WARN",
    severityNumber: 13,
    // The longer secret contains the shorter one. No part of it stays readable.
    body: "Token <redacted>, host <redacted>",
    attributes: {
      "process.pid": process.pid,
      Authorization: "<redacted>",
      nested: { texts: ["<redacted>", "<redacted>", "<redacted>"] },
    },
    resource: { "service.name": "tidewell-server" },
  });
  expect(record.attributes["run.id"]).toBe(record.resource["service.instance.id"]);
});

test("with the json format standard output gets the record, its credentials blanked by key", () => {
  const lines: string[] = [];
  const logger = createServerLogger(config({ logFormat: "json" }), (line) => void lines.push(line), null);
  logger.log("info", "hello", { token: "abc" });
  expect(JSON.parse(lines[0] ?? "")).toMatchObject({ body: "hello", attributes: { token: "<redacted>" } });
});

test("output that is gone ends a logger's lines, not the work; other failures are told", () => {
  const failing = (code: string) => {
    let calls = 0;
    const logger = createServerLogger(
      config(),
      () => {
        calls++;
        throw Object.assign(new Error("write failed"), { code });
      },
      null,
    );
    return { log: () => logger.log("info", "x"), calls: () => calls };
  };
  const broken = failing("EPIPE");
  broken.log();
  broken.log();
  // The first EPIPE switches this logger's lines off, so the second call returns before it reaches
  // the writer: one call, not two.
  expect(broken.calls()).toBe(1);
  // EINVAL is not among the codes of an unavailable output, so the caller of log gets the error.
  expect(failing("EINVAL").log).toThrow("write failed");
});

test("a request is one line, with its level by status and its details in order", () => {
  const { logger, lines, file } = recordingLogger();
  // The query holds a token and must not show up in the expected lines, which carry the path
  // alone.
  const request = new Request("http://127.0.0.1:1/w/a/opencode/session?token=x", { method: "POST" });
  const common = { logger, request, durationMs: 41, authMode: "client" };
  logRequest({ ...common, response: new Response(null, { status: 201 }) });
  logRequest({ ...common, response: new Response(null, { status: 404 }), error: "Gone", errorCode: "gone" });
  const proxied = { proxyService: "opencode", proxyBaseUrl: "http://127.0.0.1:2" };
  logRequest({ ...common, ...proxied, response: new Response(null, { status: 503 }) });
  expect(lines).toEqual([
    "POST /w/a/opencode/session 201 41ms",
    "POST /w/a/opencode/session 404 41ms",
    "POST /w/a/opencode/session 503 41ms (opencode)",
  ]);
  const records = file.map((line) => JSON.parse(line));
  expect(records.map((record) => record.severityText)).toEqual(["INFO", "WARN", "ERROR"]);
  // Key order is compared too. The logger puts its own two keys before those of the request, and
  // absent details leave no key behind.
  const base = ["run.id", "process.pid", "method", "path", "status", "durationMs", "auth"];
  expect(records.map((record) => Object.keys(record.attributes))).toEqual([
    base,
    [...base, "error", "error.code"],
    [...base, "proxy.base_url", "proxy.service"],
  ]);
});

// Runs on Linux alone, as it needs /dev/full, a device that fails each write with ENOSPC.
test.runIf(process.platform === "linux")("a full standard output does not stop the process", async () => {
  const folder = mkdtempSync(join(tmpdir(), "logger-"));
  try {
    const program = join(folder, "program.mjs");
    // The pause before "two" lets the error of the first write arrive. Exit code 7 comes from the
    // last timer, while an uncaught error would end the process with 1.
    const contents = `
      import { createServerLogger } from "./logger.ts";
      const logger = createServerLogger({ token: "", hostToken: "", workspaces: [], logFormat: "pretty" });
      logger.log("info", "one");
      setTimeout(() => logger.log("info", "two"), 20);
      setTimeout(() => process.exit(7), 40);`;
    const stdin = { contents, resolveDir: import.meta.dirname, loader: "ts" } as const;
    await build({ stdin, outfile: program, bundle: true, platform: "node", format: "esm" });
    const log = join(folder, "server.log");
    const child = spawn(process.execPath, [program], {
      stdio: ["ignore", openSync("/dev/full", "w"), "inherit"],
      env: { ...process.env, TIDEWELL_SERVER_LOG_FILE: log },
    });
    expect(await once(child, "exit")).toEqual([7, null]);
    // Both records are in the file, because the logger writes there before it tries standard
    // output.
    expect(readFileSync(log, "utf8").trim().split("\n")).toHaveLength(2);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
