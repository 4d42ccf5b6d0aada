// Tells a workspace's clients when something that the engine reads has changed. Recording a change never reloads the
// engine.
import type {
  ReloadEvent,
  ReloadEvents,
  ReloadReason,
  ReloadTrigger,
  WorkspaceInfo,
} from "../../platform/model/types.ts";

/** Events within this time count as one change: the write route and the watcher both report the same file. */
const SAME_CHANGE_MS = 1_500;
const EVENTS_PER_WORKSPACE = 200;

export class ReloadEventStore implements ReloadEvents {
  readonly #events = new Map<string, ReloadEvent[]>();
  #seq = 0;

  recordDebounced(workspaceId: string, reason: ReloadReason, trigger: ReloadTrigger): void {
    const timestamp = Date.now();
    const kept = this.list(workspaceId).filter(
      (event) => !(timestamp - event.timestamp < SAME_CHANGE_MS && isSameChange(event, reason, trigger)),
    );
    kept.push({ seq: ++this.#seq, timestamp, reason, trigger });
    this.#events.set(workspaceId, kept.slice(-EVENTS_PER_WORKSPACE));
  }

  list(workspaceId: string): ReloadEvent[] {
    return [...(this.#events.get(workspaceId) ?? [])];
  }
}

export function emitReloadEvent(
  events: ReloadEvents,
  workspace: Pick<WorkspaceInfo, "id">,
  reason: ReloadReason,
  trigger: ReloadTrigger,
): void {
  events.recordDebounced(workspace.id, reason, trigger);
}

export function buildConfigTrigger(path: string): ReloadTrigger {
  const name = path.split(/[/\\]/).findLast(Boolean) ?? "opencode.json";
  return { type: "config", name, action: "updated", path };
}

function isSameChange(event: ReloadEvent, reason: ReloadReason, trigger: ReloadTrigger): boolean {
  const known = event.trigger;
  return (
    event.reason === reason &&
    known.type === trigger.type &&
    known.name === trigger.name &&
    known.action === trigger.action
  );
}
