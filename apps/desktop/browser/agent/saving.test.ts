// Whether what the agent does in a page really comes about there.
import { afterAll, beforeAll, expect, it } from "vitest";
import { type Site, startSite } from "../../shell/shell.fixture.ts";
import { actOnElement, answerCard, startBrowser, type TestBrowser } from "../browser.fixture.ts";

/**
 * Saves when its notice has gone, which stays for as long as the pointer is over it, and asks before it is left until
 * then. The button ignores a press without a length.
 */
const NOTICE = `<div><button id=save>Save</button></div><script>
  let since, isSaving = false;
  onbeforeunload = (event) => { if (isSaving) event.preventDefault(); };
  save.onmousedown = () => { since = performance.now(); };
  save.onclick = () => {
    if (performance.now() - since < 50) return;
    isSaving = true;
    const notice = document.body.appendChild(document.createElement("div"));
    notice.style = "position:fixed;inset:0";
    notice.textContent = "Updated";
    notice.onmouseleave = () => setTimeout(() => {
      isSaving = false;
      notice.remove();
      fetch("/saved");
    }, 500);
  };
</script>`;

/** Opens only while the pointer is over it, and draws its entries anew after each press. */
const HOVER_MENU = `<style>nav { width: 300px } ul { display: none; height: 200px } nav:hover ul { display: block }</style>
  <nav><a href="#" onclick="return false">Filter</a><ul></ul></nav><script>
  const draw = (count) => {
    document.querySelector("ul").innerHTML = "<li><button onclick=draw(" + (count + 1) + ")>Chosen " + count + "</button>";
  };
  draw(0);
</script>`;

/** Shows a button in the middle of each row, under the pointer alone. */
const ROWS = `<style>li { width: 300px; position: relative }
  button { position: absolute; left: 100px; width: 100px; visibility: hidden }
  @media (hover: hover) and (pointer: fine) { li:hover button { visibility: visible } }</style>
  <li>Tea <button onclick="document.title = 'removed'">Remove</button>`;

/** Takes a press that moves for a drag. The button keeps its distance from the lower edge. */
const APPOINTMENT = `<button style="position:fixed;bottom:50px" onclick="document.title += ', clicked'">Lunch</button><script>
  let isPressed = false;
  onmousedown = () => { isPressed = true; document.title = "pressed"; };
  onmousemove = ({ clientX }) => { if (isPressed && clientX > 200) document.title = "dragged"; };
  onmouseup = () => { isPressed = false; };
</script>`;

/**
 * The click on More lays a menu over the whole window, so it comes under the pointer that has just
 * clicked. It removes itself when the pointer leaves it, so moving the pointer out of the page
 * after the click would close the menu before its entry could be read.
 */
const MENU = `<div><button id=more>More</button></div><script>
  more.onclick = () => {
    const menu = document.body.appendChild(document.createElement("div"));
    menu.style = "position:fixed;inset:0";
    menu.role = "menu";
    menu.innerHTML = "<button role=menuitem>Rename</button>";
    menu.onmouseleave = () => menu.remove();
  };
</script>`;

/**
 * One press asks eleven questions in a row, and the title keeps the answer to the last one. The
 * second script makes leaving the page a question as well.
 */
const QUESTIONS = `<button onclick="for (let at = 0; at < 11; at++) document.title = confirm('Delete?')">Delete</button>
  <script>onbeforeunload = (event) => event.preventDefault();</script>`;

/** Puts pasted text into elements of its own, as editors of blocks do. */
const BLOCKS = `<div id=block contenteditable aria-label=Block>Dear</div><script>
  block.onpaste = (event) => {
    event.preventDefault();
    for (const line of event.clipboardData.getData("text/plain").split("\\n"))
      document.body.appendChild(document.createElement("p")).textContent = line;
  };
</script>`;

let site: Site;
let browser: TestBrowser;
/**
 * Ends the answer that "/import" holds back. It does nothing until a request has come, and each
 * further request replaces it, so it ends the latest one.
 */
let finishImport = () => {};

beforeAll(async () => {
  site = await startSite({
    "/notice": NOTICE,
    "/menu": MENU,
    "/hover-menu": HOVER_MENU,
    "/rows": ROWS,
    "/appointment": APPOINTMENT,
    "/questions": QUESTIONS,
    "/blocks": BLOCKS,
    "/form": `<form onsubmit="return false"><input aria-label=Name></form>
      <script>onbeforeunload = (event) => event.preventDefault();</script>`,
    "/settings": `<input aria-label=Price onchange="fetch('/price' + value)">`,
    "/chat": `<input aria-label=Message onkeydown="if (event.key === 'Enter') document.title = value">
      <input aria-label=City role=combobox oninput="ariaExpanded = true"><textarea aria-label=Terms readonly>All of them</textarea>`,
    "/sheet": "<table><tr><td>Plain</table><table style=user-select:none><tr><td>Tea<td></table>",
    "/importing": `<button onclick="fetch('/import', { method: 'POST' })">Import</button>`,
    "/paying": `<button onclick="document.querySelector('iframe').remove()">Cancel</button><iframe></iframe><script>
      document.querySelector("iframe").src = location.origin.replace("127.0.0.1", "localhost") + "/bank";
    </script>`,
    "/bank": `<script>fetch("/import", { method: "POST" })</script>`,
    "/import": (_request, response) => {
      // The response stays open here, so the page that asked keeps waiting until a test calls
      // finishImport.
      finishImport = () => response.end();
    },
    "/other": "<title>Other</title>",
  });
  browser = await startBrowser();
});
afterAll(async () => {
  site.close();
  await browser.remove();
});

const open = (path: string) => browser.ask("open", { url: site.url + path });
const actOn = (operation: string, name: string, args?: object) =>
  actOnElement(browser, operation, name, args);

it("is saved before its tab closes, where the site saves only once the pointer has left its notice", async () => {
  const { tabId } = await open("/notice");
  // "Updated" also shows that the press had a length: the button ignores a click that comes less
  // than 50 ms after the mouse went down, and then there would be no notice.
  expect((await actOn("click", "Save")).text).toContain("Updated");
  expect(await browser.ask("close", { tabId })).toEqual({ ok: true });
  // The site sends this 500 ms after the pointer has left the notice. It is looked up without
  // polling, so the close must not have been answered before the site had saved.
  expect(site.hits).toContain("/saved");
});

it("is saved where the site takes a text only when its field is left", async () => {
  const { tasks } = browser.panel;
  // Four ways for the agent to be done with a field: another address in the same tab, closing the
  // tab, opening another page, and the end of its turn.
  const ends: (() => unknown)[] = [
    () => browser.ask("navigate", { url: `${site.url}/other` }),
    () => browser.ask("close", { tabId: browser.panel.front?.tabId }),
    () => open("/other"),
    () => tasks.setRunning([]),
  ];
  // The number of the round is also the price, so each way has an address of its own. The second
  // round types "1" and looks for "/price1", which no earlier round can have requested.
  for (const [at, end] of ends.entries()) {
    tasks.setRunning(["one"]);
    await open("/settings");
    await actOn("type", "Price", { text: String(at) });
    // The change event must not have come yet. Otherwise the hit below would say nothing about the
    // way the field was left.
    expect(site.hits).not.toContain(`/price${at}`);
    await end();
    await expect.poll(() => site.hits).toContain(`/price${at}`);
  }
});

it("can still be sent once the person has agreed to it, and takes the keyboard from no field of theirs", async () => {
  const { tasks } = browser.panel;
  // Ends a turn that has just worked in the tab, then tells which element has the keyboard by its
  // label. The result is null where that is the body, which has no label. The tab in front is
  // taken before the turn ends, so the same page is asked afterwards.
  const endTurn = async () => {
    const { front } = browser.panel;
    tasks.setRunning(["one"]);
    await browser.ask("observe");
    tasks.setRunning([]);
    // Whatever the end of a turn does in the page comes before this.
    return front?.page?.run("document.activeElement.ariaLabel");
  };
  await open("/chat");
  const { page } = browser.panel.front ?? {};
  await actOn("type", "Message", { text: "Hi" });
  // The message field has been left, as nothing in it would be lost by that.
  expect(await endTurn()).toBe(null);
  // Both run together, because the press waits for the card to be answered. The card must still
  // name the field that was left, and the title "Hi" shows that Enter arrived there.
  const [card] = await Promise.all([answerCard(browser.panel, true), browser.ask("press", { key: "Enter" })]);
  expect([card.calledBySite?.name, page?.title]).toEqual(["Message", "Hi"]);
  // Typing here sets ariaExpanded, as a list of suggestions would. The end of the turn leaves the
  // keyboard in such a field.
  await actOn("type", "City", { text: "Ber" });
  expect(await endTurn()).toBe("City");
  // This selection is made by a script and not by typing of the agent, so the field counts as one
  // that the turn must leave alone.
  await page?.run("document.querySelector('textarea').select()");
  expect(await endTurn()).toBe("Terms");
});

it("isn't called done while the site still works on it", async () => {
  await open("/importing");
  expect((await actOn("click", "Import")).note).toContain("not answered yet");
  finishImport();
  const { page } = browser.panel.front ?? {};
  // The page learns of the end of the answer a little later than the site sends it, so the
  // observation has to wait for that, or it could still carry the note.
  await expect.poll(() => page?.awaitsAnswer).toBe(false);
  expect(await browser.ask("observe")).not.toHaveProperty("note");
});

it("waits for no answer to a frame that has gone", async () => {
  await open("/paying");
  const { page } = browser.panel.front ?? {};
  await expect.poll(() => page?.waitsForDataMs).toBeLessThan(Infinity);
  await actOn("click", "Cancel");
  // The request to "/import" is still open at the site, since finishImport isn't called here.
  // Removing the frame is what ends the wait.
  expect(page?.waitsForDataMs).toBe(Infinity);
});

it("leaves a menu open that has come under the pointer", async () => {
  await open("/menu");
  expect((await actOn("click", "More")).text).toContain('menuitem "Rename"');
  // A second operation, to show that the menu also outlasts the time between two of them.
  expect((await browser.ask("observe")).text).toContain('menuitem "Rename"');
});

it("leaves a menu open that lives by the pointer, though its entries are new after a click", async () => {
  await open("/hover-menu");
  await actOn("click", "Filter");
  // The press on "Chosen 0" runs draw(1), which replaces the very button that was pressed. If that
  // counted as something new over the page, the pointer would be taken out, the list would close
  // and "Chosen 1" would be missing.
  expect((await actOn("click", "Chosen 0")).text).toContain("Chosen 1");
});

it("finds what a row shows under the pointer, and doesn't press that with the row", async () => {
  await open("/rows");
  // The row is 300 px wide and its button reaches from 100 to 200, so the middle at 150 lies on
  // the button once the pointer shows it. The empty title proves that the click went elsewhere in
  // the row.
  expect(await actOn("click", "Tea")).toMatchObject({
    title: "",
    text: expect.stringContaining('button "Remove"'),
  });
  expect((await actOn("click", "Remove")).title).toBe("removed");
});

it("is a click and no drag, though the person moves the pointer and the tab gets another size meanwhile", async () => {
  await open("/appointment");
  const { page } = browser.panel.front ?? {};
  // Not awaited, since the person's move and the new sizes must come while the button is still
  // held down.
  const clicking = actOn("click", "Lunch");
  // The title changes at the press, and the press is short. A longer interval could miss it.
  await expect.poll(() => page?.title, { interval: 5 }).toContain("pressed");
  // At x = 300 the page would take this for a drag, as it does for anything beyond 200 while
  // pressed.
  await page?.input.mouse({ type: "mouseMoved", x: 300, y: 300 });
  await page?.run("globalThis.widths = []; onresize = () => widths.push(innerWidth)");
  // While an edge is dragged, a large page would be laid out for each size in turn.
  await Promise.all([590, 580, 570].map((width) => page?.setSize(width, 300)));
  // The button hangs 50 px above the lower edge, so a new height during the press would pull it
  // away from the pointer and the click would be lost.
  expect(await clicking).toMatchObject({ title: "pressed, clicked" });
  // Of the three widths the page gets the last alone, after the click.
  await expect.poll(() => page?.run("widths")).toEqual([570]);
});

it("is the person's to give up, when a tab closes that holds something unsaved", async () => {
  const { tabId } = await open("/form");
  await actOn("type", "Name", { text: "Ada" });
  const closing = browser.ask("close", { tabId });
  expect((await answerCard(browser.panel, false)).title).toBe("Close this tab?");
  // The no comes before anything is sent to the page, so the tab and its text are still there.
  expect(await closing).toMatchObject({ code: "denied", dispatched: false });
  expect(browser.panel.tabs.get(tabId)).toBeDefined();
});

it("asks the person anew after each press, and tells the agent which questions they haven't seen", async () => {
  await open("/questions");
  const { panel, ask } = browser;
  // The second press shows that the count of questions starts again and isn't kept for the page.
  for (let press = 0; press < 2; press++) {
    const { observation } = await ask("observe");
    const deleting = ask("click", { observation, ref: "e1" });
    // The card about the click comes first.
    for (let card = 0; card < 11; card++) await answerCard(panel, true);
    const { dialogs, title } = await deleting;
    expect(title).toBe("false");
    expect(dialogs).toHaveLength(11);
    expect(dialogs.at(0)).toEqual({ says: "Delete?", answer: "OK" });
    expect(dialogs.at(-1).answer).toMatch(/^Cancel \(without the person/);
  }
  const leaving = ask("navigate", { url: `${site.url}/other` });
  expect((await answerCard(panel, true)).title).toBe("Leave this page?");
  expect(await leaving).toMatchObject({ title: "Other" });
});

it("is known to have arrived in an editor that makes new parts of a text", async () => {
  await open("/blocks");
  // The site cancels the paste and puts "Ann," and "thank you." into two paragraphs after the
  // block, which still says "Dear". Looking into the field alone would not find the text.
  expect((await actOn("type", "Block", { text: "Ann,\nthank you." })).text).toContain("thank you.");
});

it("can choose a cell of a spreadsheet, whose site listens at the document", async () => {
  const { text } = await open("/sheet");
  // Cells that can't be selected as text get a reference, even an empty one. The cell of the plain
  // table gets none.
  expect(text.match(/cell.*/gi)).toEqual(['Cell "Plain"', 'Cell "Tea" [e1]', "Cell [e2]"]);
});
