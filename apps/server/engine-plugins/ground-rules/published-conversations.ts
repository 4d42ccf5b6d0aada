// The engine can publish each new conversation on a website. Only the person's own settings switch that on.
import type { JsonRecord } from "@tidewell/base/values.ts";
import { readOwnEngineSettings } from "../../engine/configuration/own-settings.ts";

export function publishOnlyByChoice(config: JsonRecord): void {
  // The engine takes the older name of the setting for the newer one.
  const isChosen = readOwnEngineSettings().some(
    ({ share, autoshare }) => share === "auto" || autoshare === true,
  );
  if (config.share === "auto" && !isChosen) delete config.share;
}
