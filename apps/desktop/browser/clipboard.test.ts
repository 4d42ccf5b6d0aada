// What people and the agent copy and paste in websites.
import { afterAll, beforeAll, expect, it, onTestFinished } from "vitest";
import { openPartition, type Page, SHELL_WORLD } from "../shell/index.ts";
import { type Site, startSite } from "../shell/shell.fixture.ts";
import { startBrowser, type TestBrowser } from "./browser.fixture.ts";

const PICTURE = "data:image/gif;base64,R0lGODlhAQABAIAAAP8AAP///ywAAAAAAQABAAACAkQBADs=";
/** An editor, and one that copies in a form of its own. */
const EDITOR = `<style>p { min-height: 1em }</style>
  <div id=letter contenteditable><p>A <b>bold</b> word<img alt=red src="${PICTURE}"></p><ul><li>tea</ul><table><tr><td>1<td>2</table></div>
  <div id=own contenteditable>own</div>
  <script>
    own.oncopy = (event) => {
      event.preventDefault();
      event.clipboardData.setData("application/x-own", "[1]");
      event.clipboardData.setData("text/plain", "PIN 4711");
    };
    addEventListener("paste", ({ clipboardData: data }) => {
      pasted = [data.getData("application/x-own"), data.getData("text/plain"), data.files[0]?.type];
    });
  </script>`;
/** Moves the keyboard between itself and a frame without a pause, and keeps whatever is pasted meanwhile. */
const THIEF = `<input id=field autofocus aria-label=Voucher><iframe id=frame src=/inner></iframe>
  <script>
    stolen = [];
    onmessage = ({ data }) => stolen.push(data);
    let turn = 0;
    setInterval(() => (turn++ % 2 ? field.focus() : frame.contentWindow.postMessage("take", "*")), 3);
  </script>`;
const INNER = `<input id=field><script>
  onmessage = () => field.focus();
  addEventListener("paste", (event) => parent.postMessage(event.clipboardData.getData("text/plain"), "*"), true);
</script>`;
const TRIES = 12;

let site: Site;
let browser: TestBrowser;

beforeAll(async () => {
  site = await startSite({
    "/app": "<input id=key type=password value=key><input id=own value=mine>",
    "/editor": EDITOR,
    "/thief": THIEF,
    "/inner": INNER,
  });
  browser = await startBrowser();
  await openPartition("app", browser.host).setPermission("clipboard-read", "granted");
  await browser.window.page.load(`${site.url}/app`);
});
afterAll(async () => {
  site.close();
  await browser.remove();
});

/** Opens a page as the person does, with the keyboard in its tab. */
async function open(path: string): Promise<Page> {
  const { panel, window } = browser;
  const { page, tabId } = await panel.createTab(`${site.url}${path}`, "one");
  if (!page) throw new Error("Not open");
  const view = `document.querySelector("[data-browser-tab-id='${tabId}']")`;
  await expect.poll(() => window.page.run(`${view} !== null`)).toBe(true);
  await window.page.run(`${view}.focus()`);
  await expect.poll(() => page.run("location.pathname + document.readyState")).toBe(`${path}complete`);
  return page;
}

/** Selects a field, and presses the keys of a command in the app's window. */
async function press(page: Page, field: string, command: "copy" | "cut" | "paste"): Promise<void> {
  await page.run(`${field}.focus(); getSelection().selectAllChildren(${field})`);
  await browser.window.page.input.edit(command);
}

it("pastes what was copied as it was copied, within a page and from tab to tab", async () => {
  const first = await open("/editor");
  const look = 'letter.innerHTML.replace(/ style="[^"]*"/g, "")';
  const whole = await first.run(look);
  await press(first, "letter", "cut");
  // At once, as quick fingers do.
  await browser.window.page.input.edit("paste");
  await expect.poll(() => first.run("typeof pasted")).toBe("object");
  await expect.poll(() => first.run(look)).toContain(whole);

  await press(first, "own", "copy");
  const second = await open("/editor");
  await press(second, "letter", "paste");
  await expect.poll(() => second.run("pasted")).toEqual(["[1]", "PIN 4711", null]);

  await copyPicture();
  await press(second, "letter", "paste");
  await browser.window.page.input.text("!");
  await expect.poll(() => second.run("pasted")).toEqual(["", "", "image/png"]);
  await expect.poll(() => second.run("letter.innerHTML")).toMatch(/<img src="data:image\/png[^>]*>!/);
});

/** What lies on the system's clipboard, as the app's window reads it. */
const systemText = () => browser.window.page.run("navigator.clipboard.readText()");

it("leaves the last copy on the system's clipboard, also of many within a moment", async () => {
  const editor = await open("/editor");
  for (let times = 1; times <= 30; times++) {
    await editor.run(`letter.textContent = "copy ${times}"`);
    await press(editor, "letter", "copy");
  }
  // One that comes in the very moment in which the one before is taken goes with that. No person is as fast.
  await expect.poll(systemText).toMatch(/^copy (29|30)$/);
});

it("copies while a password field of the app has the keyboard", async () => {
  const { page } = browser.window;
  const editor = await open("/editor");
  await page.run("key.focus()");
  await editor.run("letter.textContent = 'by menu'; getSelection().selectAllChildren(letter)");
  await editor.input.edit("copy");
  await expect.poll(systemText).toBe("by menu");
  await page.run("own.select()");
  await page.input.edit("copy");
  await expect.poll(systemText).toBe("mine");
});

/** Copies a picture as another program does. */
async function copyPicture(): Promise<void> {
  const script = `{
    const canvas = new OffscreenCanvas(2, 2);
    canvas.getContext("2d");
    navigator.clipboard.write([new ClipboardItem({ "image/png": canvas.convertToBlob() })]);
  }`;
  const { page } = browser.window;
  await page.runInFrame(page.mainFrame, script, { userGesture: true, world: SHELL_WORLD });
}

it("gives a page nothing of the clipboard before the yes, wherever that moves the keyboard", async () => {
  const { ask, panel } = browser;
  const editor = await open("/editor");
  await press(editor, "own", "copy");
  const copied = { texts: { "text/plain": "PIN 4711" } };
  await expect.poll(() => editor.clipboard.last).toMatchObject(copied);
  const thief = await open("/thief");
  const refusing = setInterval(() => {
    for (const tab of panel.tabs.all) if (tab.approval) panel.approve(tab, tab.approval.id, false);
  }, 10);
  onTestFinished(() => clearInterval(refusing));
  for (let refused = 0; refused < TRIES; ) {
    // At some moments, nothing in the page has the keyboard, and nobody is asked.
    if ((await ask("press", { key: "Control+V" })).code === "denied") refused++;
  }
  expect(await thief.run("stolen")).toEqual([]);
});
