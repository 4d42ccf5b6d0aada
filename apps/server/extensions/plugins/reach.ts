// What a plugin starts on this computer and whom it calls, for those who decide about it.
import { plainLine, programLine } from "@tidewell/base/plain-line.ts";
import { ensurePlainObject, isText } from "@tidewell/base/values.ts";
import { settingsForDecision } from "../../platform/redaction/decision-text.ts";
import type { CloudPluginResolved } from "./contracts.ts";
import { planServers } from "./mcp-servers.ts";

export interface PluginReach {
  /** Command lines, behind the variables that they are given. */
  programs: string[];
  addresses: string[];
}

/** In a command's text: its output takes the place of the mark as soon as the command is used. */
const SHELL_MARK = /!`([^`]+)`/g;

export function reachOf({ memberships }: CloudPluginResolved): PluginReach {
  const servers = memberships
    .filter(({ configObject }) => configObject.objectType === "mcp")
    .flatMap((membership) => [...planServers(membership).entries.values()])
    .map((entry) => ensurePlainObject(settingsForDecision(entry)));
  const inCommands = memberships
    .filter(({ configObject }) => configObject.objectType === "command")
    .flatMap(({ configObject: { title, latestVersion } }) =>
      [...(latestVersion?.rawSourceText ?? "").matchAll(SHELL_MARK)].map(
        ([, line]) => `${programLine({ command: ["sh", "-c", line] })} for the command ${plainLine(title)}`,
      ),
    );
  return {
    programs: [...servers.filter(({ command }) => command !== undefined).map(programLine), ...inCommands],
    addresses: servers.flatMap(({ url }) => (isText(url) ? [plainLine(url)] : [])),
  };
}
