// Lists what a plugin starts on this computer and whom it calls, for the people who decide about it.
import { plainLine, programLine } from "@tidewell/base/plain-line.ts";
import { ensurePlainObject, isText } from "@tidewell/base/values.ts";
import { settingsForDecision } from "../../platform/redaction/decision-text.ts";
import { programsOfCommand } from "../../workspace/trust/command-programs.ts";
import { allowedTools } from "./component-text.ts";
import type { CloudPluginResolved } from "./contracts.ts";
import { planServers } from "./mcp-servers.ts";

export interface PluginReach {
  /** Command lines of the programs, each behind its environment variables. */
  programs: string[];
  addresses: string[];
  /** Tools that the plugin's agents use without asking the person. */
  allowances: string[];
}

export function reachOf({ memberships }: CloudPluginResolved): PluginReach {
  const servers = memberships
    .filter(({ configObject }) => configObject.objectType === "mcp")
    .flatMap((membership) => [...planServers(membership).entries.values()])
    .map((entry) => ensurePlainObject(settingsForDecision(entry)));
  const textsOf = (type: string) =>
    memberships
      .filter(({ configObject }) => configObject.objectType === type)
      .map(({ configObject: { title, latestVersion } }) => ({
        title: plainLine(title),
        text: latestVersion?.rawSourceText ?? "",
      }));
  // Skills are included, as they can be called like commands.
  const inCommands = ["command", "skill"].flatMap((type) =>
    textsOf(type).flatMap(({ title, text }) =>
      programsOfCommand(text).map((line) => `${line} for the ${type} ${title}`),
    ),
  );
  return {
    programs: [...servers.filter(({ command }) => command !== undefined).map(programLine), ...inCommands],
    addresses: servers.flatMap(({ url }) => (isText(url) ? [plainLine(url)] : [])),
    allowances: textsOf("agent").flatMap(({ title, text }) => {
      const tools = allowedTools(text).map(plainLine);
      return tools.length > 0 ? [`${tools.join(", ")} for the agent ${title}`] : [];
    }),
  };
}
