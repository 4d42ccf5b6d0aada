// The host approves changes of files at their places, and links may not move these while it decides.
import type { RouteContext } from "../core/route-table.ts";
import type { WorkspaceInfo } from "../platform/model/types.ts";
import { findEntriesWithin } from "../workspace/files/real-place.ts";
import { type ApprovalInput, placeChanged, requireApproval } from "./write-pattern.ts";

/**
 * As `requireApproval`, for changes that replace, move or remove directory entries. A place that leads out of the
 * workspace is left to the change itself, which refuses it.
 */
export async function requirePlacesApproval(
  context: RouteContext,
  workspace: WorkspaceInfo,
  input: Omit<ApprovalInput, "workspaceId">,
): Promise<void> {
  const approved = await findEntriesWithin(workspace.path, input.paths);
  await requireApproval(context, { ...input, workspaceId: workspace.id });
  const current = await findEntriesWithin(workspace.path, input.paths);
  const moved = input.paths.find((_, index) => {
    const [before, now] = [approved[index], current[index]];
    return before !== undefined && now !== undefined && before !== now;
  });
  if (moved !== undefined) throw placeChanged(moved);
}
