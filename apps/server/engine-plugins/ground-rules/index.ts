// Corrects defaults of the engine that would undo the person's decisions. The configuration's list of plugins is fixed,
// so the plugin with the manual includes these corrections.
import { resolve } from "node:path";
import { asText } from "@tidewell/base/values.ts";
import { keepTemporaryFolder } from "../../engine/process/temporary-folder.ts";
import { holdBackServers } from "../../engine/sync/mcp/held-back-servers.ts";
import { personFiles } from "../person-files/index.ts";
import type { EngineContext, EnginePlugin } from "../plugin-host.ts";
import { keepNamesUsable } from "./agent-names.ts";
import { nameBrokenFiles } from "./broken-code.ts";
import { commandEnvironment, hideLogin, keepOpenedPrograms } from "./command-environment.ts";
import { CommandTexts } from "./command-texts.ts";
import { keepSomebodyToAnswer } from "./default-agent.ts";
import { fillEmptySummary } from "./empty-summaries.ts";
import { refuseEndlessFile } from "./endless-files.ts";
import { EndlessTurns } from "./endless-turns.ts";
import { refuseForbiddenFile } from "./forbidden-files.ts";
import { switchOffFreeProvider } from "./free-provider.ts";
import { openKeptCopies } from "./kept-copies.ts";
import { giveRealPaths } from "./linked-paths.ts";
import { hideLongNames } from "./long-names.ts";
import { MarkShell } from "./mark-shell.ts";
import { keepOrganisationLimits, serverSettings } from "./organisation-limits.ts";
import { keepStricterRules } from "./permission-rules.ts";
import { publishOnlyByChoice } from "./published-conversations.ts";
import { keepServersApart } from "./servers-of-folder.ts";
import { refuseSilentDrive } from "./silent-drives.ts";
import { decideSkillsEarly } from "./skill-rules.ts";
import { waitForSlowModels } from "./slow-models.ts";
import { limitSnapshots } from "./snapshots.ts";
import { afterAttaching, afterReading, StrangeInstructions } from "./strange-instructions.ts";
import { markUnusualLine, restoreLines } from "./unusual-lines.ts";
import { beforeWriting } from "./written-files.ts";

// This call and the two below run once, when the module is loaded, and so before `groundRules` can
// be called. What they set up holds for the whole process, not for one engine context.
hideLogin();
/** Whether the agent can open something on the person's screen. */
export const canOpenPrograms = keepOpenedPrograms();
nameBrokenFiles();

/**
 * Builds the hooks for one engine context. The objects created here live as long as the hooks and
 * carry state from one to another: `shell`, for instance, is set up in `configure`, and then used
 * before commands and for their environment. A second call gets objects of its own.
 */
export function groundRules(engine: EngineContext): EnginePlugin & Required<Pick<EnginePlugin, "tools">> {
  const shell = new MarkShell();
  // Takes a function in place of the path, as `configure` hasn't run yet. The path is thus looked
  // up when it is needed.
  const texts = new CommandTexts(engine, () => shell.path);
  const turns = new EndlessTurns(engine);
  const strange = new StrangeInstructions(engine.directory);
  const files = personFiles(engine);
  return {
    tools: files.tools,
    afterLocalTool: files.afterLocalTool,
    beforeCommand: (call, parts) => texts.beforeCommand(call, parts),
    async beforeStoring(parts, message) {
      await afterAttaching(parts);
      await texts.beforeStoring(parts, message);
    },
    beforeSystem: (system) => strange.beforeSystem(system),
    // The steps share one list of messages and wait for each other, so `fillEmptySummary` comes
    // last and meets the messages as the others have left them.
    async beforeModel(messages, isSummary) {
      await restoreLines(messages, engine);
      await files.beforeModel(messages, isSummary);
      await turns.beforeModel(messages, isSummary);
      await fillEmptySummary(messages, engine);
    },
    onIdle: (sessionId) => turns.onIdle(sessionId),
    // Where both have a variable of the same name, the one of `shell` wins, as it is spread last.
    commandEnvironment: () => ({ ...commandEnvironment(), ...shell.environment() }),
    async beforeTool(tool, args, sessionId) {
      await keepTemporaryFolder(process.env);
      if (tool === "bash") {
        shell.requirePlace();
        markUnusualLine(args);
      }
      if (tool === "task") texts.beforeTask(args);
      // Check the drive first: every step below looks at the path, and would hang with it.
      await refuseSilentDrive(tool, args, engine.directory);
      // Nothing is returned here, so real paths can reach the checks below only through `args`
      // itself. Keep it ahead of them, or they would judge the path as the model wrote it.
      await giveRealPaths(tool, args, engine.directory);
      await refuseEndlessFile(tool, args, engine.directory);
      // Throws for a forbidden file, so `files.beforeTool` doesn't get to see the call. The
      // session is needed to find the agent at work, whose own rules may lift a ban.
      await refuseForbiddenFile(tool, args, engine, sessionId);
      await files.beforeTool(tool, args, sessionId);
    },
    async aroundTool(tool, args) {
      if (tool !== "read") return beforeWriting(tool, args, engine.directory);
      // A relative path begins in the opened folder: with "/work" opened, "src/a.ts" becomes
      // "/work/src/a.ts", while an absolute path stays as it is.
      const file = resolve(engine.directory, asText(args.filePath));
      return (answer) => afterReading(file, answer);
    },
    // Each step changes the same `config` in place and builds on the steps before it, so their
    // order matters. An error ends the sequence and still reaches the caller.
    configure(config) {
      try {
        keepServersApart(config, engine);
        // Keep this before all steps that may fail: after a failure, the rest is skipped.
        holdBackServers(config, serverSettings());
        keepNamesUsable(config);
        switchOffFreeProvider(config);
        publishOnlyByChoice(config);
        keepStricterRules(config, engine);
        hideLongNames(config);
        decideSkillsEarly(config);
        keepSomebodyToAnswer(config);
        limitSnapshots(config, engine);
        waitForSlowModels(config);
        keepOrganisationLimits(config);
        // Keep this the last step that adds rules of permission, as of all such rules the last one wins.
        openKeptCopies(config, engine.directory);
        return files.configure(config);
      } finally {
        // Runs after a failed step, too, so that `shell` gets its configuration in any case. It
        // doesn't wait for the result of `files.configure`, should that be a promise.
        shell.configure(config);
      }
    },
  };
}
