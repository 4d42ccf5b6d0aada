/*
 * Runs `takeDownload` on made-up downloads whose ends the test controls: `take` starts one and
 * puts its resolver in `finish`. Files really move within a temporary folder, while the time for
 * which news stays is skipped with a fake clock.
 */
import { mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import type { Download, Page } from "../shell/index.ts";
import { takeDownload } from "./downloads.ts";
import { BrowserTabs } from "./tabs.ts";

it("takes ten files of a tab at a time, and says for a while what became of the last", async () => {
  const folder = await mkdtemp(join(tmpdir(), "tidewell-downloads-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const tabs = new BrowserTabs(() => {});
  const page = Object.create(null) as Page;
  const tab = tabs.add("one", { page, url: "https://shop.test/" });
  const cancel = vi.fn(async () => {});
  const finish: ((path: string) => void)[] = [];
  const take = () => {
    const finished = new Promise<string>((resolve) => finish.push(resolve));
    const download: Download = { id: "", url: "", suggestedName: "note.txt", page, cancel, finished };
    return takeDownload(download, tabs, join(folder, "Downloads"));
  };
  const running = Array.from({ length: 10 }, take);
  expect(cancel).not.toHaveBeenCalled();
  // The ten before it have already been counted, as that happens before their first await, so this
  // one is cancelled and returns without waiting for a file.
  await take();
  expect(cancel).toHaveBeenCalledOnce();
  expect(tab.download?.state).toBe("failed");
  finish.pop();

  // Set before any file is saved, so that the timers that clear that news run on the fake clock.
  // Other timing functions stay real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  for (const [index, path] of ["a", "b"].map((name) => join(folder, name)).entries()) {
    await writeFile(path, "text");
    finish[index]?.(path);
    // Finishing one before the next begins makes the names predictable: the second finds
    // `note.txt` taken.
    await running[index];
  }
  expect(await readdir(join(folder, "Downloads"))).toEqual(["note (1).txt", "note.txt"]);
  expect(tab.download).toMatchObject({ name: "note (1).txt", state: "saved" });
  vi.advanceTimersByTime(20_000);
  expect(tab.download).toBeNull();
  // Two of ten have ended, so eight are running and a ninth fits. It never finishes, hence no
  // await.
  void take();
  expect(cancel).toHaveBeenCalledOnce();
});
