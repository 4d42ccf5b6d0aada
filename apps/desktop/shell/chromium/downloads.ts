// Files that pages hand over. They lie in a folder of the profile until the app takes them.
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { Download } from "../partition.ts";
import type { Chromium } from "./chromium.ts";
import type { ChromiumPage } from "./chromium-page.ts";

/**
 * Has Chromium save downloads in `folder` and offers them to the app, with a promise for the path
 * of the finished file. The guid ties the events together: the first one stores the promise's
 * callbacks in `running`, the last one takes them out and settles it. What still runs when
 * Chromium exits fails, so nobody waits forever.
 */
export function followDownloads(
  chromium: Chromium,
  folder: string,
  pageOf: (frameId: string) => ChromiumPage | undefined,
  offer: (download: Download) => boolean,
): void {
  const running = new Map<string, { done(path: string): void; failed(): void }>();
  const behavior = { behavior: "allowAndName", downloadPath: folder, eventsEnabled: true } as const;
  void chromium.send("Browser.setDownloadBehavior", behavior);

  chromium.on("Browser.downloadWillBegin", ({ frameId, guid, url, suggestedFilename }) => {
    const page = pageOf(frameId);
    // Also works after the end: `finished` has then resolved, so the file is deleted.
    const cancel = async () => {
      // A small file may have arrived before the download was cancelled.
      void finished.then((path) => rm(path, { force: true })).catch(() => {});
      await chromium.send("Browser.cancelDownload", { guid });
    };
    const finished = new Promise<string>((resolve, reject) => {
      running.set(guid, { done: resolve, failed: () => reject(new Error("The download was cancelled")) });
    });
    // If nobody awaits `finished`, a cancelled download would otherwise be an unhandled rejection.
    finished.catch(() => {});
    const isWanted = offer({
      id: guid,
      url,
      suggestedName: suggestedFilename,
      page,
      isUnasked: !page?.files.take(),
      cancel,
      finished,
    });
    if (!isWanted) void cancel().catch(() => {});
  });
  chromium.on("Browser.downloadProgress", ({ guid, state, filePath }) => {
    if (state === "inProgress") return;
    const download = running.get(guid);
    running.delete(guid);
    // `allowAndName` names the file after its guid, hence the fallback path.
    if (state === "completed") download?.done(filePath ?? join(folder, guid));
    else download?.failed();
  });
  void chromium.exited.then(() => {
    for (const download of running.values()) download.failed();
  });
}
