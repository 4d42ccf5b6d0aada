// Opens a conversation that the control plane hands over to this computer. The command is done once the conversation
// has begun: the rest is between the person and the agent.
import type { RemoteSessionAssignment } from "./assignments.ts";
import { failureAt, type LocalExecutionOptions, openWorkspace } from "./local-thread.ts";

export interface RemoteSession {
  sessionId: string;
  workspaceId: string;
  /** Whether a prompt was sent. */
  started: boolean;
}

export async function executeDesktopRemoteSession(
  { title, prompt, model }: Pick<RemoteSessionAssignment, "title" | "prompt" | "model">,
  options: LocalExecutionOptions,
): Promise<RemoteSession> {
  const { workspaceId, client } = await openWorkspace(options);
  try {
    const { id, started } = await client.createThread({ title, prompt, model, signal: options.signal });
    return { sessionId: id, workspaceId, started };
  } catch (error) {
    throw failureAt(error, { workspaceId });
  }
}
