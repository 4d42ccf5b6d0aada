/*
 * Checks when the engine's word about an MCP entry still counts. Before each test, a trusted
 * engine process is registered, a server state begun and one connected entry recorded under a
 * faked clock, so most tests change one circumstance and ask for the status again. The last two
 * need no record: they check the limit on a record's age and the bounds on what gets a
 * fingerprint.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { testConfig } from "../../../platform/model/config.fixture.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import {
  engineMcpRegistrationMaxAgeMs,
  inspectEngineMcpRegistration,
  readEngineMcpStanding,
  recordEngineMcpRegistration,
} from "./mcp-evidence.ts";
import { mcpRegistrationFingerprint } from "./mcp-fingerprint.ts";
import {
  beginEngineMcpServerState,
  clearTrustedOpencodeProcess,
  type EngineMcpServerState,
  invalidateEngineMcpServerState,
  invalidateEngineMcpWorkspace,
  registerTrustedOpencodeProcess,
} from "./mcp-state.ts";

const ENGINE = "http://127.0.0.1:4096";
const ENTRY = { type: "remote", url: "http://tools", headers: { authorization: "a" } };

let alive: boolean;
let config: ServerConfig;
let workspace: WorkspaceInfo;
let state: EngineMcpServerState;

beforeEach(() => {
  vi.useFakeTimers();
  alive = true;
  workspace = { id: "one", name: "one", path: "/one", preset: "starter", workspaceType: "local" };
  config = testConfig({ opencodeBaseUrl: ENGINE, workspaces: [workspace] });
  trust("first");
  state = beginEngineMcpServerState(config);
  record();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

/**
 * `isAlive` reads the variable at each call, so a test can end the process later. The slash at the
 * end must not keep the address from matching the config.
 */
function trust(identity: string): void {
  registerTrustedOpencodeProcess(config, { baseUrl: `${ENGINE}/`, identity, isAlive: () => alive });
}

function record(): void {
  const outcome = {
    status: "connected",
    source: "engine_status",
    errorSummary: null,
    failure: null,
  } as const;
  const registration = { name: "tools", mcpConfig: ENTRY, ...outcome };
  // Nothing happens between this reading and the recording. If evidence or identity differed, the
  // outcome would be dropped.
  const standing = readEngineMcpStanding(config, state, workspace);
  recordEngineMcpRegistration(config, state, workspace, standing, registration);
}

const status = (entry: unknown = ENTRY) => inspectEngineMcpRegistration(config, workspace, "tools", entry);

it("answers for the very entry, however its keys are ordered, and for no other", () => {
  const { type, url, headers } = ENTRY;
  expect(status({ headers, url, type })).toBe("connected");
  expect(status({ ...ENTRY, headers: { authorization: "b" } })).toBe("not-recorded");
  expect(status()).toBe("connected");
});

it("survives the same engine registering again, and a late farewell of an earlier one", () => {
  trust("first");
  clearTrustedOpencodeProcess(config, "earlier");
  expect(status()).toBe("connected");
});

it.each<[string, () => void]>([
  ["another engine process, and back", () => ["second", "first"].forEach(trust)],
  [
    "the end of the engine process",
    () => {
      alive = false;
    },
  ],
  ["a farewell of the engine process", () => clearTrustedOpencodeProcess(config, "first")],
  [
    "another engine address, and back",
    () => {
      config.opencodeBaseUrl = "http://127.0.0.1:1";
      // The change is noticed only when the evidence is read. Without this question, the address
      // would be back before anything looked.
      status();
      config.opencodeBaseUrl = ENGINE;
    },
  ],
  ["other credentials", () => Object.assign(config, { opencodeUsername: "u", opencodePassword: "p" })],
  [
    "another folder",
    () => {
      workspace.directory = "/two";
    },
  ],
  ["a rebuilt instance", () => invalidateEngineMcpWorkspace(state, workspace.id)],
  ["the stop of the server", () => invalidateEngineMcpServerState(config, state)],
  ["a new start of the server", () => void beginEngineMcpServerState(config)],
  ["time", () => void vi.advanceTimersByTime(15 * 60_000 + 1)],
  ["a clock set back", () => void vi.setSystemTime(Date.now() - 1)],
])("does not survive %s", (_event, happen) => {
  // Shows that the record stood before the event. An age of exactly 900000 ms still counts, so the
  // time case goes 1 ms beyond, and the clock case gives an age of -1.
  expect(status()).toBe("connected");
  happen();
  expect(status()).toBe("not-recorded");
});

it.each([
  ["100", 100],
  ["0", 900_000],
  ["0.2", 900_000],
  ["abc", 900_000],
  ["3600000", 900_000],
])("lets the environment only shorten its life: %s", (text, expected) => {
  // 0.2 rounds to 0, which falls back to the full 15 minutes, and an hour is cut down to them.
  vi.stubEnv("TIDEWELL_MCP_REGISTRATION_MAX_AGE_MS", text);
  expect(engineMcpRegistrationMaxAgeMs()).toBe(expected);
});

it("takes the fingerprint of bounded trees only", () => {
  const nested = (depth: number): unknown => (depth === 0 ? 1 : { inner: nested(depth - 1) });
  const shared = {};
  expect(mcpRegistrationFingerprint(nested(32))).not.toBeNull();
  expect(mcpRegistrationFingerprint(new Array(9_999).fill(0))).not.toBeNull();
  // Each value is just past a limit: a leaf at depth 33, 10000 items plus their array, and one
  // object met twice, which is refused even without a cycle.
  for (const refused of [nested(33), new Array(10_000).fill(0), [shared, shared]]) {
    expect(mcpRegistrationFingerprint(refused)).toBeNull();
  }
});
