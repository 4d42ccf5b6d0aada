// Keeps the server's own settings, tokens and keys out of workspaces, where the agent and clients could read them.
import { homedir } from "node:os";
import { dirname } from "node:path";
import { realFolder } from "@tidewell/base/answering-folder.ts";
import { liesWithin } from "@tidewell/base/contain.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { tidewellConfigDir, tidewellServerConfigPath } from "@tidewell/paths";
import { START_WAIT_MS } from "./silent-drive.ts";

/** Refuses the folder of the settings and those around it, except for the person's home. */
export async function requireNoSettings(
  folder: string,
  configPath = tidewellServerConfigPath(),
): Promise<void> {
  const [place, home, ...settings] = await Promise.all(
    [folder, homedir(), dirname(configPath), tidewellConfigDir()].map((one) =>
      realFolder(one, START_WAIT_MS),
    ),
  );
  if (!place || place === home || !settings.some((one) => liesWithin(place, one))) return;
  const message = `The agent can't work in ${folder}: the app's own settings and keys lie there. Choose another folder.`;
  throw new ApiError(409, "workspace_holds_settings", message, { path: folder });
}
