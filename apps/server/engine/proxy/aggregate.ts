// Answers reads whose answer is spread over several engines while an old one finishes its work: the states of sessions,
// and the permission requests and questions that wait for a reply.
import { ApiError } from "@tidewell/base/errors.ts";
import { isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { jsonResponse } from "../../platform/http/http.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { ACTIVITY_PROBE, engineAddress } from "../calls/call.ts";
import { hasToLoad } from "../calls/folder-gate.ts";
import { type EngineHeaders, headersForEngineConnection } from "../calls/headers.ts";
import { isUnlistable, readListing } from "../calls/heard-requests.ts";
import type { EngineRequestFacts } from "../calls/path.ts";
import { pendingPayloadItems, REQUEST_ID_KEYS } from "../calls/pending-requests.ts";
import { discardBody, readText, requestEngine } from "../calls/request.ts";
import { buildOpencodeProxyUrl } from "../calls/url.ts";
import type { EnginePool } from "../process/pool/engine-pool.ts";
import type { EngineConnection } from "../process/pool/types.ts";
import type { EngineAggregateKind } from "./request-kinds.ts";

const READ_TIMEOUT_MS = 5000;
/** Limit while the engine still loads the folder, which takes long on a busy machine. */
const LOADING_TIMEOUT_MS = 60_000;

export interface FanOutInput {
  config: ServerConfig;
  pool: EnginePool;
  workspace: WorkspaceInfo | undefined;
  /** The live engines, the primary first. */
  connections: EngineConnection[];
  facts: EngineRequestFacts;
  search: string;
  headers: EngineHeaders;
}

interface EngineAnswer {
  connection: EngineConnection;
  refusal?: Response;
  /** Undefined if the engine refused or did not answer with JSON. */
  payload?: unknown;
}

export async function proxyEngineAggregateRead(
  input: FanOutInput,
  kind: EngineAggregateKind,
): Promise<Response> {
  const { pool, connections } = input;
  const answers = (await Promise.all(connections.map((connection) => read(input, connection)))).filter(
    (answer) => answer !== undefined,
  );
  const primary = answers.find(({ connection }) => connection.role === "primary");
  if (!primary) {
    // The primary was replaced while it was asked, so its successor is asked.
    const serving = pool.connections();
    const isReplaced = serving[0] && serving[0].generationId !== connections[0]?.generationId;
    if (isReplaced) return proxyEngineAggregateRead({ ...input, connections: serving }, kind);
    throw new ApiError(502, "opencode_unreachable", "No OpenCode engine is available");
  }
  if (primary.refusal) return primary.refusal;
  const payloads = answers.map(({ payload }) => payload);
  if (kind === "status") return jsonResponse(mergedStatuses(payloads));
  for (const { connection, payload } of answers) {
    pool.observePendingRequests(connection.generationId, payload ?? null);
  }
  return jsonResponse(mergedPending(payloads));
}

export function pendingItemIdentity(item: unknown): string {
  const ids = isRecord(item) ? ["id", ...REQUEST_ID_KEYS].map((key) => item[key]) : [];
  const id = ids.find((value) => typeof value === "string" && value !== "");
  return typeof id === "string" ? id : JSON.stringify(item);
}

async function read(input: FanOutInput, connection: EngineConnection): Promise<EngineAnswer | undefined> {
  const directory = input.workspace ? resolveOpencodeDirectory(input.workspace) : null;
  const isLoading = hasToLoad(connection.baseUrl, directory);
  try {
    const response = await requestEngine({
      url: buildOpencodeProxyUrl(connection.baseUrl, input.facts.path, input.search),
      facts: input.facts,
      headers: headersForEngineConnection(input.headers, connection),
      timeoutMs: isLoading ? LOADING_TIMEOUT_MS : READ_TIMEOUT_MS,
    });
    if (response.ok) return { connection, payload: parseJsonOrNothing(await readText(response)) };
    const payload = await listAnnounced(input, connection, response.status);
    // Only the primary's refusal is passed on.
    if (payload === undefined && connection.role === "primary") return { connection, refusal: response };
    discardBody(response);
    return { connection, payload };
  } catch (error) {
    reportFailure(input, connection, error);
    return undefined;
  }
}

/** Lists the announced requests if the engine can't list them itself. Returns undefined for any other refusal. */
async function listAnnounced(
  input: FanOutInput,
  connection: EngineConnection,
  status: number,
): Promise<unknown> {
  const { config, workspace } = input;
  const { plain } = input.facts;
  if (!workspace || !isUnlistable(plain, status)) return undefined;
  const address = engineAddress(connection, resolveOpencodeDirectory(workspace));
  return readListing(config, address, plain, ACTIVITY_PROBE).catch(() => undefined);
}

/** Reports a failure to the pool, so that a dead engine is replaced even if clients only read. */
export function reportFailure(input: FanOutInput, { baseUrl }: EngineConnection, error: unknown): void {
  if (input.workspace) input.pool.reportRequestFailure(baseUrl, error, input.workspace);
}

/** Merges the engines' lists of states. Later answers win, as an older engine knows best what it still works on. */
function mergedStatuses(payloads: unknown[]): Record<string, unknown> {
  return Object.fromEntries(payloads.filter(isRecord).flatMap((payload) => Object.entries(payload)));
}

/** Each item once, in the form in which the primary answers. */
function mergedPending(payloads: unknown[]): unknown {
  const lists = payloads.map(pendingPayloadItems);
  const byIdentity = new Map<string, unknown>();
  for (const item of lists.flatMap(({ items }) => items)) {
    const identity = pendingItemIdentity(item);
    if (!byIdentity.has(identity)) byIdentity.set(identity, item);
  }
  const items = [...byIdentity.values()];
  const key = lists.find((list) => list.key !== undefined)?.key;
  const [primary] = payloads;
  return key !== undefined && isRecord(primary) ? { ...primary, [key]: items } : items;
}
