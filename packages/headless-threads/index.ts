// The agent's conversations in one workspace of a local server, for programs that run them without showing them.
export {
  createHeadlessThreadClient,
  type HeadlessThreadClient,
  type ThreadModel,
  ThreadRequestError,
} from "./client.ts";
export type { ThreadMessage, ThreadPart, ThreadSnapshot } from "./snapshot.ts";
