// Keeps a server's engines from loading a folder before the person has agreed.
import { errorMessage } from "@tidewell/base/errors.ts";
import { ClosedFolderError, folderLook, guardEngine } from "../../engine/calls/folder-gate.ts";
import { postEngineRefreshSync } from "../../engine/sync/mcp/mcp-refresh-queue.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import { requireAnsweringFolder } from "../../platform/model/silent-drive.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { assertSearchesEnd } from "./endless-searches.ts";
import { stampsOfTexts } from "./engine-walk.ts";
import { lookIntoFolder } from "./folder-finds.ts";

/**
 * Guards the folders. Returns the function that ends the guard for an engine that others have started. The server's own
 * engines are guarded from their start.
 */
export function guardFolders(config: ServerConfig): () => void {
  /** Folders that were refused. What the engine should have received for them was not delivered. */
  const closed = new Set<string>();
  /** The texts that the engine reads anew for each turn, as they were at the last look, by folder. */
  const texts = new Map<string, string>();
  folderLook.set(config, async (folder, isLoaded, isForTurn = false) => {
    await requireAnsweringFolder(folder).catch((error) => {
      throw new ClosedFolderError(errorMessage(error), folder);
    });
    const present = [...(await stampsOfTexts(folder))].join();
    if (isLoaded && texts.get(folder) === present && (await isSearchable(folder))) return;
    const { folderGuard } = config;
    const workspace = () => config.workspaces.find((one) => resolveOpencodeDirectory(one) === folder);
    // If there is nobody to ask, refuse only folders that an engine must never load.
    const objection = folderGuard
      ? await folderGuard.objection(folder, () => workspace() !== undefined, isForTurn)
      : (await lookIntoFolder(folder)).reason;
    if (objection) {
      texts.delete(folder);
      closed.add(folder);
      throw new ClosedFolderError(objection, folder);
    }
    texts.set(folder, present);
    if (!closed.delete(folder)) return;
    const opened = workspace();
    if (opened) setImmediate(() => void postEngineRefreshSync(config, opened));
  });
  const url = config.opencodeBaseUrl?.trim();
  return url && URL.canParse(url) ? guardEngine(config, url) : () => {};
}

function isSearchable(folder: string): Promise<boolean> {
  return assertSearchesEnd(folder, true).then(
    () => true,
    () => false,
  );
}
