// Refuses values that are nested too deeply. They could be stored, but later steps that walk through them would fail.
import { ApiError } from "./errors.ts";

/** Deeper than any real setting. Still below the limit of readers once the value is part of a larger one. */
const MAX_SETTING_DEPTH = 32;

/** Checks a value that a client wants to store. */
export function assertSettingDepth(value: unknown): void {
  if (!isDeeperThan(value, MAX_SETTING_DEPTH)) return;
  const message = `Settings must not be nested more than ${MAX_SETTING_DEPTH} levels deep`;
  throw new ApiError(400, "invalid_payload", message);
}

export function isDeeperThan(value: unknown, levels: number): boolean {
  if (typeof value !== "object" || value === null) return false;
  return levels === 0 || Object.values(value).some((child) => isDeeperThan(child, levels - 1));
}
