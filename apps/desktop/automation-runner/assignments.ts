// Reads the work that the control plane hands out.
import { asText, ensurePlainObject, isRecord, isText } from "@tidewell/base/values.ts";

export type WorkItem = { kind: "run"; id: string } | { kind: "command"; id: string };

export interface Model {
  providerId: string;
  modelId: string;
  variant?: string;
}

export interface AutomationAssignment {
  runId: string;
  /** Returned to the control plane exactly as received. */
  attempt: unknown;
  automationName: string;
  instructions?: string;
  model?: Model;
  /** The workspace to which the Automation is pinned. */
  workspaceId?: string;
  timeoutMs?: number;
}

export interface RemoteSessionAssignment {
  commandId: string;
  title: string;
  prompt?: string;
  model?: Model;
}

/** Reads the list of work, and leaves out the kinds that this version doesn't know. */
export function readWorkItems(answer: unknown): WorkItem[] {
  const { items } = ensurePlainObject(answer);
  return (Array.isArray(items) ? items : []).flatMap((item): WorkItem[] => {
    const { kind, commandId, runId } = ensurePlainObject(item);
    const isCommand = kind === "remote_session_create";
    const id = asText(isCommand ? commandId : runId);
    return id ? [{ kind: isCommand ? "command" : "run", id }] : [];
  });
}

/** Reads a claimed Automation. `claimedId` stands in where the assignment names no run of its own. */
export function readAutomationAssignment(
  answer: unknown,
  claimedId: string,
): AutomationAssignment | undefined {
  const { assignment } = ensurePlainObject(answer);
  if (!isRecord(assignment)) return undefined;
  const { runId, attempt, automationName, instructions, model, workspaceId, timeoutMs } = assignment;
  return {
    runId: asText(runId) || claimedId,
    attempt,
    automationName: asText(automationName),
    instructions: isText(instructions) ? instructions : undefined,
    model: readModel(model),
    workspaceId: asText(workspaceId) || undefined,
    timeoutMs: typeof timeoutMs === "number" ? timeoutMs : undefined,
  };
}

export function readRemoteSessionAssignment(
  answer: unknown,
  claimedId: string,
): RemoteSessionAssignment | undefined {
  const { assignment } = ensurePlainObject(answer);
  if (!isRecord(assignment)) return undefined;
  const { commandId, title, prompt, model } = assignment;
  return {
    commandId: asText(commandId) || claimedId,
    title: asText(title),
    prompt: isText(prompt) ? prompt : undefined,
    model: readModel(model),
  };
}

function readModel(model: unknown): Model | undefined {
  const { providerId, modelId, variant } = ensurePlainObject(model);
  if (!isText(providerId) || !isText(modelId)) return undefined;
  return { providerId, modelId, variant: isText(variant) ? variant : undefined };
}
