// What the page may ask of the agent's files: skills, commands and the engine's configuration.
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { type CommandHandlers, textOf } from "../../bridge/command-table.ts";
import { deleteCommandFile, listCommandNames, writeCommandFile } from "./command-files.ts";
import { readOpencodeConfig, writeOpencodeConfig } from "./engine-config.ts";
import { listLocalSkills, readLocalSkill, uninstallSkill, writeLocalSkill } from "./local-skills.ts";
import { importSkill, installSkillTemplate } from "./skill-installation.ts";
import type { WithOwnWork } from "./with-own-work.ts";

type AgentFileCommand =
  | "opencodeCommandList"
  | "opencodeCommandWrite"
  | "opencodeCommandDelete"
  | "readOpencodeConfig"
  | "writeOpencodeConfig"
  | "listLocalSkills"
  | "readLocalSkill"
  | "importSkill"
  | "installSkillTemplate"
  | "writeLocalSkill"
  | "uninstallSkill";

/**
 * Arguments from the page have no known type, so each handler converts them before it calls on.
 * The wrapper goes to the commands that write content; deleting a command and removing a skill
 * work without it.
 */
export const agentFileCommands = (withOwnWork: WithOwnWork): CommandHandlers<AgentFileCommand> => ({
  opencodeCommandList(_, input) {
    const { scope, projectDir } = ensurePlainObject(input);
    return listCommandNames(textOf(scope), textOf(projectDir));
  },
  opencodeCommandWrite(_, input) {
    const { scope, projectDir, command } = ensurePlainObject(input);
    // The command inside the input is checked as an object of its own; its fields stay unknown
    // until writeCommandFile reads them.
    return writeCommandFile(textOf(scope), textOf(projectDir), ensurePlainObject(command), withOwnWork);
  },
  opencodeCommandDelete(_, input) {
    const { scope, projectDir, name } = ensurePlainObject(input);
    return deleteCommandFile(textOf(scope), textOf(projectDir), textOf(name));
  },
  readOpencodeConfig: (_, scope, projectDir) => readOpencodeConfig(textOf(scope), textOf(projectDir)),
  // Content goes through String and not textOf, which would take away blanks at its ends. Null or
  // undefined becomes an empty text.
  writeOpencodeConfig: (_, scope, projectDir, content) =>
    writeOpencodeConfig(textOf(scope), textOf(projectDir), String(content ?? ""), withOwnWork),
  listLocalSkills: (_, projectDir) => listLocalSkills(textOf(projectDir)),
  readLocalSkill: (_, projectDir, name) => readLocalSkill(textOf(projectDir), textOf(name)),
  writeLocalSkill: (_, projectDir, name, content) =>
    writeLocalSkill(textOf(projectDir), textOf(name), String(content ?? ""), withOwnWork),
  uninstallSkill: (_, projectDir, name) => uninstallSkill(textOf(projectDir), textOf(name)),
  // Name and folder are trimmed, while the content is passed on as it came, here and in
  // writeLocalSkill.
  installSkillTemplate: (_, projectDir, name, content, options) =>
    installSkillTemplate(
      textOf(projectDir),
      textOf(name),
      { content: String(content ?? ""), overwrite: isOverwriting(options) },
      withOwnWork,
    ),
  importSkill: (_, projectDir, sourceDir, options) =>
    importSkill(textOf(projectDir), textOf(sourceDir), isOverwriting(options), withOwnWork),
});

function isOverwriting(options: unknown): boolean {
  // Compares strictly, since a wrong yes would replace a skill: "true" or 1 doesn't count. Omitted
  // options mean no.
  return ensurePlainObject(options).overwrite === true;
}
