// How the organisation's AI gateway says that a member has used up the allowance.

export const GATEWAY_USAGE_LIMIT_ERROR_CODE = "gateway_usage_limit_reached";
export const GATEWAY_QUOTA_MESSAGE = "You have reached your AI Gateway usage limit.";

/** The answer's status alone: worth reading the body, not yet a proof. */
export function hasGatewayUsageLimitHttpMarker(response: { status: number }): boolean {
  return response.status === 429;
}

/** The `error` member of the answer's body. */
export function isGatewayUsageLimitError(error: Readonly<Record<string, unknown>>): boolean {
  return (
    error.code === GATEWAY_USAGE_LIMIT_ERROR_CODE &&
    error.source === "tidewell_gateway" &&
    error.type === "usage_limit_error" &&
    error.message === GATEWAY_QUOTA_MESSAGE
  );
}
