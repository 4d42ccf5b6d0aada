// What all clients of MCP servers in this system have in common (Streamable HTTP). How strictly each takes a server at
// its word is its own affair.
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
