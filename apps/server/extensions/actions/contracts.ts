// What an extension action is, for clients that list actions and for the code that runs them.
import type { JsonRecord } from "@tidewell/base/values.ts";

export interface ExtensionAction {
  extensionId: string;
  /** Name of the action, unique within its extension. */
  action: string;
  title: string;
  /** Description for the model that chooses the action. */
  description: string;
  /** A JSON Schema that tells callers what to send. Each action checks its arguments itself. */
  inputSchema: JsonRecord;
}

/** The arguments and origin of one call, as the client gave them. */
export interface ActionCall {
  action: string;
  args: JsonRecord;
  /** Where the call comes from. `directory` and `worktree` are the caller's folders. */
  context: JsonRecord;
}
