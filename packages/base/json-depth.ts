// A value that is nested too deeply can be stored, and then fails in whatever walks through it later.
import { ApiError } from "./errors.ts";

/** Deeper than any real setting, and short of what readers refuse once the value stands in a larger one. */
const MAX_SETTING_DEPTH = 32;

/** For what a client wants to have stored. */
export function assertSettingDepth(value: unknown): void {
  if (!isDeeperThan(value, MAX_SETTING_DEPTH)) return;
  const message = `Settings must not be nested more than ${MAX_SETTING_DEPTH} levels deep`;
  throw new ApiError(400, "invalid_payload", message);
}

export function isDeeperThan(value: unknown, levels: number): boolean {
  if (typeof value !== "object" || value === null) return false;
  return levels === 0 || Object.values(value).some((child) => isDeeperThan(child, levels - 1));
}
