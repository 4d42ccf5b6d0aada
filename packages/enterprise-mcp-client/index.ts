// A client for MCP servers behind OAuth. It keeps nothing itself: its caller gives it a place for that.
export { createEnterpriseMcpClient } from "./client.ts";
export { withoutMissingScope } from "./discovery.ts";
export {
  EnterpriseMcpAnswerError,
  EnterpriseMcpClientError,
  EnterpriseMcpSignInError,
  isOutage,
  ScopeNeededError,
} from "./errors.ts";
export type * from "./types.ts";
