// The steps that client writes share, in their order: writable server, scope, workspace, validation by the
// route, approval, the act itself, reload event, audit entry, push into the engine, answer.
import { basename, dirname, join } from "node:path";
import { requireClientScope } from "../core/auth.ts";
import type { RouteContext } from "../core/route-table.ts";
import { writtenPath } from "../platform/base/contain.ts";
import { parseFlag } from "../platform/base/env.ts";
import { ApiError } from "../platform/base/errors.ts";
import { shortId } from "../platform/base/util.ts";
import { ensureWritable } from "../platform/http/http.ts";
import type { ReloadReason, ReloadTrigger, WorkspaceInfo } from "../platform/model/types.ts";
import { findWorkspace } from "../platform/model/workspace-lookup.ts";
import { recordAudit } from "../workspace/changes/audit.ts";
import { emitReloadEvent } from "../workspace/changes/reload-events.ts";
import { resolveWorkspace } from "./resolve.ts";

/** The workspace of `:id`, once the server and the caller's scope allow a write. */
export async function beginWrite(context: RouteContext): Promise<WorkspaceInfo> {
  ensureWritable(context.config);
  requireClientScope(context, "collaborator");
  return resolveWorkspace(context.config, context.params.id ?? "");
}

export interface ApprovalInput {
  workspaceId: string;
  action: string;
  /** What would happen, in the present tense. */
  summary: string;
  paths: string[];
}

/**
 * Waits for the host's decision; nothing has been changed yet. A write whose client has left meanwhile, or whose
 * workspace is gone, is refused.
 */
export async function requireApproval(context: RouteContext, input: ApprovalInput): Promise<void> {
  const actor = context.actor ?? { type: "remote" };
  const { approvals, config, request } = context;
  const { allowed, id, reason } = await approvals.requestApproval({ ...input, actor }, request.signal);
  if (!allowed) {
    throw new ApiError(403, "write_denied", "Write request denied", { requestId: id, reason });
  }
  findWorkspace(config, input.workspaceId);
}

export interface FileApprovalInput {
  action: string;
  summary: string;
  path: string;
  /** The file is taken away, not written: of a link only the link itself. */
  removal?: boolean;
}

/**
 * As `requireApproval`, for changing one file. The host is told where the file really lies, and no link can lead
 * the write elsewhere while it decides.
 */
export async function requireFileApproval(
  context: RouteContext,
  workspace: WorkspaceInfo,
  { action, summary, path, removal = false }: FileApprovalInput,
): Promise<void> {
  const findPlace = async () =>
    removal
      ? join(await writtenPath(workspace.path, dirname(path)), basename(path))
      : writtenPath(workspace.path, path);
  const place = await findPlace();
  await requireApproval(context, { workspaceId: workspace.id, action, summary, paths: [place] });
  if ((await findPlace()) === place) return;
  throw placeChanged(path);
}

export function placeChanged(path: string): ApiError {
  const message = "The file's place changed while the write waited for approval";
  return new ApiError(409, "write_target_changed", message, { path });
}

export interface WriteRecord {
  action: string;
  target: string;
  /** What happened, in the past tense. */
  summary: string;
  timestamp?: number;
  /** Only when the engine or clients must read something again. */
  reload?: { reason: ReloadReason; trigger: ReloadTrigger };
}

/** The traces of a write that has been carried out. */
export async function recordWrite(
  context: RouteContext,
  workspace: WorkspaceInfo,
  record: WriteRecord,
): Promise<void> {
  const { action, target, summary, timestamp = Date.now(), reload } = record;
  // First: clients have to learn of the change even when the audit log cannot be written.
  if (reload) emitReloadEvent(context.reloadEvents, workspace, reload.reason, reload.trigger);
  await recordAudit(workspace.path, {
    id: shortId(),
    workspaceId: workspace.id,
    actor: context.actor ?? { type: "remote" },
    action,
    target,
    summary,
    timestamp,
  });
}

/** A boolean query parameter; nothing when it is absent. */
export function parseOptionalBoolean(value: string | null | undefined, name: string): boolean | undefined {
  if (value === null || value === undefined) return undefined;
  const flag = parseFlag(value);
  if (flag === undefined) throw new ApiError(400, "invalid_query", `${name} must be a boolean`);
  return flag;
}
