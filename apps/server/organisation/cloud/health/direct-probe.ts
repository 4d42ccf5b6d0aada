// Asks the cloud's endpoint itself for the tools that the agent needs. If the endpoint can't be reached from here, the
// engine's own connection may still work, so that alone is no failure of the entry.

import { hashToken } from "@tidewell/base/digests.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { externalFetch } from "@tidewell/base/transports.ts";
import { isRecord, nonBlank } from "@tidewell/base/values.ts";
import { discard, INITIALIZED, introduction, limitAnswers, McpExchange } from "@tidewell/mcp-exchange";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import {
  type CloudMcpDesiredConfig,
  type CloudMcpFailureInput,
  type DirectCloudToolsProbe,
  type DirectProbeStep,
  type DirectProbeTrace,
  type PresentMissingSplit,
  prefixedCloudToolId,
  TIDEWELL_CLOUD_DIRECT_TOOL_NAMES,
  TIDEWELL_CLOUD_EXPECTED_TOOLS,
} from "../contracts.ts";
import { authorizationHeader, redactedTextOrNull } from "../entry/desired-config.ts";
import { CLOUD_MCP_FAILURES } from "../failure-catalogue.ts";
import { failure, reasonOfDenial } from "../failures.ts";
import { describeTransportError } from "../transport-error.ts";
import { withCloudEndpointProbeTimeout } from "./probe-limits.ts";
import { jsonRpcMessage, readMcpJsonRpcPayload, toolNamesFromMcpPayload } from "./probe-transport.ts";

/**
 * `desiredRevision` has to change whenever `desiredConfig` does, because the shared probe is
 * looked up by the revision and not by the config itself.
 */
export interface DirectProbeInput {
  serverConfig: ServerConfig;
  workspace: Pick<WorkspaceInfo, "id">;
  directory: string | null;
  desiredConfig: CloudMcpDesiredConfig;
  desiredRevision: string;
}

interface Answer {
  response: Response;
  payload: unknown;
}

const INITIALIZE = {
  ...{ id: 1, jsonrpc: "2.0", method: "initialize" },
  params: introduction("tidewell-server-cloud-mcp-health", "2025-06-18"),
};
const LIST_TOOLS = { id: 2, jsonrpc: "2.0", method: "tools/list", params: {} };
/**
 * The limit is 4 MiB, or 4,194,304 bytes, so that a huge answer can't fill the server's memory.
 */
const MAX_ANSWER_BYTES = 4 * 1024 * 1024;

/**
 * Holds only probes that are still running. Each removes its own entry when it settles.
 */
const flights = new Map<string, Promise<DirectCloudToolsProbe>>();

/** Probes the endpoint. Equal calls at the same time share one probe; its result is not kept. */
export function readDirectCloudToolsSingleFlight(input: DirectProbeInput): Promise<DirectCloudToolsProbe> {
  const { serverConfig, workspace, directory, desiredRevision } = input;
  // Encoding the parts as a JSON array keeps them apart, so "a" and "bc" can't give the same key
  // as "ab" and "c", and a null directory differs from the text "null".
  const key = hashToken(
    JSON.stringify([
      serverConfig.configPath,
      serverConfig.startedAt,
      workspace.id,
      directory,
      desiredRevision,
    ]),
  );
  const running = flights.get(key);
  if (running) return running;
  // There is no `await` between the lookup and the `set`, so two calls can't both start a probe
  // for one key. The `finally` callback runs later than the `set`, and before the callers get
  // their result, so a caller that asks again afterwards starts a new probe.
  const flight = readDirectCloudTools(input.desiredConfig).finally(() => flights.delete(key));
  flights.set(key, flight);
  return flight;
}

/** Probes the endpoint. Never throws. */
export async function readDirectCloudTools(config: CloudMcpDesiredConfig): Promise<DirectCloudToolsProbe> {
  const url = nonBlank(config.url);
  const authorization = authorizationHeader(config);
  const probe = new Probe(url);
  const { endpoint } = probe;
  // Without an address or a credential no request is made. The result still counts as checked,
  // with all tools missing and no steps in its trace.
  if (!url || authorization === undefined) {
    const details = { endpoint, authorizationPresent: authorization !== undefined };
    return probe.failed({ ...CLOUD_MCP_FAILURES.probeConfigUnusable, details });
  }
  try {
    const fetch = limitAnswers(externalFetch, MAX_ANSWER_BYTES);
    const exchange = new McpExchange({ url, fetch, headers: { authorization } });
    const opened = await probe.ask("initialize", exchange, INITIALIZE);
    if (!opened.response.ok) return probe.refused(opened, CLOUD_MCP_FAILURES.probeInitializeFailed);
    probe.noteServer(opened);
    // Must come before the next message, as MCP expects later requests to carry the session and
    // the protocol version settled by the opening.
    exchange.join(opened.response);
    // The status of this answer is recorded but doesn't stop the probe. A refused notice still
    // keeps `successfulDirectCloudToolsProbe` from returning true, as that wants every step to be
    // ok.
    await probe.ask("initialized_notice", exchange, INITIALIZED);
    const listed = await probe.ask("tools_list", exchange, LIST_TOOLS);
    if (!listed.response.ok) return probe.refused(listed, CLOUD_MCP_FAILURES.probeToolsListFailed);
    const { names, error } = toolNamesFromMcpPayload(listed.payload);
    if (!names) {
      const details = { endpoint, error };
      return probe.failed({ ...CLOUD_MCP_FAILURES.probeToolsListUnreadable, details });
    }
    return probe.listed(names);
  } catch (error) {
    // `ask` has recorded the failed step before its error arrives here, so the trace shows where
    // the probe broke off.
    return probe.unreachable(error);
  }
}

export function directToolsNotChecked(): DirectCloudToolsProbe {
  const expected = [...TIDEWELL_CLOUD_DIRECT_TOOL_NAMES];
  // `missing` stays empty because a tool that nobody asked for can't be called missing.
  return { checked: false, source: "mcp_tools_list", expected, present: [], missing: [] };
}

/** Whether the probe was successful, so that its result can replace another probe of the same revision. */
export function successfulDirectCloudToolsProbe(probe: DirectCloudToolsProbe): boolean {
  const { checked, failure: problem, missing, trace } = probe;
  const steps = trace?.steps ?? [];
  // The length is tested because `every` returns true for an empty list, which would let a probe
  // without steps pass.
  return checked && !problem && missing.length === 0 && steps.length > 0 && steps.every(({ ok }) => ok);
}

/** Returns the tools by the engine's names. An incomplete list counts as empty, as the agent needs all of them. */
export function toolsFromDirectCloudTools({
  checked,
  present,
  missing,
}: DirectCloudToolsProbe): PresentMissingSplit {
  if (!checked) return { expected: [...TIDEWELL_CLOUD_EXPECTED_TOOLS], present: [], missing: [] };
  // If one of two tools is missing, `ids` is empty, so the split below reports both as missing,
  // including the one that was found.
  const ids = missing.length > 0 ? [] : present.map(prefixedCloudToolId);
  return splitPresentMissing(ids, TIDEWELL_CLOUD_EXPECTED_TOOLS);
}

/**
 * The order follows `expected`, and ids outside it are dropped. For example, ids "b" and "x" with
 * "a" and "b" expected give "b" as present and "a" as missing.
 */
export function splitPresentMissing(
  ids: readonly string[],
  expected: readonly string[],
): PresentMissingSplit {
  return {
    expected: [...expected],
    present: expected.filter((id) => ids.includes(id)),
    missing: expected.filter((id) => !ids.includes(id)),
  };
}

/** Runs one probe, and records its steps. */
class Probe {
  readonly endpoint: string | null;
  readonly #startedAt = new Date();
  readonly #steps: DirectProbeStep[] = [];
  #server: Pick<DirectProbeTrace, "protocolVersion" | "serverInfo"> = {
    protocolVersion: null,
    serverInfo: null,
  };

  constructor(url: string | undefined) {
    this.endpoint = redactedTextOrNull(url);
  }

  /**
   * Sends one message and records it as a step, whether it succeeds or throws. An HTTP error
   * status is not thrown: it comes back as an answer, and the caller has to look at `response.ok`.
   */
  async ask(step: DirectProbeStep["step"], exchange: McpExchange, message: object): Promise<Answer> {
    const start = performance.now();
    const latencyMs = () => Math.round(performance.now() - start);
    try {
      // The payload is read inside the time limit too, so a server that sends its headers and then
      // stalls can't hold up the probe.
      const answer = await withCloudEndpointProbeTimeout(async (signal) => {
        const response = await exchange.post(message, signal);
        if ("id" in message) return { response, payload: await readMcpJsonRpcPayload(response) };
        // Don't read the answer to a notice: the server may have opened a stream for it that never ends.
        discard(response);
        return { response, payload: null };
      });
      const { ok, status } = answer.response;
      this.#steps.push({ step, ok, httpStatus: status, latencyMs: latencyMs() });
      return answer;
    } catch (error) {
      this.#steps.push({ step, ok: false, latencyMs: latencyMs(), error: describeTransportError(error) });
      // Rethrown so that `readDirectCloudTools` skips the remaining messages.
      throw error;
    }
  }

  noteServer({ response, payload }: Answer): void {
    const result = jsonRpcMessage(payload)?.result;
    const { protocolVersion, serverInfo } = isRecord(result) ? result : {};
    this.#server = {
      protocolVersion: redactedTextOrNull(response.headers.get("mcp-protocol-version") ?? protocolVersion),
      serverInfo: isRecord(serverInfo)
        ? { name: redactedTextOrNull(serverInfo.name), version: redactedTextOrNull(serverInfo.version) }
        : null,
    };
  }

  /**
   * Also serves as the base for failed probes, which pass no names and so get all tools as
   * missing.
   */
  listed(names: readonly string[]): DirectCloudToolsProbe {
    const split = splitPresentMissing(names, TIDEWELL_CLOUD_DIRECT_TOOL_NAMES);
    const isMissing = split.missing.length > 0;
    return {
      checked: true,
      source: "mcp_tools_list",
      ...split,
      trace: this.#trace(),
      ...(isMissing && { failure: failure({ ...CLOUD_MCP_FAILURES.probeToolsMissing, details: split }) }),
    };
  }

  refused({ response, payload }: Answer, other: CloudMcpFailureInput): DirectCloudToolsProbe {
    const { status } = response;
    const details = { endpoint: this.endpoint, status, response: payload };
    if (status === 401) return this.failed({ ...CLOUD_MCP_FAILURES.probeUnauthorized, details });
    if (status === 403) return this.failed({ ...reasonOfDenial(payload), details });
    // Server errors may pass, so a 502 is marked as retryable and a 404 is not.
    return this.failed({ ...other, retryable: status >= 500, details });
  }

  failed(input: CloudMcpFailureInput): DirectCloudToolsProbe {
    const problem = failure(input);
    // The order matters: `listed([])` brings a failure of its own about missing tools, which the
    // actual problem has to overwrite.
    return { ...this.listed([]), error: problem.details, failure: problem };
  }

  unreachable(error: unknown): DirectCloudToolsProbe {
    const transport = describeTransportError(error);
    const details = { endpoint: this.endpoint, error: errorMessage(error), transport };
    const probe = this.failed({ ...CLOUD_MCP_FAILURES.probeUnreachable, details });
    // Undoes what `failed` says about the tools, since an endpoint that gave no usable answer
    // proves nothing about them.
    return { ...probe, checked: false, missing: [] };
  }

  /**
   * Measures the total time at the moment of the call, so it belongs at the end of the probe.
   */
  #trace(): DirectProbeTrace {
    return {
      endpoint: this.endpoint,
      startedAt: this.#startedAt.toISOString(),
      latencyMs: Date.now() - this.#startedAt.getTime(),
      ...this.#server,
      steps: this.#steps,
    };
  }
}
