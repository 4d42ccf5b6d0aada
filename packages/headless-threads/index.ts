// A client for the agent's conversations in one workspace of a local server. Programs use it to run conversations
// without showing them.
export {
  createHeadlessThreadClient,
  type HeadlessThreadClient,
  type ThreadModel,
  ThreadRequestError,
} from "./client.ts";
export type { ThreadMessage, ThreadPart, ThreadSnapshot } from "./snapshot.ts";
