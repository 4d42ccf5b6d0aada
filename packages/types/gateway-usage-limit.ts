// Recognises the answer of the organisation's AI gateway to a member whose allowance is used up.

export const GATEWAY_USAGE_LIMIT_ERROR_CODE = "gateway_usage_limit_reached";
export const GATEWAY_QUOTA_MESSAGE = "You have reached your AI Gateway usage limit.";

/** Checks the status only. If true, the body is worth reading, but nothing is proven yet. */
export function hasGatewayUsageLimitHttpMarker(response: { status: number }): boolean {
  return response.status === 429;
}

/** Checks the `error` member of the answer's body. */
export function isGatewayUsageLimitError(error: Readonly<Record<string, unknown>>): boolean {
  return (
    error.code === GATEWAY_USAGE_LIMIT_ERROR_CODE &&
    error.source === "tidewell_gateway" &&
    error.type === "usage_limit_error" &&
    error.message === GATEWAY_QUOTA_MESSAGE
  );
}
