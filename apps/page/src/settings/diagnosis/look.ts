// Finds out what keeps the agent of a workspace from its work. Looks at the server's report, the MCP servers, the
// models, and the person's sign-in to an organisation.

import { brokenTool } from "../../model/failure-words.ts";
import { isReal, readUsableProviders, USABLE_PROVIDERS } from "../../server/providers.ts";
import { Refusal, SETTINGS_REFUSED } from "../../server/request.ts";
import type { SettingsClient } from "../../server/settings-client.ts";
import type { Failure } from "../../server/shapes.ts";
import { list, record, text } from "../../server/values.ts";
import { type OrganisationModels, readOrganisationModels } from "../organisation/models-of.ts";
import { explainServerError } from "../tools/mcp-words.ts";
import { isOrganisationEntry } from "../tools/organisation-entries.ts";
import { type Cause, CLOUD_AWAY, ENGINE_AWAY, type Finding, findCause } from "./causes.ts";

export interface Diagnosis {
  /** Undefined if nothing is wrong. */
  cause: Cause | undefined;
  hasOrganisation: boolean;
  checks: Finding[];
  /** The report as the server gave it. */
  report: unknown;
}

/**
 * Body of the request for the report. The server expects what the page has seen of the organisation's connections, but
 * the page sees nothing that the server doesn't see itself.
 */
const REQUEST = {
  organizationConnectionsProbe: { status: "skipped", code: "not_attempted", totalCount: 0, truncated: false },
  organizationConnections: [],
};

const PAUSE_MS = 3_500;

/** Warnings about what could not be looked at, has passed, or was the person's choice. No person could mend these. */
const NO_FAULTS = new Set([
  // The person has given the agent other instructions.
  ...["effective_prompt_markers_missing", "effective_prompt_digest_mismatch"],
  ...["configured_prompt_markers_missing", "configured_prompt_digest_mismatch"],
  "per_request_connect_context_not_observed",
  "untrusted_endpoint",
  "cloud_catalog_recovered_after_transient_401",
  "mcp_inventory_truncated",
  // What was noted at the last delivery is forgotten after a while. The engine is asked how each server is now.
  "engine_evidence_stale_or_unavailable",
]);

/**
 * Code of a check that has not reached a server to which the engine is connected, perhaps by a way of its own. The
 * failures below then prove nothing. A cloud that stays silent is different: the engine notices that only once it asks.
 */
const ENGINE_CONNECTED = "runtime_failed_engine_connected";
const UNREACHED = new Set([
  ENGINE_CONNECTED,
  ...["dns_error", "tls_error", "connection_refused", "connection_reset", "network_error"],
  "proxy_error",
]);

/** Id of a check that is left out: the engine's own word on each server is newer, and names the server. */
const REGISTRATIONS = "engine-mcp-sync";

/** Codes of checks that miss the organisation's tools. That is a fault only if it has handed out any. */
const TOOLS_MISSING = new Set([
  "runtime_config_not_initialized",
  "runtime_config_unavailable",
  "cloud_mcp_missing",
]);

interface Known {
  /** Failures of the agent's last turns, as the window shows them. */
  failures?: readonly Failure[];
  /** Whether the organisation has handed out tools. Some hand out models alone. */
  hasTools?: boolean | undefined;
}

export async function diagnose(
  server: SettingsClient,
  base: string,
  { failures = [], hasTools = false }: Known = {},
): Promise<Diagnosis> {
  const listed = await server.read(`${base}/mcp`).catch((error) => {
    // Without its folder, every other finding would only be a consequence.
    if (error instanceof Refusal && error.code.startsWith("workspace_")) throw error;
  });
  // Ask the engine before the report, which has little patience with an engine that is still preparing this folder.
  const askEngine = (path: string) =>
    server.read(`${base}/opencode/${path}`).catch((error: unknown) => error);
  const [servers, tools] = await Promise.all(["mcp", "experimental/tool/ids"].map(askEngine));
  const [report, hasModels, permissions, runMode, organisation] = await Promise.all([
    readReport(server, base),
    server.read(`${base}/opencode${USABLE_PROVIDERS}`).then(hasUsableModel, () => true),
    server.read(`${base}/permissions/effective`).catch(() => ({})),
    server.read(`${base}/permissions/mode`).catch(() => ({})),
    readOrganisation(server),
  ]);
  const { checks, connect } = record(report);
  const { globalCloudMcpPresent, selectedWorkspaceCloudMcpPresent } = record(connect);
  const hasOrganisation =
    organisation.isSignedIn || globalCloudMcpPresent === true || selectedWorkspaceCloudMcpPresent === true;
  const areToolsGone =
    (hasTools || globalCloudMcpPresent === true) && selectedWorkspaceCloudMcpPresent !== true;
  const all = list(checks).map((check) => readCheck(record(check), areToolsGone));
  const isConnected = all.some(({ code }) => code === ENGINE_CONNECTED);
  const wrong = all.filter(
    ({ status, code }) =>
      (status === "failed" || status === "warning") && !(isConnected && UNREACHED.has(code)),
  );
  const { workspace, global } = record(record(permissions).files);
  const files = { workspace: text(workspace), global: text(global) };
  const cause =
    findRefusedSettings(servers, runMode) ??
    findBrokenTool(tools, failures) ??
    findCause(
      wrong.filter(({ id }) => id !== REGISTRATIONS),
      files,
    ) ??
    (servers instanceof Error
      ? undefined
      : findBrokenServer(record(servers), list(record(listed).items).map(record))) ??
    findCause(wrong, files) ??
    (servers instanceof Error && !(servers instanceof Refusal) ? ENGINE_AWAY : undefined) ??
    (hasModels ? undefined : NO_MODEL) ??
    causeIn(organisation);
  return { cause, hasOrganisation, checks: all, report };
}

/** Reads the report. The server wants a pause between two reports, so a request that comes too early is repeated. */
async function readReport(server: SettingsClient, base: string): Promise<unknown> {
  const read = () => server.ask("POST", `${base}/diagnostics/agent-context`, REQUEST);
  return read().catch(async (error) => {
    if (!(error instanceof Refusal) || error.code !== "agent_diagnostics_rate_limited") throw error;
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    return read();
  });
}

/** Reads the organisation's models again if the server remembers a failure, which may have passed. */
async function readOrganisation(server: SettingsClient): Promise<OrganisationModels> {
  const remembered = await readOrganisationModels(server);
  if (!remembered.problem) return remembered;
  await server.asHost("POST", "/cloud-provider-sync/run", { reason: "diagnosis" }).catch(() => {});
  return readOrganisationModels(server);
}

function causeIn({ problem, isAway }: OrganisationModels): Cause | undefined {
  if (isAway) return CLOUD_AWAY;
  return problem ? { title: problem, action: 'Look under "Organisation".' } : undefined;
}

const NO_MODEL: Cause = {
  title: "There is no model that could answer.",
  action: 'Enter a provider\'s key under "Models", or sign in to your organisation.',
};

function hasUsableModel(answer: unknown): boolean {
  return readUsableProviders(answer).some(isReal);
}

/**
 * Finds settings that the engine refuses for this folder, or that keep a new engine from starting while the old one
 * serves.
 */
function findRefusedSettings(answer: unknown, runMode: unknown): Cause | undefined {
  const isRefused = answer instanceof Refusal && answer.code === SETTINGS_REFUSED;
  const action = isRefused ? answer.message : text(record(runMode).refusedSettings);
  return action ? { title: "The engine's settings have a mistake.", action } : undefined;
}

/** The engine itself only says that it can't list its tools. Which file is at fault stands in the failure of a turn. */
function findBrokenTool(answer: unknown, failures: readonly Failure[]): Cause | undefined {
  if (!(answer instanceof Refusal) || answer.status !== 500) return undefined;
  const file = failures.flatMap((failure) => brokenTool(failure) ?? []).at(-1);
  return {
    title: "The agent can't load one of its own tools, and so answers nothing.",
    action: file ? `Mend or remove ${file}.` : "Send it a message: the words below it name the file to mend.",
  };
}

/** Finds an MCP server that doesn't work. `statuses` come from the engine, `items` from our server's list. */
function findBrokenServer(
  statuses: Record<string, unknown>,
  items: readonly Record<string, unknown>[],
): Cause | undefined {
  const needsSignIn = (status: string) => /^needs_/.test(status);
  // Of a server whose sign-in has ended, the engine says that it is connected, or has failed.
  const ended = items
    .filter(({ managedOAuth }) => record(managedOAuth).status === "reconnect_required")
    .filter(({ name }) => /^(connected|failed)$/.test(text(record(statuses[text(name)]).status)))
    .map(({ name }) => [name, { status: "needs_auth" }]);
  const broken = Object.entries({ ...statuses, ...Object.fromEntries(ended) })
    .map(([name, value]) => ({ name, status: text(record(value).status), error: text(record(value).error) }))
    .find(({ status }) => status === "failed" || needsSignIn(status));
  if (!broken) return findSilentServer(statuses, items);
  const { name, status, error } = broken;
  const listed = items.find((item) => item.name === name);
  if (isOrganisationEntry(name)) {
    const own = text(listed?.title);
    const title = `Your organisation's connection${own && ` "${own}"`} doesn't work.`;
    return { title, action: 'Look under "Organisation".' };
  }
  const why = needsSignIn(status)
    ? "It wants you to sign in first."
    : explainServerError(error, isProgram(listed));
  return {
    title: `The MCP server "${name}" doesn't work. ${why}`.trim(),
    action:
      !needsSignIn(status) && listed?.source !== "config.remote"
        ? 'Change it in the file in which it is set, or switch it off under "MCP servers".'
        : `${needsSignIn(status) ? "Sign in" : "Change it"} under "MCP servers", or switch it off there.`,
  };
}

/** Finds an MCP server that has not answered yet. Until then, the engine calls it "disabled". */
function findSilentServer(
  statuses: Record<string, unknown>,
  items: readonly Record<string, unknown>[],
): Cause | undefined {
  const silent = items.find(({ name, config, disabledByTools }) => {
    const isWanted = record(config).enabled !== false && disabledByTools !== true;
    return isWanted && record(statuses[text(name)]).status === "disabled";
  });
  if (!silent) return undefined;
  const remedy = isProgram(silent)
    ? "Try its command in a terminal"
    : "Look whether this computer can reach it, or needs a VPN for that";
  return {
    title: `The MCP server "${text(silent.name)}" hasn't answered yet.`,
    action: `Its tools come by themselves when it does. ${remedy}, or switch it off under "MCP servers".`,
  };
}

function isProgram(item: Record<string, unknown> | undefined): boolean {
  return record(item?.config).type === "local";
}

function readCheck(check: Record<string, unknown>, areToolsGone: boolean): Finding {
  const id = text(check.id);
  const code = text(check.code);
  const saysNothing = NO_FAULTS.has(code) || (!areToolsGone && TOOLS_MISSING.has(code));
  return {
    id,
    status: saysNothing ? "skipped" : text(check.status),
    code: preciseCode(code, record(check.details)),
    message: text(check.message),
    action: text(check.action),
  };
}

/** Returns the code of the cause, which some findings name only in their details. */
function preciseCode(code: string, { projectLayerStatus, httpStatus }: Record<string, unknown>): string {
  if (code === "mcp_config_layer_unreadable") {
    return /invalid|unreadable/.test(text(projectLayerStatus))
      ? "project_config_invalid"
      : "global_config_invalid";
  }
  if (code !== "http_error" || typeof httpStatus !== "number") return code;
  return httpStatus === 451 ? "blocked_by_network" : httpStatus >= 500 ? "cloud_has_fault" : code;
}
