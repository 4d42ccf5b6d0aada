// What a person has written or attached stays theirs until it has gone where it was meant to go.
import { mkdir, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { expect, test } from "vitest";
import { type BrowserPage, openPage } from "./support/browser.ts";
import { ask, click, clickElement, fill, isReady, shows } from "./support/page.ts";
import { type ProgramOptions, startProgram } from "./support/program.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

async function openServedPage(options: ProgramOptions = {}) {
  const program = await startProgram({ ...options, env: { TIDEWELL_WEB_ROOT: resolve("apps/page/dist") } });
  const page = await openPage(program.url);
  await isReady(page);
  return { program, page };
}

const message = (page: BrowserPage) => page.evaluate(`document.querySelector(".composer textarea").value`);
const files = (page: BrowserPage) =>
  page.evaluate(`[...document.querySelectorAll(".attachments .title")].map((one) => one.innerText)`);
const paste = (page: BrowserPage) =>
  page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(["Tulips"], "plan.txt", { type: "text/plain" }));
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.querySelector(".composer textarea").dispatchEvent(event);
  }`);
const openFirst = (page: BrowserPage) =>
  clickElement(page, "the conversation", `document.querySelector(".conversations li button")`);
/** Requests to such addresses wait for `release()`, and then get this answer instead of their own. */
const hold = (page: BrowserPage, path: string, refusal = "") =>
  page.evaluate(`{
    const { fetch } = globalThis;
    const released = new Promise((resolve) => { globalThis.release = resolve; });
    globalThis.fetch = async (url, options) => {
      if (options?.method !== "POST" || !String(url).endsWith(${JSON.stringify(path)})) return fetch(url, options);
      globalThis.isHeld = true;
      await released;
      const message = ${JSON.stringify(refusal)};
      return message ? Response.json({ message }, { status: 400 }) : fetch(url, options);
    };
  }`);

test("a message waits for its files, and goes nowhere when the person turns away meanwhile", async () => {
  const { page } = await openServedPage();
  await ask(page, "Good morning");
  await shows(page, "You wrote: Good morning");
  await hold(page, "/inbox");
  await paste(page);
  await page.type("What does the plan say?");
  await page.press("Enter");
  await until(() => page.evaluate("globalThis.isHeld"));
  await click(page, "New conversation");
  await until("the new conversation is open", async () => (await message(page)) === "");
  await page.evaluate("release()");
  await openFirst(page);
  await until("the file is there", () =>
    page.evaluate(`document.querySelector(".attachments li:not(:has(.working-dot))") !== null`),
  );
  await page.reload();
  await isReady(page);
  expect([await message(page), await files(page)]).toEqual(["What does the plan say?", ["plan.txt"]]);
  await click(page, "Send");
  await shows(page, "You wrote: What does the plan say?");
  expect([await message(page), await files(page)]).toEqual(["", []]);
});

test("a command is told where its files lie", async () => {
  const { program, page } = await openServedPage();
  const commands = join(program.home, "work/.opencode/commands");
  await mkdir(commands, { recursive: true });
  await writeFile(join(commands, "weekly.md"), "---\ndescription: A report\n---\nReport on $ARGUMENTS");
  await paste(page);
  await ask(page, "/weekly May");
  await until("the agent has both", () =>
    page.evaluate(
      `/weekly May\\s+\\/.*inbox\\/.*plan.txt/.test(document.querySelector(".answer .text")?.innerText)`,
    ),
  );
});

test("a refused first message comes back above what was written since, and leaves no conversation", async () => {
  const { program, page } = await openServedPage();
  await paste(page);
  await until(() =>
    page.evaluate(`document.querySelector(".attachments li:not(:has(.working-dot))") !== null`),
  );
  await hold(page, "/prompt_async", "No room");
  await page.type("First");
  await page.press("Enter");
  await until(() => page.evaluate("globalThis.isHeld"));
  await page.type("Second");
  await page.evaluate("release()");
  await shows(page, "No room");
  await until("both are there", async () => (await message(page)) === "First\n\nSecond");
  expect(await files(page)).toEqual(["plan.txt"]);
  const { body } = await program.call("GET", `/workspace/${program.ids[0]}/opencode/session`);
  expect(body).toEqual([]);
});

test("a double click sends once and stops nothing; what has not arrived when the page is left is there again", async () => {
  const { page } = await openServedPage();
  await page.type("/slow 600000");
  await click(page, "Send");
  await until("the agent works", () => page.evaluate(`document.querySelector("[aria-label=Stop]") !== null`));
  await click(page, "Stop", 2);
  await hold(page, "/prompt_async");
  await page.type("And then?");
  await page.press("Enter");
  await until(() => page.evaluate("globalThis.isHeld"));
  expect(await message(page)).toBe("");
  await page.reload();
  await isReady(page);
  expect(await message(page)).toBe("And then?");
  expect(await page.evaluate("__tidewellControl.snapshot().isWorking")).toBe(true);
  expect(await page.evaluate(`document.querySelectorAll(".prompt").length`)).toBe(1);
});

test("an answer survives a look elsewhere, and Escape leaves its field before it stops the agent", async () => {
  const { page } = await openServedPage();
  await ask(page, "/ask Tulips or roses?");
  await fill(page, "Tulips or roses?", "Both");
  await click(page, "New conversation");
  await openFirst(page);
  await shows(page, "The agent has a question");
  await fill(page, "Tulips or roses?", "");
  await page.press("Escape");
  expect(await page.evaluate("document.activeElement.ariaLabel")).toBe("Message");
  await click(page, "Answer");
  await until("the answer arrives", () =>
    page.evaluate(`document.querySelector(".answer .text")?.innerText.includes("Both")`),
  );
});

test("a half-written skill is there again", async () => {
  const { page } = await openServedPage();
  await click(page, "Settings");
  await click(page, "Skills");
  await click(page, "Write one");
  await fill(page, "Text", "Begin with the weather");
  await click(page, "Back");
  await page.press("Ctrl+,");
  await click(page, "Skills");
  expect(await page.evaluate(`document.querySelector(".settings textarea").value`)).toBe(
    "Begin with the weather",
  );
  await click(page, "Cancel");
  await shows(page, "Write one");
});

test("what others delete, add and remove shows, and takes no draft along", async () => {
  const folders = [await temporaryFolder(), await temporaryFolder()];
  const args = folders.flatMap((folder) => ["--workspace", folder]);
  const { program, page } = await openServedPage({ args });
  const { workspaceId } = Object(await page.evaluate("__tidewellControl.context()"));
  await ask(page, "Good morning");
  await shows(page, "You wrote: Good morning");
  await page.type("Half a thought");
  const { conversationId } = Object(await page.evaluate("__tidewellControl.context()"));
  await program.call("DELETE", `/workspace/${workspaceId}/opencode/session/${conversationId}`);
  await shows(page, "This conversation was deleted.");
  expect(await message(page)).toBe("Half a thought");

  const count = `__tidewellControl.query({ id: "workspaces" }).result.length`;
  const body = { folderPath: await temporaryFolder() };
  await program.call("POST", "/workspaces/local", { as: "host", body });
  await until("the new workspace is listed", async () => (await page.evaluate(count)) === 3);
  await program.call("DELETE", `/workspaces/${workspaceId}`, { as: "host" });
  await shows(page, "was taken from the list.");
  await isReady(page);
  expect(Object(await page.evaluate("__tidewellControl.context()")).workspaceId).not.toBe(workspaceId);
});
