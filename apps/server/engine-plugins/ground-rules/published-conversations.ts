// Stops the engine from publishing each new conversation on a website, unless the person's own settings say so.
import type { JsonRecord } from "@tidewell/base/values.ts";
import { readOwnEngineSettings } from "../../engine/configuration/own-settings.ts";

export function publishOnlyByChoice(config: JsonRecord): void {
  // Accept the setting's older name, as the engine does.
  const isChosen = readOwnEngineSettings().some(
    ({ share, autoshare }) => share === "auto" || autoshare === true,
  );
  if (config.share === "auto" && !isChosen) delete config.share;
}
