// Reads the settings of inbox and outbox from the environment: whether workspaces have them, and the largest upload.
import { envNumber, envText, parseFlag } from "@tidewell/base/env.ts";

const DEFAULT_INBOX_MAX_BYTES = 250_000_000;

export function resolveInboxEnabled(): boolean {
  return boxEnabled("TIDEWELL_INBOX_ENABLED");
}

export function resolveOutboxEnabled(): boolean {
  return boxEnabled("TIDEWELL_OUTBOX_ENABLED");
}

export function resolveInboxMaxBytes(): number {
  return Math.trunc(envNumber("TIDEWELL_INBOX_MAX_BYTES", DEFAULT_INBOX_MAX_BYTES));
}

/** Whether a box is on, which is the default. An unknown value switches it off. */
function boxEnabled(name: string): boolean {
  const value = envText(name);
  return value === undefined || parseFlag(value) === true;
}
