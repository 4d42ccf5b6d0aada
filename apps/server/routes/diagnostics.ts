// Serves the report that explains why the agent of a workspace can't do something. A run only reads, so a read-only
// server offers it, too.

import { deadlineSignal, withDeadline } from "@tidewell/base/deadline.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { agentContextDiagnosticsRequestSchema } from "@tidewell/types";
import type { RouteContext } from "../core/route-table.ts";
import { effectiveEngineReader } from "../diagnostics/evidence/effective-engine-reader.ts";
import { runAgentContextDiagnostics } from "../diagnostics/run.ts";
import { inspectEngineMcpRegistrationInState } from "../engine/sync/mcp/mcp-evidence.ts";
import { jsonResponse, readBody } from "../platform/http/http.ts";
import type { WorkspaceInfo } from "../platform/model/types.ts";
import { resolveWorkspaceForInspection } from "../platform/model/workspace-lookup.ts";
import { reserveAgentDiagnosticsRun } from "./diagnostics-reservations.ts";
import type { AddRoute } from "./route.ts";
import type { ServerServices } from "./services.ts";

type DiagnosticsServices = Pick<ServerServices, "engineMcpState">;

/**
 * 262,144 bytes. A body of exactly this size is still accepted.
 */
const MAX_REQUEST_BYTES = 256 * 1024;
const BODY_TIMEOUT_MS = 2000;
const MIN_BODY_TIMEOUT_MS = 50;
const MAX_BODY_TIMEOUT_MS = 10_000;
const RUN_TIMEOUT_MS = 24_000;

const TOO_LARGE = "Agent diagnostics request body is too large";
const TOO_SLOW = "Agent diagnostics request body timed out";
const WRONG_SERVER = "Agent diagnostics must run on the TideWell server that owns a local workspace";

/**
 * The failure answer closes the connection, because the route can refuse a request while its body
 * is still arriving.
 */
const RULE = {
  writes: false,
  scope: "collaborator",
  workspace: resolveWorkspaceForInspection,
  closesOnFailure: true,
} as const;

type DiagnosticsContext = Pick<RouteContext, "config" | "actor" | "request"> & { workspace: WorkspaceInfo };

export function registerDiagnosticsRoutes(route: AddRoute, services: DiagnosticsServices): void {
  route("POST /workspace/:id/diagnostics/agent-context", RULE, (context) => diagnose(context, services));
}

async function diagnose(context: DiagnosticsContext, services: DiagnosticsServices): Promise<Response> {
  const { config, workspace, actor, request } = context;
  // This comes before the reservation, so a refused remote workspace uses up neither the cooldown
  // nor a place.
  if (workspace.workspaceType === "remote") {
    throw new ApiError(400, "agent_diagnostics_workspace_unsupported", WRONG_SERVER);
  }
  // Count the attempt before the body is read, so that slow and useless requests count as well.
  const release = reserveAgentDiagnosticsRun(config, actor, workspace.id);
  // The place must be given back however the run ends. Otherwise this caller would be told that a
  // run is in progress for as long as the server lives, and one of the sixteen places would be
  // lost. The cooldown stays charged.
  try {
    const body = await readAgentDiagnosticsJsonBody(request);
    const response = jsonResponse(await runInTime(context, services, body));
    // The report describes the moment of the run, so no cache may answer a later request with it.
    response.headers.set("Cache-Control", "no-store");
    return response;
  } finally {
    release();
  }
}

async function runInTime(
  { config, workspace, request }: DiagnosticsContext,
  { engineMcpState }: DiagnosticsServices,
  body: unknown,
) {
  // The body is checked only now, after the attempt was counted, so an invalid request costs the
  // caller its cooldown as well.
  const { success, data } = agentContextDiagnosticsRequestSchema.safeParse(body);
  if (!success) {
    throw new ApiError(400, "invalid_agent_diagnostics_request", "Agent diagnostics request is invalid");
  }
  const inspectEffectiveEngine = effectiveEngineReader(config, workspace);
  // The signal fires when the time is up or when the client goes away, whichever is first.
  const signal = deadlineSignal(agentDiagnosticsTimeoutMs(), request.signal);
  try {
    return await runAgentContextDiagnostics({
      config,
      workspace,
      request: data,
      // Binds the config, the workspace and the server's MCP state, so the run only has to pass a
      // name and its config.
      inspectRegistration: (name, mcpConfig) =>
        inspectEngineMcpRegistrationInState(config, engineMcpState, workspace, name, mcpConfig),
      dependencies: { signal, inspectEffectiveEngine },
    });
  } catch (failure) {
    // The order matters, as the signal is aborted in both cases. A client that left ends the run
    // with its own abort reason, a failure before the deadline is passed on unchanged, and only
    // what remains is a timeout.
    request.signal.throwIfAborted();
    if (!signal.aborted) throw failure;
    throw new ApiError(504, "agent_diagnostics_timeout", "Agent diagnostics timed out");
  }
}

/** Reads the body. The limits hold for the whole body, however slowly it arrives. */
async function readAgentDiagnosticsJsonBody(request: Request): Promise<unknown> {
  const tooLarge = () => new ApiError(413, "agent_diagnostics_request_too_large", TOO_LARGE);
  // Refuses early, before reading. A missing header counts as 0 and an unreadable one as NaN, and
  // neither is above the limit, so readBody must apply the same limit to the bytes that arrive.
  if (Number(request.headers.get("content-length")) > MAX_REQUEST_BYTES) throw tooLarge();
  try {
    const body = await withDeadline(bodyTimeoutMs(), () => readBody(request, MAX_REQUEST_BYTES), {
      onTimeout: () => new ApiError(408, "agent_diagnostics_request_timeout", TOO_SLOW),
    });
    // With fatal set, invalid UTF-8 throws instead of turning into replacement characters that
    // might still parse.
    return JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(body));
  } catch (failure) {
    // Failures of decoding and parsing aren't ApiErrors and become a 400; an empty body also ends
    // here, as it isn't JSON.
    if (!(failure instanceof ApiError)) throw new ApiError(400, "invalid_json", "Invalid JSON body");
    // A 413 from readBody is swapped for this route's own code, so both ways of being too large
    // look the same to the client. The 408 passes through.
    throw failure.status === 413 ? tooLarge() : failure;
  }
}

/**
 * Unset gives NaN and so 2000. A value below 50 also gives 2000 and isn't raised to 50, while
 * 60,000 is cut to 10,000.
 */
function bodyTimeoutMs(): number {
  const value = Number(process.env.TIDEWELL_AGENT_DIAGNOSTICS_BODY_TIMEOUT_MS);
  return value >= MIN_BODY_TIMEOUT_MS && Number.isFinite(value)
    ? Math.min(value, MAX_BODY_TIMEOUT_MS)
    : BODY_TIMEOUT_MS;
}

/**
 * Here 0 or a blank value means the default of 24,000 ms, whereas for the cooldown it means off.
 * There is no upper bound.
 */
function agentDiagnosticsTimeoutMs(): number {
  const value = Number(process.env.TIDEWELL_AGENT_DIAGNOSTICS_TIMEOUT_MS);
  return value > 0 && Number.isFinite(value) ? value : RUN_TIMEOUT_MS;
}
