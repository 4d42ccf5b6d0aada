// The common part of all clients for MCP servers in this system (Streamable HTTP). Each client decides for itself how
// strict it is.
export { type AnswerBudget, AnswerLimitError, assertShallow, limitAnswers } from "./answer-limits.ts";
export { discard, INITIALIZED, introduction, McpExchange, type McpFetch } from "./exchange.ts";
export {
  isResponse,
  isStream,
  type McpMessage,
  parseMessage,
  readMessages,
  readResponse,
} from "./messages.ts";
