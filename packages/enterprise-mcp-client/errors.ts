// How operations fail. Texts of providers may hold tokens: they stay in the causes, out of the messages.
import { OAuthError } from "@modelcontextprotocol/sdk/server/auth/errors.js";
import type { EnterpriseMcpRequestPhase } from "./types.ts";

/** The pairs of code and phase that an operation fails with. */
export const FAILURES = {
  handshake: {
    code: "MCP_CONNECTION_HANDSHAKE_FAILED",
    operationPhase: "connection-handshake",
    text: "The connection to the MCP server could not be set up",
  },
  callback: {
    code: "MCP_AUTHORIZATION_CALLBACK_FAILED",
    operationPhase: "authorization-callback",
    text: "The sign-in to the MCP server could not be completed",
  },
  request: {
    code: "MCP_REQUEST_FAILED",
    operationPhase: "mcp-request",
    text: "The MCP server did not carry out the request",
  },
} as const;

export class EnterpriseMcpClientError extends Error {
  readonly code: string;
  readonly operationPhase: string;
  readonly requestPhase: EnterpriseMcpRequestPhase | null;

  constructor(
    failure: (typeof FAILURES)[keyof typeof FAILURES],
    requestPhase: EnterpriseMcpRequestPhase | null,
    cause: unknown,
  ) {
    super(`${failure.text}: ${reason(cause)}`, { cause });
    this.name = "EnterpriseMcpClientError";
    this.code = failure.code;
    this.operationPhase = failure.operationPhase;
    this.requestPhase = requestPhase;
  }
}

/** The provider answered, but not with what was asked for. */
export class EnterpriseMcpAnswerError extends Error {
  override readonly name = "EnterpriseMcpAnswerError";
  /** Given when the HTTP status was the refusal. */
  readonly httpStatus: number | undefined;

  constructor(message: string, httpStatus?: number) {
    super(message);
    this.httpStatus = httpStatus;
  }
}

/** There is no credential that the provider accepts, and none can be had without the user. */
export class SignInNeededError extends Error {
  override readonly name = "SignInNeededError";
}

function reason(cause: unknown): string {
  if (cause instanceof OAuthError) return `the authorization server answered "${cause.errorCode}".`;
  // Validation errors of the library list every value they didn't expect.
  if (cause instanceof Error && "issues" in cause) return "an answer had an unexpected form.";
  return cause instanceof Error ? cause.message : "unknown failure.";
}
