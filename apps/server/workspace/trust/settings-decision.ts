// Decides on engine settings that a workspace's folder brings, and that would hold in all workspaces. A person at this
// computer decides if there is one, else the host. Work in the folder doesn't wait for the answer.

import { hashToken } from "@tidewell/base/digests.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { perConfig, perConfigState } from "../../platform/model/per-config.ts";
import type { AskAboutSettings, ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import type { DecideOnSettings, SettingsDecision } from "./adopt-engine-config.ts";

/** The function that asks the host of a running server. */
export const hostQuestion = perConfig<AskAboutSettings>();

/** Decisions by folder and text. */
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
      // Nobody has answered, so the next request asks again.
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
    // Forget the decision once it is applied. If the file is put back, the question comes again.
    if (decision === "drop") known.delete(key);
    return decision;
  };
}
