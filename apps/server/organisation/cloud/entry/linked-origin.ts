// Reads the control plane that this installation was linked to through its organisation. It may get the member's
// credentials: the desktop recorded it when the link was completed, and no request can change it.

import { parseUrl } from "@tidewell/base/http-url.ts";
import { readJsoncFile } from "@tidewell/base/jsonc.ts";
import { isRecord, nonBlank } from "@tidewell/base/values.ts";
import { desktopBootstrapPath } from "@tidewell/paths";
import { ORGANIZATION_LINK_KEY } from "@tidewell/types";

const MAX_BOOTSTRAP_BYTES = 1024 * 1024;

export interface LinkedOriginOptions {
  /** A file to read instead of the desktop's own. */
  path?: string;
  signal?: AbortSignal;
}

/**
 * Returns the exact https origin, or null. Reads the file each time. Only throws when the signal fires, with the
 * signal's reason.
 */
export async function readLinkedOrvikOrigin(options: LinkedOriginOptions = {}): Promise<string | null> {
  const { path = desktopBootstrapPath(), signal } = options;
  if (!nonBlank(path)) return null;
  try {
    const limits = { allowInvalid: true, maxBytes: MAX_BOOTSTRAP_BYTES, signal };
    const { data } = await readJsoncFile(path, {}, limits);
    const link = isRecord(data) ? data[ORGANIZATION_LINK_KEY] : undefined;
    return isRecord(link) && nonBlank(link.completedAt) ? exactEnterpriseOrigin(link.baseUrl) : null;
  } catch {
    signal?.throwIfAborted();
    return null;
  }
}

/** Returns the origin of a plain https address, with or without a path. Returns null for all other values. */
export function exactEnterpriseOrigin(value: unknown): string | null {
  const url = parseUrl(value);
  if (url?.protocol !== "https:") return null;
  return url.username || url.password || url.search || url.hash ? null : url.origin;
}
