// Removes credentials from configurations that viewers read.
import { hasClientScope } from "../core/auth.ts";
import type { RouteContext } from "../core/route-table.ts";
import {
  redactManagedRuntimeConfigContent,
  redactManagedRuntimeValue,
} from "../platform/redaction/redaction.ts";

export function shownTo(context: RouteContext, value: unknown): unknown {
  return hasClientScope(context, "collaborator") ? value : redactManagedRuntimeValue(value);
}

/** Like `shownTo`, for the raw text of a configuration file. */
export function textShownTo(context: RouteContext, text: string | null): string | null {
  const asIs = text === null || hasClientScope(context, "collaborator");
  return asIs ? text : redactManagedRuntimeConfigContent(text);
}
