// Where the engine's own defaults would undo what the person has decided. The list of plugins in its configuration is
// fixed, so the one that brings the operating rules carries these, too.
import type { EnginePlugin } from "../plugin-host.ts";
import { keepNamesUsable } from "./agent-names.ts";
import { commandEnvironment, hideLogin, liftInstallLimits } from "./command-environment.ts";
import { keepSomebodyToAnswer } from "./default-agent.ts";
import { keepFormerNames } from "./former-names.ts";
import { switchOffFreeProvider } from "./free-provider.ts";
import { compareNoFolders, refuseLargeChange } from "./large-changes.ts";
import { hideLongNames } from "./long-names.ts";
import { keepOrganisationLimits } from "./organisation-limits.ts";
import { keepNarrowerRules } from "./run-mode-rules.ts";
import { decideSkillsEarly } from "./skill-rules.ts";

hideLogin();

export const groundRules = (folder: string): EnginePlugin => ({
  commandEnvironment,
  beforeTool: (tool, args) => refuseLargeChange(tool, args, folder),
  configure(config) {
    keepNamesUsable(config);
    keepFormerNames(config);
    switchOffFreeProvider(config);
    keepNarrowerRules(config);
    hideLongNames(config);
    decideSkillsEarly(config);
    keepSomebodyToAnswer(config);
    liftInstallLimits(config);
    compareNoFolders(config);
    keepOrganisationLimits(config);
  },
});
