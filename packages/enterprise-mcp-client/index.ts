// A client for MCP servers behind OAuth. Its caller provides the storage.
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
