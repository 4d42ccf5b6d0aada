// Makes one MCP handshake with the cloud's endpoint, up to its list of tools. No tool is called, no redirect followed,
// and the credential goes only to the prepared address.

import { withDeadline } from "@tidewell/base/deadline.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import {
  type AnswerBudget,
  discard,
  INITIALIZED,
  introduction,
  limitAnswers,
  McpExchange,
} from "@tidewell/mcp-exchange";
import type { DiagnosticTextGate } from "../text-safety.ts";
import type { PreparedCloudProbe } from "./admission.ts";
import {
  type CatalogExchangeOutcome,
  type ExchangeStage,
  nothingFound,
  REQUIRED_CLOUD_TOOL_IDS,
} from "./contracts.ts";
import {
  classifyNetworkError,
  httpFailureCode,
  ProbeFailure,
  retryableFor,
  stepPhaseFor,
} from "./failure-classification.ts";
import {
  countCatalogTools,
  jsonRpcResult,
  MCP_PROTOCOL_VERSION,
  readAll,
  readOnlyMessage,
  requireSoundSession,
  requireSupportedProtocolVersion,
} from "./mcp-answers.ts";

export interface CatalogExchangeInput extends PreparedCloudProbe {
  requestId: string;
  textGate: DiagnosticTextGate;
  fetch: Transport;
  now: () => number;
  timeoutMs: number;
  signal: AbortSignal | undefined;
}

const INITIALIZE_REQUEST_ID = "tidewell-agent-diagnostics-initialize";
const INITIALIZE = {
  jsonrpc: "2.0",
  id: INITIALIZE_REQUEST_ID,
  method: "initialize",
  params: introduction("tidewell-server-agent-context-diagnostics", MCP_PROTOCOL_VERSION),
};

/** Limit for all answers together. */
const MAX_RESPONSE_BYTES = 64 * 1024;
const REFERENCE_ID = /^[\w.:-]{1,64}$/;

/** Runs the exchange. Never throws. The limit covers everything, the end of the session included. */
export async function exchangeCatalog(input: CatalogExchangeInput): Promise<CatalogExchangeOutcome> {
  const exchange = new CatalogExchange(input);
  try {
    await withDeadline(input.timeoutMs, (signal) => exchange.run(signal), { signal: input.signal });
  } catch {
    exchange.stopInTime();
  }
  return exchange.outcome;
}

/**
 * One exchange and its outcome. A request that ignores its signal may return late; the outcome doesn't change any more
 * then.
 */
class CatalogExchange {
  readonly #input: CatalogExchangeInput;
  readonly #exchange: McpExchange;
  readonly #budget: AnswerBudget = { bytesLeft: MAX_RESPONSE_BYTES };
  #stage: ExchangeStage = "initialize_request";
  #httpStatus: number | null = null;
  #phaseStart: number;
  #outcome: CatalogExchangeOutcome = {
    ...nothingFound(),
    status: "failed",
    stage: this.#stage,
    code: "timeout",
    retryable: true,
  };

  constructor(input: CatalogExchangeInput) {
    this.#input = input;
    this.#exchange = new McpExchange({
      url: input.endpoint,
      fetch: limitAnswers(input.fetch, this.#budget),
      headers: { authorization: input.authorization },
      redirect: "manual",
    });
    this.#phaseStart = input.now();
  }

  get outcome(): CatalogExchangeOutcome {
    const { toolIds, steps } = this.#outcome;
    return { ...this.#outcome, toolIds: [...toolIds], steps: [...steps] };
  }

  async run(signal: AbortSignal): Promise<void> {
    try {
      await this.#initialize(signal);
      await this.#listTools(signal);
    } catch (failure) {
      signal.throwIfAborted();
      this.#fail(failure);
    }
    if (this.#outcome.sessionEstablished) await this.#endSession(signal);
  }

  /** Notes that the time is up, or that the caller has given up. */
  stopInTime(): void {
    if (this.#outcome.cleanupAttempted) this.#noteCleanup(false);
    else this.#fail(new ProbeFailure("timeout"));
  }

  async #initialize(signal: AbortSignal): Promise<void> {
    let response = await this.#post(INITIALIZE, signal);
    if (response.status === 401) {
      // Try once more: gateways refuse a first request now and then. A revoked credential is refused again.
      discard(response);
      this.#note("initialize transient 401 observed");
      response = await this.#post(INITIALIZE, signal);
      if (response.status === 200) this.#note("initialize recovered after transient 401");
    }
    this.#stage = "initialize_http";
    requireStatus(response, response.status === 200);
    this.#stage = "initialize_protocol";
    requireSupportedProtocolVersion(
      jsonRpcResult(await readOnlyMessage(response, this.#budget, signal), INITIALIZE_REQUEST_ID),
    );
    requireSoundSession(response.headers);
    this.#exchange.join(response);
    this.#outcome.sessionEstablished = this.#exchange.hasSession;
    this.#endPhase("initialize ok");

    this.#stage = "initialized_notification";
    const noticed = await this.#post(INITIALIZED, signal);
    requireStatus(noticed, noticed.ok);
    await readAll(noticed, this.#budget, signal);
    this.#endPhase("initialized_notification ok");
  }

  async #listTools(signal: AbortSignal): Promise<void> {
    const { requestId } = this.#input;
    this.#stage = "tools_list_request";
    this.#outcome.toolsListPerformed = true;
    const response = await this.#post(
      { jsonrpc: "2.0", id: requestId, method: "tools/list", params: {} },
      signal,
    );
    this.#stage = "tools_list_http";
    requireStatus(response, response.status === 200);
    this.#stage = "tools_list_protocol";
    const result = jsonRpcResult(await readOnlyMessage(response, this.#budget, signal), requestId);
    this.#stage = "catalog_validation";
    const totalToolCount = countCatalogTools(result);
    this.#endPhase("tools_list ok");
    Object.assign(this.#outcome, {
      status: "observed",
      stage: "complete",
      code: "catalog_observed",
      retryable: false,
      httpStatus: this.#httpStatus,
      toolIds: [...REQUIRED_CLOUD_TOOL_IDS],
      totalToolCount,
      requiredToolsPresent: true,
    } satisfies Partial<CatalogExchangeOutcome>);
  }

  /** Ends the session. The result changes nothing in what was found about the catalog. */
  async #endSession(signal: AbortSignal): Promise<void> {
    this.#phaseStart = this.#input.now();
    this.#outcome.cleanupAttempted = true;
    const succeeded = await this.#exchange.end(signal).then(
      ({ ok }) => ok,
      () => false,
    );
    signal.throwIfAborted();
    this.#noteCleanup(succeeded);
  }

  async #post(message: object, signal: AbortSignal): Promise<Response> {
    signal.throwIfAborted();
    this.#httpStatus = null;
    const response = await this.#exchange.post(message, signal);
    signal.throwIfAborted();
    this.#httpStatus = response.status;
    this.#keepReferenceId(response.headers.get("x-request-id"));
    return response;
  }

  /** Keeps the latest id that a report may show. An endpoint may send the credential back as an id. */
  #keepReferenceId(id: string | null): void {
    const { authorization, textGate } = this.#input;
    if (id === null || !REFERENCE_ID.test(id) || authorization.includes(id)) return;
    if (textGate.label(id, id.length) === id) this.#outcome.referenceId = id;
  }

  #fail(failure: unknown): void {
    const isCoded = failure instanceof ProbeFailure;
    const facts = isCoded
      ? { stage: this.#stage, code: failure.code, networkCode: null, httpStatus: this.#httpStatus }
      : { stage: this.#stage, ...classifyNetworkError(failure), httpStatus: null };
    const totalToolCount = isCoded ? failure.totalToolCount : null;
    this.#note(`${stepPhaseFor(this.#stage)} failed ${facts.code}`);
    Object.assign(this.#outcome, {
      ...facts,
      retryable: retryableFor(facts.code, facts.networkCode),
      totalToolCount,
      requiredToolsPresent: totalToolCount === null ? null : false,
    } satisfies Partial<CatalogExchangeOutcome>);
  }

  #noteCleanup(succeeded: boolean): void {
    this.#outcome.cleanupSucceeded = succeeded;
    this.#note(`session_cleanup ${succeeded ? "ok" : "failed"}`);
  }

  #endPhase(label: string): void {
    this.#note(`${label} ${this.#httpStatus}`);
    this.#phaseStart = this.#input.now();
  }

  #note(label: string): void {
    const elapsed = Math.max(0, Math.round(this.#input.now() - this.#phaseStart));
    this.#outcome.steps.push(`${label} ${elapsed}ms`);
  }
}

function requireStatus(response: Response, isAccepted: boolean): void {
  if (isAccepted) return;
  discard(response);
  throw new ProbeFailure(httpFailureCode(response.status));
}
