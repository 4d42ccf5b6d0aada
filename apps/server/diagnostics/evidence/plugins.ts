// Turns engine plugins into names that may be shown, and looks for the product's own plugin for Connect among them.
import { isAbsolute, posix } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { parseUrl } from "@tidewell/base/http-url.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { REDACTED_DIAGNOSTIC_LABEL } from "@tidewell/types";
import type { DiagnosticTextGate } from "../text-safety.ts";

export interface PluginEvidence {
  labels: string[];
  hasConnectPlugin: boolean;
}

/** Whether a plugin's file is gone. The engine ignores such a plugin without a word. */
export async function hasLostFile(specs: readonly string[]): Promise<boolean> {
  const files = specs.flatMap((spec) => {
    if (isAbsolute(spec)) return [spec];
    return spec.startsWith("file:") && URL.canParse(spec) ? [fileURLToPath(spec)] : [];
  });
  return (await Promise.all(files.map(exists))).includes(false);
}

const CONNECT_PLUGIN_LABEL = "tidewell-extensions-preview";
const MAX_LABELS = 100;
/** Limited, as a workspace can name any number of plugins, and each name takes time to judge. */
const MAX_LABELLED_SPECS = 200;
const MAX_LABEL_LENGTH = 160;

const DRIVE_PATH = /^[a-z]:[\\/]/i;
const URL_LIKE = /^(?:[a-z][a-z0-9+.-]*:|\/\/)/i;
const HIERARCHICAL = /^(?:[a-z][a-z0-9+.-]*:)?\/\/|^file:/i;

export function inspectPlugins(
  reported: readonly string[],
  expected: readonly string[],
  gate: DiagnosticTextGate,
): PluginEvidence {
  const labels = reported.slice(0, MAX_LABELLED_SPECS).flatMap((spec) => pluginLabel(spec, gate) ?? []);
  const canonical = expected.find((spec) => pluginLabel(spec, gate) === CONNECT_PLUGIN_LABEL);
  const identity = canonical === undefined ? undefined : pluginSpecIdentity(canonical);
  return {
    labels: [...new Set(labels)].slice(0, MAX_LABELS),
    hasConnectPlugin: reported.some((spec) => pluginSpecIdentity(spec) === identity),
  };
}

/** Returns a package's name without its version, or a file's name without folder and extension. */
export function pluginLabel(given: string, gate: DiagnosticTextGate): string | null {
  const spec = given.trim();
  const isUrl = URL_LIKE.test(spec) && !DRIVE_PATH.test(spec);
  if (spec.startsWith("@") || (!isUrl && !/[\\/]/.test(spec))) {
    const version = spec.indexOf("@", 1);
    return gate.label(version < 0 ? spec : spec.slice(0, version), MAX_LABEL_LENGTH);
  }
  const path = isUrl ? urlPath(spec) : spec;
  if (path === undefined) return REDACTED_DIAGNOSTIC_LABEL;
  return gate.label(posix.parse(path.replaceAll("\\", "/")).name, MAX_LABEL_LENGTH);
}

/**
 * Returns the same text for two specs that make the engine load the same file. The engine turns paths into file URLs.
 */
function pluginSpecIdentity(spec: string): string {
  if (spec.startsWith("file://")) return parseUrl(spec)?.href ?? spec;
  if (!isAbsolute(spec) && !DRIVE_PATH.test(spec)) return spec;
  try {
    return pathToFileURL(spec).href;
  } catch {
    return spec;
  }
}

/** Returns the path alone, without host, credentials, query and fragment. Returns undefined if it names no file. */
function urlPath(spec: string): string | undefined {
  const path = parseUrl(spec.startsWith("//") ? `https:${spec}` : spec)?.pathname;
  if (!path || path.endsWith("/") || !HIERARCHICAL.test(spec)) return undefined;
  try {
    return decodeURIComponent(path);
  } catch {
    return undefined;
  }
}
