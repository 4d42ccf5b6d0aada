// A client's write, from the host's consent to the answer. The route's rule has let the caller in before.

import { writtenPath } from "@tidewell/base/contain.ts";
import { shortId } from "@tidewell/base/digests.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { requireClientScope, requireHost } from "../core/auth.ts";
import type { RouteContext } from "../core/route-table.ts";
import { ensureWritable, jsonResponse } from "../platform/http/http.ts";
import type { ReloadReason, ReloadTrigger, WorkspaceInfo } from "../platform/model/types.ts";
import { approvalDetails } from "../workspace/changes/approval-details.ts";
import { recordAudit } from "../workspace/changes/audit.ts";
import { emitReloadEvent } from "../workspace/changes/reload-events.ts";
import { withOwnProgram } from "../workspace/trust/guard-folders.ts";
import { resolveWorkspace } from "./resolve.ts";

export type WriteContext = Omit<RouteContext, "params" | "url"> & { workspace: WorkspaceInfo };

export interface ClientWrite {
  /** Names the write to the host and in the audit log, such as "skills.upsert". */
  action: string;
  /** The file that is written, or that names what is changed. */
  target: string;
  /** Only a write that changes nothing by itself may go without. */
  ask?: Pick<Question, "summary" | "details"> & Partial<Question>;
  /** A lock or a queue, for everything behind the host's consent. */
  within?: <T>(work: () => Promise<T>) => Promise<T>;
  act: () => Promise<Outcome>;
}

export interface Question {
  /** What would happen, in the present tense. */
  summary: string;
  /** What decides whether that is wanted: a command line, an address, folders, the changed text. */
  details: string | JsonRecord;
  /** Finds what is touched: the target's real place, unless said otherwise. */
  paths: () => Promise<string[]>;
}

export interface Outcome {
  /** What happened, in the past tense. */
  summary: string;
  /** Where it was found out on the way. */
  target?: string;
  /** Only when the engine or clients must read something again. */
  reload?: ReloadNotice | ReloadNotice[] | false;
  /** Brings the change into the running engine; the write succeeds without. */
  push?: () => Promise<unknown>;
  /** The answer's body, made last; it may tell when the write was recorded. */
  answer?: (timestamp: number) => object | Promise<object>;
  status?: number;
}

export interface ReloadNotice {
  reason: ReloadReason;
  trigger: ReloadTrigger;
}

export async function clientWrite(context: WriteContext, write: ClientWrite): Promise<Response> {
  const { config, workspace, reloadEvents, actor = { type: "remote" } } = context;
  const { action, ask, within = (work) => work(), act } = write;
  const paths = async () => [await realPlace(workspace.path, write.target)];
  if (ask) await requireApproval(context, action, { paths, ...ask });
  return within(async () => {
    // An upload or a queue takes its time: the workspace may have been removed, or its folder.
    await resolveWorkspace(config, workspace.id);
    const {
      summary,
      target = write.target,
      reload,
      push,
      answer = () => ({ ok: true }),
      status,
    } = await withOwnProgram(config, workspace, write.target, act);
    // First: clients have to learn of the change even when the audit log cannot be written.
    for (const { reason, trigger } of [reload || []].flat()) {
      emitReloadEvent(reloadEvents, workspace, reason, trigger);
    }
    const timestamp = Date.now();
    const facts = { id: shortId(), workspaceId: workspace.id, actor, timestamp };
    await recordAudit(workspace.path, { ...facts, action, target, summary });
    await push?.().catch(() => {});
    return jsonResponse(await answer(timestamp), status);
  });
}

/**
 * Waits for the host's decision, in which nothing is changed. What the host has agreed to must still be the place
 * afterwards, whatever links have changed.
 */
export async function requireApproval(
  context: WriteContext,
  action: string,
  { summary, details, paths: findPaths }: Question,
): Promise<void> {
  const { workspace, approvals, config, request, actor = { type: "remote" } } = context;
  if (config.approval.mode === "auto" || (await isApprovedBySender(context))) return;
  const paths = await findPaths();
  // Names that the writer has chosen stand in the summary; they are whole in the details and paths.
  const shown = { summary: plainLine(summary), details: approvalDetails(details), paths };
  const question = { workspaceId: workspace.id, action, ...shown };
  const { allowed, id, reason } = await approvals.requestApproval({ ...question, actor }, request.signal);
  if (!allowed) throw new ApiError(403, "write_denied", "Write request denied", { requestId: id, reason });

  await resolveWorkspace(config, workspace.id);
  const current = await findPaths();
  const path = paths.find((place, index) => place !== current[index]);
  if (path === undefined) return;
  const message = "The file's place changed while the write waited for approval";
  throw new ApiError(409, "write_target_changed", message, { path });
}

/** A host that writes itself says its yes with the request; it holds for nothing else. */
async function isApprovedBySender({ request, config, tokens }: WriteContext): Promise<boolean> {
  if (new URL(request.url).searchParams.get("approved") !== "true") return false;
  await requireHost(request, config, tokens);
  return true;
}

/** Where a file comes to lie; one whose links lead nowhere is refused by the write itself. */
function realPlace(root: string, path: string): Promise<string> {
  return writtenPath(root, path).catch(() => path);
}

/** For routes of which only some requests write. */
export function requireWriter(context: Pick<RouteContext, "config" | "actor">): void {
  ensureWritable(context.config);
  requireClientScope(context, "collaborator");
}
