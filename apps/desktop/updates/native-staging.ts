// Hands a downloaded update to the updater of macOS, and waits until the updater has taken it over.
import type { UpdateClient } from "../shell/index.ts";

const TIMEOUT_MS = 120_000;

export async function stageNatively(client: UpdateClient, timeoutMs = TIMEOUT_MS): Promise<void> {
  const { native } = client;
  if (!native) throw new Error("Native macOS updater is unavailable.");
  await client.download();
  const feedUrl = native.feedUrl();
  if (!feedUrl) throw new Error("Native macOS update feed is unavailable.");

  const unsubscribe: (() => void)[] = [];
  let timer: NodeJS.Timeout | undefined;
  try {
    await new Promise<void>((resolve, reject) => {
      const tooLate = "Timed out preparing the macOS update. Please retry the download.";
      timer = setTimeout(() => reject(new Error(tooLate)), timeoutMs);
      unsubscribe.push(
        native.on("error", reject),
        native.on("update-downloaded", (source) => {
          // Each download has a feed of its own. Notices about an older feed don't count.
          if (typeof source === "string" && source.startsWith(`${feedUrl}/`)) resolve();
        }),
      );
      native.check();
    });
  } finally {
    clearTimeout(timer);
    for (const end of unsubscribe) end();
  }
}
