// What an extension action is to those who list it and to those who carry it out.
import type { JsonRecord } from "@tidewell/base/values.ts";

export interface ExtensionAction {
  extensionId: string;
  /** Unique within its extension. */
  action: string;
  title: string;
  /** For the model that chooses it. */
  description: string;
  /** A JSON Schema that tells callers what to send; each action checks its arguments itself. */
  inputSchema: JsonRecord;
}

/** The arguments and origin of one call, as the client gave them. */
export interface ActionCall {
  action: string;
  args: JsonRecord;
  /** Its `directory` and `worktree` are the caller's. */
  context: JsonRecord;
}
