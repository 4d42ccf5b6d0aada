// Carries out a client's write, from the host's approval to the answer. The route has checked the caller's access
// before.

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
import { withOwnWork } from "../workspace/trust/own-work.ts";
import { resolveWorkspace } from "./resolve.ts";

export type WriteContext = Omit<RouteContext, "params" | "url"> & { workspace: WorkspaceInfo };

export interface ClientWrite {
  /** The name of the write for the host and the audit log, such as "skills.upsert". */
  action: string;
  /** The file that is written, or one that stands for the changed data. */
  target: string;
  /** The question for the host. Leave it out only for a write that has no effect by itself. */
  ask?: Pick<Question, "summary" | "details"> & Partial<Question>;
  /** Runs everything after the host's approval, for example within a lock or a queue. */
  within?: <T>(work: () => Promise<T>) => Promise<T>;
  act: () => Promise<Outcome>;
}

export interface Question {
  /** Says in the present tense what would happen. */
  summary: string;
  /** The facts for the decision, such as a command line, an address, folders or the changed text. */
  details: string | JsonRecord;
  /** Finds the files that would be changed. By default, this is the target's real place. */
  paths: () => Promise<string[]>;
}

export interface Outcome {
  /** Says in the past tense what has happened. */
  summary: string;
  /** The target, if it was found only during the write. */
  target?: string;
  /** The written files, if the target only stands for them. */
  files?: string[];
  /** Only set when the engine or clients must read data again. */
  reload?: ReloadNotice | ReloadNotice[] | false;
  /** Sends the change to the running engine. The write succeeds even if this fails. */
  push?: () => Promise<unknown>;
  /** Makes the answer's body after all other steps. `timestamp` is the time of the audit entry. */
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
  const writtenPlaces = ({ target = write.target, files = [target] }: Outcome) => files;
  if (ask) await requireApproval(context, action, { paths, ...ask });
  return within(async () => {
    // Check again: after an upload or a queue, the workspace or its folder may be gone.
    await resolveWorkspace(config, workspace.id);
    const {
      summary,
      target = write.target,
      reload,
      push,
      answer = () => ({ ok: true }),
      status,
    } = await withOwnWork(config.folderGuard, workspace.path, act, writtenPlaces);
    // Send the event first: clients must get it even when the audit log can't be written.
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
 * Waits for the host's decision, and changes nothing meanwhile. Links may change during the wait, so the approved
 * places are compared with the present ones afterwards.
 */
export async function requireApproval(
  context: WriteContext,
  action: string,
  { summary, details, paths: findPaths }: Question,
): Promise<void> {
  const { workspace, approvals, config, request, actor = { type: "remote" } } = context;
  if (config.approval.mode === "auto" || (await isApprovedBySender(context))) return;
  const paths = await findPaths();
  // Make the summary a plain line, as the writer may have chosen names in it. Details and paths show them whole.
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

/** Whether the host itself sends the request with its approval. The approval counts for this request only. */
async function isApprovedBySender({ request, config, tokens }: WriteContext): Promise<boolean> {
  if (new URL(request.url).searchParams.get("approved") !== "true") return false;
  await requireHost(request, config, tokens);
  return true;
}

/** Returns the place where a file would be written. If its links lead nowhere, the write itself refuses. */
function realPlace(root: string, path: string): Promise<string> {
  return writtenPath(root, path).catch(() => path);
}

/** Checks that the caller may write. For routes that also accept requests without a write. */
export function requireWriter(context: Pick<RouteContext, "config" | "actor">): void {
  ensureWritable(context.config);
  requireClientScope(context, "collaborator");
}
