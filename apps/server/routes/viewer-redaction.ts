// Removes credentials from configurations that viewers read.
import { hasClientScope } from "../core/auth.ts";
import type { RouteContext } from "../core/route-table.ts";
import { settingsForViewers, settingsTextForViewers } from "../platform/redaction/viewer-settings.ts";

/** `path` tells where the value stands in the configuration. */
export function shownTo(context: RouteContext, value: unknown, path?: readonly string[]): unknown {
  return hasClientScope(context, "collaborator") ? value : settingsForViewers(value, path);
}

/** Like `shownTo`, for the raw text of a configuration file. */
export function textShownTo(context: RouteContext, text: string | null): string | null {
  const asIs = text === null || hasClientScope(context, "collaborator");
  return asIs ? text : settingsTextForViewers(text);
}
