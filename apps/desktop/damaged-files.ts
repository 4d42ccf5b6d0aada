// Puts damaged files aside before anything reads them, and tells the person where they lie.
import { isRecord } from "@tidewell/base/values.ts";
import { tidewellEnvStorePath, tidewellServerConfigPath } from "@tidewell/paths";
import { resolveTokenStorePath } from "@tidewell/server/core/tokens.ts";
import { putAsideIfDamaged } from "./app/put-aside.ts";
import type { Components } from "./composition.ts";

/**
 * Puts the server's damaged files aside, as it starts well without them. With damaged settings it wouldn't start, with
 * damaged keys it would take no new ones, and with damaged tokens this app would get none with the rights of the host.
 */
export async function putSettingsAsideIfDamaged() {
  const configPath = tidewellServerConfigPath();
  const lists = (name: string) => (content: unknown) => isRecord(content) && Array.isArray(content[name]);
  return {
    server: await putAsideIfDamaged(configPath),
    keys: await putAsideIfDamaged(tidewellEnvStorePath(), lists("variables")),
    tokens: await putAsideIfDamaged(resolveTokenStorePath({ configPath }), lists("tokens")),
  };
}

/** Tells which files were put aside at this start. */
export async function tellOfDamagedFiles(
  { desk, memory, workspaceStore }: Components,
  damaged: Awaited<ReturnType<typeof putSettingsAsideIfDamaged>>,
): Promise<void> {
  const files = [
    {
      message: "The list of your workspaces was damaged",
      advice: "What is missing now can be opened again, with its conversations.",
      damagedFile: workspaceStore.damagedList(),
    },
    {
      message: "The settings of the local server were damaged",
      advice: "It has started with its usual ones. Workspaces on other computers must be added again.",
      damagedFile: damaged.server,
    },
    {
      message: "The file with your keys was damaged",
      advice: "Keys that are missing now can be given again in the settings.",
      damagedFile: damaged.keys,
    },
    {
      message: "The list of access tokens was damaged",
      advice: "Whoever works here from another computer needs a new one.",
      damagedFile: damaged.tokens,
    },
    {
      message: "What you had written and not sent was damaged",
      advice: "Some of it may still be readable.",
      damagedFile: memory.damaged.join(" and "),
    },
  ];
  for (const { message, advice, damagedFile } of files) {
    const detail = `${advice} The damaged file lies at ${damagedFile}.`;
    if (damagedFile) await desk.messageBox({ type: "warning", message, detail, buttons: ["Continue"] });
  }
}
