// What the page remembers is there after a kill, and gone with its conversation.
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { BrowserPage } from "./support/browser.ts";
import { type Desktop, startDesktop } from "./support/desktop.ts";
import { ask, click, isReady, shows } from "./support/page.ts";
import { until } from "./support/until.ts";

const draft = (page: BrowserPage) => page.evaluate(`document.querySelector(".composer textarea")?.value`);

/** As when the computer loses its power, except that what the system has got is written. */
async function killAll(desktop: Desktop) {
  const pids = await desktop.processes();
  desktop.kill("SIGKILL");
  for (const pid of pids) process.kill(pid, "SIGKILL");
  await desktop.exit;
}

/** The files of the browser's profile that hold one of the words, in either form in which it writes text. */
async function filesWith(desktop: Desktop, words: string[]): Promise<string[]> {
  const folder = join(desktop.userData, "web/app");
  const forms = words.flatMap((word) => [word, [...word].join("\0")]);
  const holds = async (name: string) => {
    const text = await readFile(join(folder, name), "latin1").catch(() => "");
    return forms.some((form) => text.includes(form)) ? [name] : [];
  };
  return (await Promise.all((await readdir(folder, { recursive: true })).map(holds))).flat();
}

test("a draft outlives a kill a moment later, and nothing is left of a deleted conversation", async () => {
  const first = await startDesktop();
  const page = await first.page();
  await isReady(page);
  await ask(page, "Tulips for the garden");
  await shows(page, "You wrote: Tulips");
  await page.type("Half a thought");
  await until("it is on the disk", async () =>
    (await filesWith(first, ["Half a thought"])).some((name) => name.includes("IndexedDB")),
  );
  await killAll(first);

  const second = await startDesktop({ home: first.home });
  const next = await second.page();
  await until("the draft is there again", async () => (await draft(next)) === "Half a thought");
  await isReady(next);
  await click(next, "More for Tulips for the garden");
  await click(next, "Delete …");
  await click(next, "Delete for good");
  await until("the storage has forgotten it", () =>
    next.evaluate(`!/Tulips|Half a thought/.test(JSON.stringify({ ...localStorage }))`),
  );
  expect(await draft(next)).toBe("");
  // The browser removes the old copy when it next tidies up.
  await until(
    "the disk has forgotten it",
    async () => (await filesWith(second, ["Half a thought"])).length === 0,
  );
});
