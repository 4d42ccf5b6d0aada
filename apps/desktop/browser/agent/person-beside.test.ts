// The agent at work beside a person: who copies, looks at another tab, and keeps a calendar.
import { afterAll, beforeAll, expect, it } from "vitest";
import { type Site, startSite } from "../../shell/shell.fixture.ts";
import { actOnElement, answerCard, BOUNDS, startBrowser, type TestBrowser } from "../browser.fixture.ts";
import { holdsEntries } from "../tabs.ts";

/**
 * Editors whose frames the site fills by script, one that takes nothing from the clipboard, and one beside which
 * something else is copied at the last moment.
 */
const WRITTEN = `<input id=pin value="PIN 4711"><iframe id=mail></iframe><iframe id=note></iframe>
  <div contenteditable aria-label=Closed onpaste="event.preventDefault()"
    onkeydown="if (event.key === 'Enter') document.title = 'sent'"></div>
  <div contenteditable aria-label=Late onkeydown="document.execCommand('copy')"></div>
  <script>
    const write = (frame, html) => {
      frame.contentDocument.open();
      frame.contentDocument.write(html);
      frame.contentDocument.close();
    };
    write(mail, "<body contenteditable aria-label=Mail><p><br></p>");
    write(note, "<body aria-label=Note>");
    note.contentDocument.designMode = "on";
    document.oncopy = (event) => {
      event.preventDefault();
      event.clipboardData.setData("text/plain", pin.value);
    };
  </script>`;

/** A week as calendars draw it: whole days, with the hours over them, in a part that scrolls. */
const WEEK = `<div role=grid style="position:relative;height:300px;overflow:auto">
  <div role=row>${["Mon", "Tue"].map((day, at) => `<i role=columnheader style="position:absolute;left:${at}00px;width:100px">${day}</i>`).join("")}</div>
  <div role=row style="position:absolute;top:20px;height:1200px;display:flex">${"<div role=gridcell aria-label=Day style=width:100px></div>".repeat(2)}</div>
  <div aria-hidden=true style="position:absolute;top:20px;width:300px">
    ${[8, 9, 10, 11].map((hour) => `<div data-hour=${hour} style=height:300px><b>${hour} am</b><i></i></div>`).join("")}
  </div></div>
  <script>onclick = ({ target, clientX }) => {
    document.title = (clientX < 100 ? "Mon " : "Tue ") + target.closest("[data-hour]")?.dataset.hour;
  }</script>`;

/** An app of one document, whose steps take the fields away.  */
const STEPS = `<title>Steps</title><form><input id=user><input id=secret type=password></form><search><input id=word></search>
  <div id=editor contenteditable>Text</div><input id=letter aria-label=Letter><input id=box type=checkbox>
  <select id=room><option>Sea<option>Hill</select> <input id=film type=range>
  <iframe id=frame></iframe><iframe id=payment src=/shared></iframe>
  <script>
    editor.onbeforeinput = (event) => event.preventDefault();
    frame.contentDocument.body.contentEditable = true;
  </script>`;

/** Fields whose secret a button shows, one of them within a component. The site ends all animations, for calm. */
const EYES = `<input aria-label=Name value=Ada><p role=treeitem><input id=pin type=password><button onclick="pin.type = 'text'">1</button>
  <p><x-field></x-field></p><script>
    customElements.define("x-field", class extends HTMLElement {
      connectedCallback() {
        const root = this.attachShadow({ mode: "open" });
        root.innerHTML = "<textarea rows=1 style=-webkit-text-security:disc></textarea><button>2</button>";
        root.lastChild.onclick = () => root.firstChild.removeAttribute("style");
      }
    });
    const rest = () => {
      for (const one of document.getAnimations()) one.cancel();
      requestAnimationFrame(rest);
    };
    rest();
  </script>`;

/**
 * Site and browser are started once and shared by all tests in order, so running tasks, a takeover
 * or the conversation in view carry over to the next test unless a test undoes them.
 */
let site: Site;
let browser: TestBrowser;

beforeAll(async () => {
  // In /shared and /confirming the first field is a block at the top, so a press 20 px right and
  // 15 px below the corner of the view lands in it. In /menu, Export is drawn only while the
  // pointer is over the nav, and seen records each event with the buttons held, such as mousemove0
  // or mousedown1.
  site = await startSite({
    "/written": WRITTEN,
    "/week": WEEK,
    "/steps": STEPS,
    "/eyes": EYES,
    "/asking": `<input><script>onbeforeunload = (event) => event.preventDefault();</script>`,
    "/app": "<title>App</title>",
    "/shared": "<input aria-label=Theirs style=display:block><input aria-label=Agent>",
    "/menu": `<style>nav { width: 200px } nav b { display: none } nav:hover b { display: block }</style>
      <nav><a href="#">More</a><b>Export</b></nav><script>
      seen = [];
      for (const type of ["mousemove", "wheel", "mousedown"]) addEventListener(type, ({ buttons }) => seen.push(type + buttons));
    </script>`,
    "/button": `<button onclick="document.title = 'pressed'">Press</button>`,
    "/confirming": `<input aria-label=Note autofocus style=display:block onclick="confirm('Sure?')">`,
  });
  browser = await startBrowser();
});
afterAll(async () => {
  site.close();
  await browser.remove();
});

/**
 * Opens a page as the agent does. The references in the text, such as e1, are passed back to later
 * acts together with the observation they came with.
 */
async function open(path: string) {
  const { tabId, observation, text } = await browser.ask("open", { url: `${site.url}${path}` });
  const tab = browser.panel.tabs.get(tabId);
  if (!tab?.page) throw new Error("Not open");
  return { tab, page: tab.page, observation, text: String(text) };
}

/**
 * Agrees to the question in the panel. Calling answerCard with false refuses instead, and the act
 * then ends with the code denied.
 */
const yes = (before?: () => Promise<unknown>) => answerCard(browser.panel, true, before);

it("writes its own text into a document that the site has written, never what was copied before", async () => {
  const { page } = await open("/written");
  const type = (name: string, args: object = {}) =>
    actOnElement(browser, "type", name, { text: "Dear Ann,\n\nthank you.", ...args });
  const copied: unknown[] = [];
  page.on("copied", async (clipping) => copied.push((await clipping)?.texts["text/plain"]));
  // Each poll takes one text off the list, so a copy passes only on an event that no earlier copy
  // has used up. An empty list gives undefined, and the poll goes on.
  const copy = async () => {
    await page.input.edit("copy");
    await expect.poll(() => copied.shift()).toBe("PIN 4711");
  };
  await page.run("pin.select()");
  for (const name of ["Mail", "Note"]) {
    // With the PIN on the clipboard first, a paste of the old content would show up in the text
    // compared below.
    await copy();
    expect((await type(name)).ok).toBe(true);
    const body = `${name.toLowerCase()}.contentDocument.body`;
    // Editors may break the two paragraphs with one line break or several, so any run of them is
    // folded to one bar before comparing.
    expect(await page.run(`${body}.innerText.replace(/\\n+/g, "|").trim()`)).toBe("Dear Ann,|thank you.");
    // What the person copies there is theirs to paste elsewhere.
    await page.run(`${body}.textContent = pin.value`);
    // The oncopy handler belongs to the outer document and doesn't hear events of the frame. A
    // copy within the frame therefore takes the selection itself, which is the PIN just put there.
    await page.run(`${body}.ownerDocument.getSelection().selectAllChildren(${body})`);
  }
  await copy();
  // Not awaited yet, as the act ends only once its question is answered. Awaiting it here would
  // block the answer on the next line. Later tests start their acts in the same way.
  const pasting = browser.ask("press", { key: "Control+V" });
  expect(await yes()).toMatchObject({ message: expect.stringContaining("pastes"), detail: "PIN 4711" });
  expect((await pasting).ok).toBe(true);

  // Closed cancels the paste, so the text doesn't arrive although something was sent to the page.
  // The Enter of submit must then be left out, or the title would become "sent".
  expect(await type("Closed", { submit: true })).toMatchObject({ code: "partly_done", dispatched: true });
  // Here the keydown itself runs a copy, which puts the PIN on the clipboard between the agent's
  // writing to it and the paste.
  expect(await type("Late")).toMatchObject({ code: "stale_observation" });
  // innerText holds neither the value of the pin field nor the documents of the frames, so a match
  // could come only from the title or from the two editors Closed and Late.
  expect(await page.run("document.title + document.body.innerText")).not.toMatch(/sent|PIN|Dear/);
});

it("gets no key of a person who goes on writing after they have answered its question", async () => {
  const { window } = browser;
  await window.page.load(`${site.url}/app`);
  const { page } = await open("/shared");
  // Gives the values in document order: first Theirs, the person's field, then Agent.
  const written = () => page.run("[...document.querySelectorAll('input')].map(({ value }) => value)");
  const isShown = () => window.page.run("document.querySelector('tidewell-tab') !== null");
  const at = { x: BOUNDS.x + 20, y: BOUNDS.y + 15, button: "left", clickCount: 1 } as const;
  const pressTheirs = async () => {
    for (const type of ["mousePressed", "mouseReleased"] as const)
      await window.page.input.mouse({ type, ...at });
  };
  // The person's keys go to the window, not to the page of the tab, so they take the same way as
  // real ones and can be held back on it.
  const write = (key: string) => window.page.input.key({ type: "keyDown", key, text: key });
  await expect.poll(isShown).toBe(true);
  await pressTheirs();
  await write("a");
  await expect.poll(written).toEqual(["a", ""]);
  expect(await actOnElement(browser, "type", "Agent", { text: "b" })).toMatchObject({ ok: true });
  await expect.poll(isShown).toBe(true);
  // The agent's typing has moved the focus to its own field. This c must reach neither field: only
  // after the person has pressed their field again do keys count, which gives "ad" and "b" rather
  // than "acd" or "bc".
  await write("c");
  await pressTheirs();
  await write("d");
  await expect.poll(written).toEqual(["ad", "b"]);
});

it("leaves the keys to a person who has taken over, also after a question of the site", async () => {
  const { window, panel } = browser;
  await window.page.load(`${site.url}/app`);
  panel.tasks.setRunning(["one"]);
  const { tab, page } = await open("/confirming");
  const isShown = () => window.page.run("document.querySelector('tidewell-tab') !== null");
  await expect.poll(isShown).toBe(true);
  const at = { x: BOUNDS.x + 20, y: BOUNDS.y + 15, button: "left", clickCount: 1 } as const;
  for (const type of ["mousePressed", "mouseReleased"] as const)
    await window.page.input.mouse({ type, ...at });
  // The click makes the site ask by confirm. While that question is open, the tab's element is
  // gone from the window, and it must be back before the key below is sent.
  await answerCard(panel, true, () => expect.poll(isShown).toBe(false));
  await expect.poll(isShown).toBe(true);
  // The task is still at work on the tab, so it isn't the end of the work that lets the person's
  // key through, but the takeover, which has outlasted the question.
  expect(tab.working).not.toBe(null);
  await window.page.input.key({ type: "keyDown", key: "a", text: "a" });
  await expect.poll(() => page.run("document.querySelector('input').value")).toBe("a");
  // Hands control back and ends the task, so that the next test starts without either.
  panel.control.resume("one");
  panel.tasks.setRunning([]);
});

it("presses a day of a calendar at an hour, wherever that is scrolled to", async () => {
  const { text, observation } = await open("/week");
  // Both days are named Day, and only the column in brackets tells them apart. The four hours
  // follow in order as e3 to e6, so e6 is 11 am.
  expect(text).toContain('gridcell "Day" [e2] ("Tue")\n    - crossing row "8 am" [e3]');
  // A cell that hours lie across is no single place to press. Without a row the click is refused,
  // and the error names the argument that is missing.
  expect(await browser.ask("click", { observation, ref: "e2" })).toMatchObject({
    code: "not_usable",
    error: expect.stringContaining("`row`"),
  });
  // The hours are 300 px high and begin at 20 px, so 11 am starts at 20 + 3 * 300 = 920 px, far
  // below the 300 px in view, and has to be scrolled to. The click meets the hour drawn over the
  // cell, and the page tells the day by the horizontal position alone.
  const pressing = browser.ask("click", { observation, ref: "e2", row: "e6" });
  expect((await yes()).calledBySite?.name).toBe("Tue, 11 am");
  expect(await pressing).toMatchObject({ title: "Tue 11" });
});

it("keeps open what it has opened under its pointer, until the person takes over or its turn has ended", async () => {
  const { window, panel } = browser;
  await window.page.load(`${site.url}/app`);
  panel.tasks.setRunning(["one"]);
  const { page } = await open("/menu");
  // The default place is 400 px to the right, outside the nav of 200 px. A move that gets through
  // therefore ends the hover and closes the menu.
  const send = async (
    type: "mouseMoved" | "mouseWheel" | "mousePressed" | "mouseReleased",
    more: object = {},
  ) => window.page.input.mouse({ type, x: BOUNDS.x + 400, y: BOUNDS.y + 300, ...more });
  const seen = () => page.run("seen");
  const isShown = () => window.page.run("document.querySelector('tidewell-tab') !== null");
  const moveAndTurn = async () => {
    await send("mouseMoved");
    await send("mouseWheel", { deltaX: 0, deltaY: 10 });
  };
  // A page that the agent only reads follows the person's pointer.
  await expect.poll(isShown).toBe(true);
  await moveAndTurn();
  await expect.poll(seen).toContain("mousemove0");
  // Clears the record only after the agent's click, so that what is seen afterwards comes from the
  // person.
  const openMenu = async () => {
    expect((await actOnElement(browser, "click", "More")).text).toContain("Export");
    await expect.poll(isShown).toBe(true);
    await page.run("seen = []");
  };
  await openMenu();
  await moveAndTurn();
  // The wheel was sent after the move. As it has arrived and the move hasn't, the move was held
  // back and isn't merely late.
  await expect.poll(seen).toEqual(["wheel0"]);
  expect((await browser.ask("observe")).text).toContain("Export");
  // Pressing is what takes over. From then on moves get through, first with the button held as
  // mousemove1, then without it.
  await send("mousePressed", { button: "left", clickCount: 1 });
  await send("mouseMoved", { button: "left", buttons: 1, x: BOUNDS.x + 410 });
  await send("mouseReleased", { button: "left", clickCount: 1 });
  await expect.poll(seen).toEqual(["wheel0", "mousedown1", "mousemove1"]);
  await moveAndTurn();
  await expect.poll(seen).toContain("mousemove0");
  panel.control.resume("one");
  await openMenu();
  await moveAndTurn();
  await expect.poll(seen).toEqual(["wheel0"]);
  // This time nobody presses: the end of the turn alone must let the pointer through again.
  panel.tasks.setRunning([]);
  await moveAndTurn();
  await expect.poll(seen).toContain("mousemove0");
});

it("works in any tab of its conversation, and waits where the person has another before them", async () => {
  const { ask, panel } = browser;
  const { tab, observation } = await open("/button");
  await open("/week");
  // The tab with the week is in front by now. The click names the earlier tab, which must come to
  // the front for it.
  const pressing = ask("click", { tabId: tab.tabId, observation, ref: "e1" });
  await yes();
  expect(await pressing).toMatchObject({ title: "pressed" });
  expect(panel.front).toBe(tab);
  const elsewhere = await ask("open", { url: `${site.url}/button` }, "two");
  const waiting = ask("click", { ...elsewhere, ref: "e1" }, "two");
  // The second conversation isn't in view when its click starts, so the question can be answered
  // only after the panel shows it.
  await yes(async () => panel.show(BOUNDS, "two"));
  expect(await waiting).toMatchObject({ title: "pressed" });
});

it("asks before it leaves what the person has entered, and for no sign-in, search or text of its own", async () => {
  const { panel, ask } = browser;
  // The test before has left the panel on the conversation "two".
  panel.setVisibleSession("one");
  const { tab, page } = await open("/steps");
  // A checkbox changes when the space key is released, so it needs both events. In the select, H
  // picks Hill.
  const write = async (field: string) => {
    await page.run(`${field}.focus()`);
    if (field === "box") await page.input.key({ type: "keyDown", key: " ", text: " " });
    if (field === "box") await page.input.key({ type: "keyUp", key: " " });
    else if (field === "room") await page.input.key({ type: "keyDown", key: "H", text: "H" });
    else await page.input.text("Ada");
  };
  // Adds a step to the history within the same document, so that going back has a target but loads
  // nothing and leaves the fields in place. The length of the history makes each address differ.
  const step = () => page.run("history.pushState(null, '', '?step' + history.length)");
  for (const field of ["user", "secret", "word"]) await write(field);
  await actOnElement(browser, "type", "Letter", { text: "Ada" });
  await step();
  expect(await ask("navigate", { to: "back" })).toMatchObject({ ok: true });

  // The editor cancels beforeinput, and writing there must count as entered all the same.
  for (const field of ["letter", "editor", "box", "room"]) {
    await write(field);
    await expect.poll(() => tab.entries.size).toBe(1);
    await step();
    const leaving = ask("navigate", { to: "back" });
    expect((await yes()).title).toBe("Leave this page?");
    expect(await leaving).toMatchObject({ ok: true });
  }
  await write("letter");
  // The site has taken the field away, which doesn't mean that it has been sent.
  await page.run("document.body.textContent = 'Step 2'");
  // Functions, so that the second act starts only after the first has been refused and the page is
  // known to be still there.
  for (const act of [
    () => ask("navigate", { url: `${site.url}/app` }),
    () => ask("close", { tabId: tab.tabId }),
  ]) {
    const acting = act();
    expect((await answerCard(panel, false)).message).toContain("What isn't saved on");
    expect(await acting).toMatchObject({ code: "denied", dispatched: false });
  }
  expect(await page.run("document.body.textContent")).toBe("Step 2");
});

it("counts no sign-in as entered, and a text for as long as the document that shows it", async () => {
  const { tab, page } = await open("/steps");
  const write = async (field: string) => {
    await page.run(`${field}.focus()`);
    if (field === "box") await page.input.key({ type: "keyDown", key: " ", text: " " });
    if (field === "box") await page.input.key({ type: "keyUp", key: " " });
    else if (field === "film")
      await page.input.key({ type: "keyDown", key: "ArrowRight", windowsVirtualKeyCode: 39 });
    else await page.input.text(field === "word" ? "4711" : "Ada");
  };
  /** The page answers after it has told what was entered. */
  const isHeld = () => page.run("0").then(() => holdsEntries(tab));
  // Moves the field out of its search element, so that nothing around it marks it as a search any
  // more.
  await page.run("document.querySelector('search').replaceWith(word)");
  // What stands right before a password passes for the name of the sign-in. In "letter secret" the
  // letter is that name and nothing is lost, while in "letter user secret" it is the user, and the
  // letter still counts. A letter written again after the password counts, too, but the number
  // 4711 in word doesn't.
  for (const [fields, isLoss] of [
    ["user secret box word box", false],
    ["user box secret", false],
    ["secret letter", true],
    ["letter", true],
    ["letter secret word", false],
    ["letter secret letter secret", false],
    ["letter secret letter", true],
    ["letter user secret", true],
    ["editor secret", true],
    ["secret box room", true],
    ["film", false],
  ] as const) {
    // The page isn't loaded anew for each row, so what an earlier row has entered must be
    // forgotten first.
    tab.entries.clear();
    for (const field of fields.split(" ")) await write(field);
    // The fields stand on both sides so that a failure tells which row it was.
    expect([fields, await isHeld()]).toEqual([fields, isLoss]);
  }
  tab.entries.clear();
  // Text that a script inserts isn't the person's, even while the field has the focus.
  await page.run("letter.focus(); document.execCommand('insertText', false, 'Draft')");
  expect(await isHeld()).toBe(false);
  // The payment frame shows a document loaded from /shared, and what was entered there goes with
  // it. The other frame has no address and was made editable by the page itself, so its text still
  // counts after the frame is removed.
  for (const [field, part, isLoss] of [
    ["payment", "input", false],
    ["frame", "body", true],
  ] as const) {
    await page.run(`${field}.contentDocument.querySelector("${part}").focus()`);
    await page.input.text("Ada");
    expect(await isHeld()).toBe(true);
    await page.run(`${field}.remove()`);
    expect([field, await isHeld()]).toEqual([field, isLoss]);
  }
});

it("never reads a text that was hidden as the person wrote it, however the site shows it then", async () => {
  const { page } = await open("/app");
  await page.load(`${site.url}/eyes`);
  // Gives for each line its left edge, its middle and the right edge of its last element. 20 px in
  // from the left lies the field, 10 px in from the right the button that shows the secret.
  const places = await page.run(`[...document.querySelectorAll("p")].map((line) => {
    const { x, y, height } = line.getBoundingClientRect();
    return [x, y + height / 2, line.lastElementChild.getBoundingClientRect().right];
  })`);
  if (!Array.isArray(places)) throw new Error("Not open");
  for (const [index, [left, y, right]] of places.entries()) {
    const write = async () => {
      await page.input.click({ x: left + 20, y });
      await page.input.text(`4711${index}`);
    };
    const show = () => page.input.click({ x: right - 10, y });
    // The first secret is written hidden and then shown, the second field is shown before anything
    // is written. Both must be told as filled and no more.
    for (const step of index === 0 ? [write, show] : [show, write]) await step();
  }
  const text = String((await browser.ask("observe")).text);
  expect(text).toContain("Ada");
  expect(text.match(/\(filled\)/g)).toHaveLength(2);
  // The texts are 47110 and 47111, so this one search finds either.
  expect(text).not.toContain("4711");
});

it("leaves the question to a site that asks itself, but for steps of which no site is warned", async () => {
  const { tab, page } = await open("/asking");
  const write = async () => {
    await page.run("document.querySelector('input').focus()");
    await page.input.text("Ada");
    await expect.poll(() => tab.entries.size).toBe(1);
  };
  await write();
  // A step to another fragment of the same document fires no beforeunload, so the site can't ask
  // and the agent's own question has to.
  const stepping = browser.ask("navigate", { url: `${site.url}/asking#two` });
  expect((await yes()).message).toContain("The agent wants to leave it");
  expect(await stepping).toMatchObject({ ok: true });
  await write();
  const leaving = browser.ask("navigate", { url: `${site.url}/app` });
  // This is the question for the site's own beforeunload. One answer is enough for the act to end,
  // so the agent hasn't asked a second time.
  expect((await yes()).message).toBe("What you have entered there may be lost.");
  expect(await leaving).toMatchObject({ title: "App" });
});
