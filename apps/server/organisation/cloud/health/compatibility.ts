// Lists what this server and its engine support, for people who read a health report on another computer.
import { readFile } from "node:fs/promises";
import { hashToken } from "@tidewell/base/digests.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { tidewellPluginPath } from "../../../engine/configuration/plugin-paths.ts";
import { OPENCODE_VERSION, SERVER_VERSION } from "../../../platform/model/versions.ts";
import { sanitizeDiagnosticString } from "../../../platform/redaction/diagnostic-text.ts";
import { shareUnlessFailed } from "../../../platform/store/runtime-db.ts";
import type { CompatibilitySnapshot, FlatRecord } from "../contracts.ts";
import type { CloudMcpInspection } from "./engine-inspection.ts";
import { experimentalProviderToolsFromProjection } from "./provider-projection.ts";

/**
 * The order here is also the order of `pluginFileHashes` in the snapshot, since `Promise.all`
 * keeps the order of its input.
 */
const PLUGINS = ["tidewell-extensions-preview", "tidewell-capabilities-knowledge"];
const TOOL_ID_FAILURES = ["opencode_tool_ids_unsupported", "opencode_tool_ids_unavailable"];
/** Hashes by path. The files are large, and the engine has reports made with each message. */
const hashes = new Map<string, Promise<string>>();

/**
 * Works from an inspection that has already been made and doesn't ask the engine again. The only
 * reading done here is that of the plugin files.
 */
export async function compatibilitySnapshot(input: {
  app: FlatRecord | undefined;
  directory: string | null;
  inspection: CloudMcpInspection;
}): Promise<CompatibilitySnapshot> {
  const { app, directory, inspection } = input;
  const { failures, providerProjection, pluginCanaries } = inspection;
  // A projection that lacks the tools was still made, so `provider_tool_projection_missing`
  // doesn't count against the feature. With another code of the same stage,
  // `providerToolProjection` becomes false even if the projection was checked.
  const hasProjectionFault = failures.some(
    ({ stage, code }) => stage === "provider_projection" && code !== "provider_tool_projection_missing",
  );
  return {
    tidewell: { serverVersion: SERVER_VERSION, app: app ?? null },
    opencode: { ...inspection.opencodeVersion, expectedVersion: OPENCODE_VERSION },
    pluginFileHashes: await Promise.all(PLUGINS.map(pluginFileHash)),
    supportedFeatures: {
      dynamicMcp: true,
      directoryScoping: directory !== null,
      toolIds: !failures.some(({ code }) => TOOL_ID_FAILURES.includes(code)),
      providerToolProjection: providerProjection.checked && !hasProjectionFault,
      pluginCanaries: pluginCanaries.expected.length > 0,
    },
    experimentalToolIds: inspection.experimentalToolIds,
    experimentalProviderTools: experimentalProviderToolsFromProjection(providerProjection),
  };
}

/**
 * Turns a failure into an entry with a null hash. If it threw instead, one unreadable file would
 * reject the `Promise.all` in `compatibilitySnapshot` and the whole snapshot would be lost.
 */
async function pluginFileHash(name: string): Promise<CompatibilitySnapshot["pluginFileHashes"][number]> {
  try {
    const path = tidewellPluginPath(name);
    const hash = async () => hashToken(await readFile(path, "utf8"));
    // The `await` has to stay inside the `try`, or a failed read would get past the `catch`.
    return { name, sha256: await shareUnlessFailed(hashes, path, hash) };
  } catch (error) {
    // The message of a failed read usually names the file's full path, so it goes through the
    // sanitizer before it enters the report.
    return { name, sha256: null, error: sanitizeDiagnosticString(errorMessage(error)) };
  }
}
