// What a plugin starts on this computer and whom it calls, for those who decide about it.
import { commandLine, plainLine } from "@tidewell/base/plain-line.ts";
import { ensurePlainObject, isText } from "@tidewell/base/values.ts";
import { sanitizeDiagnosticString } from "../../platform/redaction/diagnostic-text.ts";
import { redactManagedRuntimeValue } from "../../platform/redaction/redaction.ts";
import type { CloudPluginResolved } from "./contracts.ts";
import { planServers } from "./mcp-servers.ts";

export interface PluginReach {
  /** Command lines, behind the names of the variables that they are given. */
  programs: string[];
  addresses: string[];
}

/** Each of them, without credentials. */
export function reachOf({ memberships }: CloudPluginResolved): PluginReach {
  const servers = memberships
    .filter(({ configObject }) => configObject.objectType === "mcp")
    .flatMap((membership) => [...planServers(membership).entries.values()])
    .map((entry) => ensurePlainObject(redactManagedRuntimeValue(entry)));
  const programs = servers.flatMap(({ command, environment }) => {
    const variables = Object.keys(ensurePlainObject(environment)).map((name) => `${name}=…`);
    return Array.isArray(command) ? [plainLine([...variables, commandLine(command)].join(" "))] : [];
  });
  return {
    programs: programs.map(sanitizeDiagnosticString),
    addresses: servers.flatMap(({ url }) => (isText(url) ? [sanitizeDiagnosticString(plainLine(url))] : [])),
  };
}
