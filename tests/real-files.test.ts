// Attaches files as offices have them in the app's window, and has the real engine change them.
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import type { BrowserPage } from "./support/browser.ts";
import { startDesktop } from "./support/desktop.ts";
import { ask, click, clickElement, isReady, shows } from "./support/page.ts";
import { useRealEngine } from "./support/real-engine.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

const table = (price: string) =>
  Buffer.from(`Gr\xf6\xdfe;Preis \x80\r\nStra\xdfe;${price}\r\n\xdcbung;7`, "latin1");
const notes = (price: string) => Buffer.from(`\ufeffGröße\r\nStraße;${price}\r\n`, "utf16le");
/** UTF-8 with a byte of another program in it. The engine's runtime easily loses one behind such a letter. */
const log = (price: string) =>
  Buffer.concat([Buffer.from("Größe ﬁ"), Buffer.of(0xb4), Buffer.from(`\nStraße;${price}`)]);

test("what the agent changes in an attached file is in the person's file, and nothing else is different", async () => {
  const home = await temporaryFolder();
  const folder = join(home, "Büro");
  await mkdir(folder);
  // From a Mac, whose names have "ä" in two pieces.
  const prices = join(folder, "Preise Jänner.csv".normalize("NFD"));
  const elsewhere = join(home, "Notizen.txt");
  await writeFile(prices, table("5"));
  await writeFile(elsewhere, notes("5"));
  const mixed = join(folder, "log.txt");
  await writeFile(mixed, log("5"));
  const { env, requests } = await useRealEngine();
  const desktop = await startDesktop({ env, answers: [{ kind: "open-dialog", answer: [folder] }] });
  const page = await desktop.page();
  await isReady(page);
  await click(page, "Velmora Chat");
  await click(page, "Open a folder");
  await shows(page, "What shall we do in Büro?");
  await isReady(page);

  await attach(page, prices);
  await attach(page, elsewhere);
  await ask(page, "Have a look");
  await shows(page, "You wrote: Have a look");
  const said = JSON.stringify(requests.at(-1));
  expect(said).toContain("1: Größe;Preis €");
  const [, copy = ""] = /<path>([^<]+Notizen\.txt)<\/path>/.exec(said) ?? [];
  expect(copy).toContain("/conversation-files/");

  for (const filePath of [prices.normalize("NFC"), mixed, copy]) {
    const edit = { filePath, oldString: "Straße;5", newString: "Straße;6" };
    await ask(page, `/tool edit ${JSON.stringify(edit)}`);
  }
  await until("both are changed", async () => (await readFile(copy)).equals(notes("6")));
  expect(await readFile(prices)).toEqual(table("6"));
  expect(await readFile(mixed)).toEqual(log("6"));
  expect(await readFile(elsewhere)).toEqual(notes("5"));
  await shows(page, join(folder, "Notizen ("));

  // The person's own file opens, and what the agent has made of its copy outlasts the conversation.
  const openAttached = async () => {
    await clickElement(page, "the file's name", `document.querySelector(".sent-files [data-file*=Notizen]")`);
    await click(page, "Open");
  };
  const opened = async () => (await desktop.shown()).findLast(({ kind }) => kind === "open")?.target;
  await openAttached();
  await until("the person's file is opened", async () => (await opened()) === elsewhere);
  await rm(elsewhere);
  await openAttached();
  await until("the copy is opened", async () => (await opened()) === copy);
  await click(page, "More for Have a look");
  await click(page, "Delete …");
  await shows(page, `stays in ${dirname(copy)}`);
  await click(page, "Delete for good");
  await until("the conversation is gone", () =>
    page.evaluate(`!document.querySelector("[aria-label='More for Have a look']")`),
  );
  expect(await readFile(copy)).toEqual(notes("6"));
});

async function attach({ command, evaluate }: BrowserPage, path: string): Promise<void> {
  const { root } = await command("DOM.getDocument", {});
  const selector = ".composer input[type=file]";
  const { nodeId } = await command("DOM.querySelector", { nodeId: root.nodeId, selector });
  await command("DOM.setFileInputFiles", { nodeId, files: [path] });
  await until("the file is attached", () =>
    evaluate(
      `document.querySelector(".attachments li") && !document.querySelector(".attachments .working-dot")`,
    ),
  );
}
