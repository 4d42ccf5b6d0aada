// Who decides on settings of the engine that a workspace's folder brings and that would hold for all: a person at this
// computer where there is one, else the host. Nobody who only wants to work in the folder waits for the answer.

import { hashToken } from "@tidewell/base/digests.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { perConfig, perConfigState } from "../../platform/model/per-config.ts";
import type { AskAboutSettings, ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import type { DecideOnSettings, SettingsDecision } from "./adopt-engine-config.ts";

/** How the host of a running server is asked. */
export const hostQuestion = perConfig<AskAboutSettings>();

/** By folder and text. */
const decisions = perConfigState(() => new Map<string, SettingsDecision>());

export function settingsDecision(
  config: ServerConfig,
  { id: workspaceId, path }: Pick<WorkspaceInfo, "id" | "path">,
): DecideOnSettings {
  return ({ content, effects }) => {
    if (effects.length === 0) return "use";
    if (!config.askAboutSettings && config.approval.mode === "auto") return "use";
    const known = decisions(config);
    const key = hashToken(`${path}\n${content.toString("base64")}`);
    const take = (isWanted: boolean | undefined) => {
      // Nobody has answered: the next request asks once more.
      if (isWanted === undefined) known.delete(key);
      else known.set(key, isWanted ? "use" : "drop");
    };
    const ask = config.askAboutSettings ?? hostQuestion.get(config);
    if (ask && !known.has(key)) {
      known.set(key, "wait");
      const answer = ask({ workspaceId, path, effects });
      if (typeof answer === "boolean") take(answer);
      else
        answer.then(take, (error) => {
          console.warn(
            `[tidewell] nobody could be asked about the settings of ${path}: ${errorMessage(error)}`,
          );
          take(undefined);
        });
    }
    const decision = known.get(key) ?? "wait";
    // Forgotten once applied: if the file is put back, the question comes again.
    if (decision === "drop") known.delete(key);
    return decision;
  };
}
