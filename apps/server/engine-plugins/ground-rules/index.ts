// Where the engine's own defaults would undo what the person has decided. The list of plugins in its configuration is
// fixed, so the one that brings the operating rules carries these, too.
import { holdBackServers } from "../../engine/sync/mcp/held-back-servers.ts";
import type { EnginePlugin } from "../plugin-host.ts";
import { keepNamesUsable } from "./agent-names.ts";
import { commandEnvironment, hideLogin } from "./command-environment.ts";
import { keepSomebodyToAnswer } from "./default-agent.ts";
import { switchOffFreeProvider } from "./free-provider.ts";
import { compareNoFolders, refuseLargeChange } from "./large-changes.ts";
import { followLinksIntoFolder } from "./linked-paths.ts";
import { hideLongNames } from "./long-names.ts";
import { keepOrganisationLimits, serverSettings } from "./organisation-limits.ts";
import { keepNarrowerRules } from "./run-mode-rules.ts";
import { decideSkillsEarly } from "./skill-rules.ts";

hideLogin();

export const groundRules = (folder: string): EnginePlugin => ({
  commandEnvironment,
  async beforeTool(tool, args) {
    await followLinksIntoFolder(args, folder);
    await refuseLargeChange(tool, args, folder);
  },
  configure(config) {
    // First: whatever fails ends the list.
    holdBackServers(config, serverSettings());
    keepNamesUsable(config);
    switchOffFreeProvider(config);
    keepNarrowerRules(config);
    hideLongNames(config);
    decideSkillsEarly(config);
    keepSomebodyToAnswer(config);
    compareNoFolders(config);
    keepOrganisationLimits(config);
  },
});
