// Reads query parameters that are no texts.
import { parseFlag } from "@tidewell/base/env.ts";
import { ApiError } from "@tidewell/base/errors.ts";

/** Reads a boolean. Returns undefined if the parameter is missing. */
export function parseOptionalBoolean(value: string | null | undefined, name: string): boolean | undefined {
  if (value === null || value === undefined) return undefined;
  const flag = parseFlag(value);
  if (flag === undefined) throw new ApiError(400, "invalid_query", `${name} must be a boolean`);
  return flag;
}
