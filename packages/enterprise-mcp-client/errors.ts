// Errors of the operations. They contain no words of a provider, which may hold tokens: errors get printed.
import { OAuthError } from "@modelcontextprotocol/sdk/server/auth/errors.js";
import type { EnterpriseMcpRequestPhase } from "./types.ts";

/** Code and phase for each kind of failed operation. */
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
    const told = inOwnWords(cause);
    super(`${failure.text}: ${told instanceof Error ? told.message : "unknown failure."}`, { cause: told });
    this.name = "EnterpriseMcpClientError";
    this.code = failure.code;
    this.operationPhase = failure.operationPhase;
    this.requestPhase = requestPhase;
  }
}

/** The provider has answered, but not as expected. */
export class EnterpriseMcpAnswerError extends Error {
  override readonly name = "EnterpriseMcpAnswerError";
  /** Set when the provider has refused by this HTTP status. */
  readonly httpStatus: number | undefined;

  constructor(message: string, httpStatus?: number) {
    super(message);
    this.httpStatus = httpStatus;
  }
}

/** The credential is valid, but doesn't allow this request. A sign-in that asks for `scope` may help. */
export class ScopeNeededError extends EnterpriseMcpAnswerError {
  readonly scope: string;

  constructor(scope: string) {
    super("the MCP server wants a sign-in that allows more.", 403);
    this.scope = scope;
  }
}

/** There is no accepted credential, and none can be had without the user. */
export class SignInNeededError extends Error {
  override readonly name = "SignInNeededError";
}

/** The user came back from the sign-in page, but without a usable result. */
export class EnterpriseMcpSignInError extends Error {
  override readonly name = "EnterpriseMcpSignInError";
  readonly reason: "ended" | "foreign" | "refused";

  constructor(reason: EnterpriseMcpSignInError["reason"], message: string) {
    super(message);
    this.reason = reason;
  }
}

/** Whether a request has only failed for the moment: without any answer, or with a status that says so. */
export function isOutage(httpStatus: number | undefined): boolean {
  return httpStatus === undefined || httpStatus === 408 || httpStatus === 429 || httpStatus >= 500;
}

function inOwnWords(cause: unknown): unknown {
  if (cause instanceof OAuthError) {
    return new EnterpriseMcpAnswerError(`the authorization server answered "${cause.errorCode}".`);
  }
  const isOddAnswer = cause instanceof SyntaxError || (cause instanceof Error && "issues" in cause);
  return isOddAnswer ? new EnterpriseMcpAnswerError("an answer had an unexpected form.") : cause;
}
