// Sets up a server's records for tests, with an engine that keeps MCP clients as the real one does.
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { onTestFinished } from "vitest";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { writeRuntimeOpencodeConfig } from "../../../platform/store/engine-config.ts";
import { testHome } from "../../../platform/store/store.fixture.ts";
import { FakeEngine, sendJson } from "../../proxy/proxy.fixture.ts";
import {
  beginEngineMcpServerState,
  invalidateEngineMcpServerState,
  registerTrustedOpencodeProcess,
} from "./mcp-state.ts";

/**
 * What a test can steer and observe. `clients` and `sessions` are the very maps that the engine's
 * handlers read, so a change to them shows in the next answer.
 */
export interface McpTestServer {
  config: ServerConfig;
  workspace: WorkspaceInfo;
  engine: FakeEngine;
  /** The engine's answers about its clients, by name. A registration sets the status to connected. */
  clients: Map<string, JsonRecord>;
  /** The states of the engine's sessions, by id. */
  sessions: Map<string, JsonRecord>;
  state: ReturnType<typeof beginEngineMcpServerState>;
  /** Sets how the engine answers registrations. `{}` says nothing of the entry. */
  answerRegistrations(answer: (name: string) => { status?: number; entry?: JsonRecord }): void;
  /**
   * Only stores the entries. The engine learns of them through a later sync or turn.
   */
  setEntries(entries: JsonRecord): Promise<unknown>;
  /** The names registered so far, in order. */
  posted(): string[];
}

/**
 * Call it within a running test, because the cleanup is registered with onTestFinished.
 */
export async function startMcpTestServer(): Promise<McpTestServer> {
  const { config, folder } = testHome();
  const engine = await FakeEngine.start();
  onTestFinished(engine.close);
  const workspace = testWorkspace(folder, "one");
  Object.assign(config, {
    workspaces: [workspace],
    authorizedRoots: [folder],
    opencodeBaseUrl: engine.url,
    opencodeUsername: engine.username,
    opencodePassword: engine.password,
  });
  const clients = new Map<string, JsonRecord>();
  const sessions = new Map<string, JsonRecord>();
  // Read anew at each registration, so answerRegistrations affects those that come later.
  let answer: Parameters<McpTestServer["answerRegistrations"]>[0] = () => ({
    entry: { status: "connected" },
  });

  engine.on.set("/session/status", (_request, response) => sendJson(response, Object.fromEntries(sessions)));
  // Disposing of the instance loses its clients, so entries have to be registered again.
  engine.on.set("/instance/dispose", (_request, response) => {
    clients.clear();
    sendJson(response, true);
  });
  // GET lists the clients, and any other method counts as a registration. An entry that is
  // switched off becomes disabled without asking `answer`.
  engine.on.set("/mcp", ({ method, body }, response) => {
    if (method === "GET") return sendJson(response, Object.fromEntries(clients));
    const { name, config: mcpConfig } = JSON.parse(body);
    const { status, entry } = mcpConfig.enabled === false ? { entry: { status: "disabled" } } : answer(name);
    // Without an entry, an earlier client of that name stays and the body is `{}`, from which the
    // caller reads a null status.
    if (entry) clients.set(name, entry);
    sendJson(response, entry ? Object.fromEntries([[name, entry]]) : {}, status);
  });

  registerTrustedOpencodeProcess(config, { baseUrl: engine.url, identity: "first", isAlive: engine.isAlive });
  const state = beginEngineMcpServerState(config);
  onTestFinished(() => invalidateEngineMcpServerState(config, state));
  return {
    config,
    workspace,
    engine,
    clients,
    sessions,
    state,
    // Replaces the variable that the "/mcp" handler closes over, so the handler itself needn't be
    // set again.
    answerRegistrations: (next) => {
      answer = next;
    },
    setEntries: (mcp) => writeRuntimeOpencodeConfig(config, workspace.id, () => ({ mcp })),
    // Leaves out the GET requests to the same path, which carry no name. A name that was sent
    // twice appears twice.
    posted: () =>
      engine
        .seen("/mcp")
        .filter(({ method }) => method === "POST")
        .map(({ body }) => JSON.parse(body).name),
  };
}

/**
 * Creates the folder on disk, and doesn't fail if it exists. The type "local" matters, as a turn
 * in a "remote" workspace doesn't wait for MCP servers.
 */
export function testWorkspace(folder: string, id: string): WorkspaceInfo {
  const path = join(folder, id);
  mkdirSync(path, { recursive: true });
  return { id, name: id, path, preset: "starter", workspaceType: "local" };
}
