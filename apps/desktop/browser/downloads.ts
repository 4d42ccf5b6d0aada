// Saves the files that sites hand over in the person's own folder, and never in the place of another file.
import { basename, extname } from "node:path";
import { moveBeside } from "@tidewell/base/move-beside.ts";
import type { Download } from "../shell/index.ts";
import type { BrowserTab, BrowserTabs } from "./tabs.ts";

const MAX_NAME_BYTES = 200;
/**
 * Limits downloads at the same time: a site that hands over one file after the other, unasked, must not fill the disk.
 */
const MAX_RUNNING = 10;
/** How long the person is told of a download. */
const SHOWN_MS = { saved: 10_000, failed: 60_000 };
const running = new WeakMap<BrowserTab, number>();

export async function takeDownload(download: Download, tabs: BrowserTabs, folder: string): Promise<void> {
  const tab = download.page && tabs.ofPage(download.page);
  const count = (tab && running.get(tab)) ?? 0;
  const name = safeFileName(download.suggestedName);
  const tell = (state: "running" | "saved" | "failed", path: string | null = null) => {
    // A tab that was opened only for the file closes at once, so tell of it in one that remains.
    const shown = tab && tabs.remaining(tab);
    if (!shown) return;
    const news = { name: path ? basename(path) : name, path, state };
    tabs.update(shown, { download: news });
    if (state === "running") return;
    const forget = () => shown.download === news && tabs.update(shown, { download: null });
    setTimeout(forget, SHOWN_MS[state]).unref();
  };
  if (count >= MAX_RUNNING) {
    tell("failed");
    return download.cancel();
  }
  if (tab) running.set(tab, count + 1);
  tell("running");
  try {
    tell("saved", await moveBeside(await download.finished, folder, name));
  } catch {
    tell("failed");
  } finally {
    if (tab) running.set(tab, (running.get(tab) ?? 1) - 1);
  }
}

/** Returns the last part of the suggested name, without characters that hide what kind of file it is. */
export function safeFileName(suggested: string): string {
  const plain = suggested.replace(/[\p{C}\p{Zl}\p{Zp}]/gu, "").replace(/^.*[/\\]/, "");
  const name = plain.replace(/[<>:"|?*]/g, "_").replace(/^[.\s]+|[.\s]+$/g, "");
  if (!name) return "download";
  const extension = extname(name).slice(0, 20);
  let stem = name.slice(0, name.length - extname(name).length);
  while (Buffer.byteLength(stem + extension) > MAX_NAME_BYTES) stem = [...stem].slice(0, -1).join("");
  return stem + extension;
}
