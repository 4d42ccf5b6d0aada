/*
 * Drives a real browser: input goes to the window's page, and its effect is read in the tab, on
 * the clipboard or in a screenshot of the window. The tests in the `describe` block share one
 * host, window, tab and view, and have to run in order. They build on what earlier ones leave
 * behind, such as the field's text, the background colour, the zoom and the view's place. The test
 * at the end makes its own host, because it needs a different switch at the browser's start.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest";
import { openPartition } from "./open-partitions.ts";
import type { Page } from "./page.ts";
import { type TestHost, testHost } from "./shell.fixture.ts";
import { attachTabView, type TabView } from "./tab-view.ts";
import { type AppWindow, createWindow } from "./window.ts";

let host: TestHost;
let window: AppWindow;
let tab: Page;
let view: TabView;

beforeAll(async () => {
  host = await testHost();
  const home = join(host.userData, "index.html");
  // The page writes down all input that it gets to see.
  await writeFile(
    home,
    `<body style="background:#fff"><script>
      globalThis.seen = [];
      for (const type of ["pointerdown", "mousedown", "click", "wheel", "keydown", "keyup", "input", "contextmenu", "copy", "paste"])
        addEventListener(type, (event) => seen.push(type), true);
    </script>`,
  );
  const site = join(host.userData, "site.html");
  await writeFile(
    site,
    `<body style="margin:0;background:rgb(255,0,0);height:3000px"><input style="position:absolute;left:10px;top:10px;width:200px;height:30px">
     <script>addEventListener("mousedown", () => { document.body.style.background = "rgb(0,0,255)"; })</script>`,
  );
  window = await createWindow({ host, title: "Tabs", width: 800, height: 600 });
  await window.page.load(pathToFileURL(home).href);
  await window.show();
  tab = await openPartition("persist:tidewell-browser", host).createPage();
  await tab.load(pathToFileURL(site).href);
  view = attachTabView(window, tab);
  // `clipboard()` reads through the window's page, and `readText` needs this permission.
  await openPartition("app", host).setPermission("clipboard-read", "granted");
});

// `host` is still undefined if `testHost` itself failed.
afterAll(() => host?.remove());

/** Returns the colour that the window shows at a point. */
async function colour(x: number, y: number): Promise<unknown> {
  // The screenshot is sent back into the page, where a canvas decodes it, so the test needs no
  // image library. The coordinates count pixels of the picture, which match those of the window
  // only at scale 1. The limits of 200 leave room for small colour errors: (255,0,0) gives "red",
  // (0,0,255) gives "blue".
  const { data } = await window.page.send("Page.captureScreenshot");
  return window.page.run(`createImageBitmap(new Blob([Uint8Array.fromBase64("${data}")])).then((image) => {
    const context = new OffscreenCanvas(image.width, image.height).getContext("2d");
    context.drawImage(image, 0, 0);
    const [red, green, blue] = context.getImageData(${x}, ${y}, 1, 1).data;
    return red > 200 && green > 200 ? "white" : red > 200 ? "red" : blue > 200 ? "blue" : "other";
  })`);
}

/** Returns a function that tells the width of the last picture, or undefined if that was no exact one. */
function pictureWidth(page: Page): () => number | undefined {
  let width: number | undefined;
  page.on("screencast", (picture) => {
    // A PNG has its name in bytes 1 to 3 and its width as a big-endian number at byte 16. A
    // picture in another format resets the width, so a poll can't pass on an older exact one.
    width = picture.subarray(1, 4).toString() === "PNG" ? picture.readUInt32BE(16) : undefined;
  });
  return () => width;
}

const clipboard = () => window.page.run("navigator.clipboard.readText()");

/**
 * Takes a point of the window, not of the tab. With the view at (100, 50), the point (150, 75) is
 * (50, 25) in the tab.
 */
async function click(x: number, y: number): Promise<void> {
  const at = { x, y, button: "left", clickCount: 1 } as const;
  await window.page.input.mouse({ type: "mousePressed", ...at });
  await window.page.input.mouse({ type: "mouseReleased", ...at });
}

/**
 * With a modifier, the key goes down without text, so it acts as a command and types nothing.
 * Modifier 2 is Control. The default key code comes from the capital letter: "a" gives 65.
 */
async function type(key: string, modifiers = 0, keyCode = key.toUpperCase().charCodeAt(0)): Promise<void> {
  const facts = { key, code: `Key${key.toUpperCase()}`, modifiers, windowsVirtualKeyCode: keyCode };
  const text = modifiers ? {} : { text: key };
  await window.page.input.key({ type: modifiers ? "rawKeyDown" : "keyDown", ...facts, ...text });
  await window.page.input.key({ type: "keyUp", ...facts });
}

describe("a tab inside the app's window", () => {
  it("is seen where it is placed, and gets the input that the app's page does not", async () => {
    // The view covers 100 to 600 across and 50 to 450 down. So (400, 300) shows the tab, and (50,
    // 300) shows the white page beside it.
    await view.place({ x: 100, y: 50, width: 500, height: 400 });
    await expect.poll(() => colour(400, 300)).toBe("red");
    expect(await colour(50, 300)).toBe("white");
    expect(await tab.run("[innerWidth, innerHeight]")).toEqual([500, 400]);

    // This is (50, 25) in the tab, inside the field. The press both focuses the field for the
    // typing below and turns the background blue.
    await click(100 + 50, 50 + 25);
    await expect.poll(() => colour(400, 300)).toBe("blue");
    await type("h");
    await type("i");
    const value = () => tab.run("document.querySelector('input').value");
    await expect.poll(value).toBe("hi");

    await type("a", 2);
    await type("c", 2);
    await window.page.input.edit("copy");
    await expect.poll(() => tab.run("document.querySelector('input').selectionEnd")).toBe(2);
    // The composed text replaces the selected "hi". The text sent next takes the place of the
    // composition instead of following it.
    await window.page.input.compose("に");
    await expect.poll(value).toBe("に");
    await window.page.input.text("日");
    await expect.poll(value).toBe("日");
    await window.page.input.text("😀");
    await expect.poll(value).toBe("日😀");
    // An accent has a key of its own, and the letter's key tells only the bare letter.
    await window.page.input.key({ type: "rawKeyDown", key: "Dead", code: "Equal" });
    // The key is "e" but the text is "é", so the text has to win. The plain "e" after it shows
    // that the accent is used up.
    await window.page.input.key({ type: "keyDown", key: "e", code: "KeyE", text: "é" });
    await type("e");
    await expect.poll(value).toBe("日😀ée");
    await type("a", 2);
    // A start of 0 shows that the whole text is selected, so the paste replaces it instead of
    // adding to it.
    await expect.poll(() => tab.run("document.querySelector('input').selectionStart")).toBe(0);
    await expect.poll(clipboard).toBe("hi");
    // A paste waits for all copies on their way. They would count as newer than what the app copies now.
    await view.paste();
    await expect.poll(value).toBe("hi");
    await type("a", 2);
    await expect.poll(() => tab.run("document.querySelector('input').selectionStart")).toBe(0);
    // The earlier copy from the tab has arrived by now, so this newer text has to be what the next
    // paste brings.
    await window.page.run('navigator.clipboard.writeText("from the app")', { userGesture: true });
    await view.paste();
    await expect.poll(value).toBe("from the app");

    await window.page.input.mouse({ type: "mouseWheel", x: 300, y: 300, deltaX: 0, deltaY: 240 });
    await expect.poll(() => tab.run("scrollY")).toBeGreaterThan(100);
    // The page's listeners run in the capture phase and have been there since it loaded. An empty
    // list means that none of the presses, keys, copies and pastes above reached it.
    expect(await window.page.run("seen")).toEqual([]);
  });

  it("shares the window's clipboard, whoever copies", async () => {
    // Puts other text there first, so that the copy below has to change the clipboard to pass.
    await window.page.run('navigator.clipboard.writeText("something else")', { userGesture: true });
    await type("a", 2);
    await window.page.input.edit("copy");
    await expect.poll(clipboard).toBe("from the app");
    // A field of type "email" doesn't tell the page's scripts what is selected.
    await tab.run(`{
      const field = document.querySelector("input");
      Object.assign(field, { type: "email", value: "ada@example.org" }).select();
    }`);
    await window.page.input.edit("copy");
    await expect.poll(clipboard).toBe("ada@example.org");
    for (const [text, script] of [
      ["by script", 'writeText("by script")'],
      [
        "as an item",
        'write([new ClipboardItem({ "text/html": "<b>as an item", "text/plain": "as an item" })])',
      ],
    ]) {
      // The script writes while a real click is being handled, as browsers want a user's gesture
      // for that. `once` keeps the first script from running again on the second click.
      await tab.run(`addEventListener("mouseup", () => navigator.clipboard.${script}, { once: true })`);
      await click(300, 300);
      await expect.poll(clipboard).toBe(text);
    }
    // Restores the field for the tests that follow. The closing 0 makes the result a plain number
    // instead of an element.
    await tab.run(
      'Object.assign(document.querySelector("input"), { type: "text", value: "from the app" }), 0',
    );
    // The clicks outside the field took the keyboard from it. Position 12 is the end of "from the
    // app", where a later test types on.
    await tab.run(
      "document.querySelector('input').focus(); document.querySelector('input').setSelectionRange(12, 12)",
    );
  });

  it("leaves the keys for bold text to the site, and takes the app's others", async () => {
    const heard: string[] = [];
    // `on` returns the function that removes the listener, so it is gone when the test ends.
    onTestFinished(window.on("shortcut", (name) => heard.push(name)));
    window.setShortcuts({ sidebar: "Control+B", close: "Control+W" });
    // Once this is answered, the page knows the shortcuts.
    await window.page.run("0");
    await tab.run("keys = []; addEventListener('keydown', ({ key }) => keys.push(key))");
    // The order matters: once "close" has been heard, a shortcut for "b" would have been heard
    // before it. The list of keys then shows the reverse, that "w" didn't reach the site.
    await type("b", 2);
    await type("w", 2);
    await expect.poll(() => heard).toEqual(["close"]);
    await expect.poll(() => tab.run("keys")).toEqual(["b"]);
  });

  it("takes no input that the app's page makes up", async () => {
    // Events made by a script are not trusted ones, even when they are sent to the tab's own
    // element.
    await window.page.run(`const tab = document.querySelector("tidewell-tab");
      tab.dispatchEvent(new MouseEvent("mousedown", { clientX: 300, clientY: 300, bubbles: true, composed: true }));
      tab.dispatchEvent(new KeyboardEvent("keydown", { key: "x", bubbles: true, composed: true })); void 0`);
    await tab.run("globalThis.touched = 0; addEventListener('keydown', () => touched++); void 0");
    // A real key goes last as a marker. When it has arrived, the made-up "x" would have arrived
    // too, and the field would not end in just "z".
    await type("z");
    await expect.poll(() => tab.run("touched")).toBe(1);
    await expect.poll(() => tab.run("document.querySelector('input').value")).toBe("from the appz");
  });

  it("opens the lists of fields within the page, which look as the site wants until then", async () => {
    // The list sits in a shadow root, where a plain query on the document would not find it.
    await tab.run(`{
      const part = document.body.appendChild(document.createElement("div"));
      part.style = "position: absolute; left: 10px; top: 60px";
      part.attachShadow({ mode: "open" }).innerHTML = "<select><option>tea<option>honey</select>";
      globalThis.list = part.shadowRoot.firstChild;
    }`);
    const look = () => tab.run("[getComputedStyle(list).appearance, list.offsetWidth, list.offsetHeight]");
    // Keeps the site's own look and size, to compare with both the open and the closed list.
    const [own, ...size] = Object(await look());
    expect(own).not.toBe("base-select");
    // This is (20, 65) in the tab, just inside the list's corner at (10, 60).
    await click(100 + 20, 50 + 65);
    await expect.poll(() => tab.run("list.matches(':open')")).toBe(true);
    // The look changes on opening but the size doesn't, so the site's layout stays as it was.
    expect(await look()).toEqual(["base-select", ...size]);
    // The arrow moves from "tea" to "honey", and Enter chooses it.
    for (const [key, windowsVirtualKeyCode] of Object.entries({ ArrowDown: 40, Enter: 13 }))
      await window.page.input.key({ type: "rawKeyDown", key, code: key, windowsVirtualKeyCode });
    await expect.poll(() => tab.run("list.value")).toBe("honey");
    await tab.run("list.blur()");
    expect(await look()).toEqual([own, ...size]);
  });

  it("keeps its shape when a site takes all the room, and gives room and pointer back with Escape", async () => {
    const isFull = () => tab.run("document.fullscreenElement !== null");
    const width = pictureWidth(tab);
    // Browsers refuse full screen without a user's gesture.
    await tab.run("document.body.requestFullscreen()", { userGesture: true });
    expect(await isFull()).toBe(true);
    // The page fills its view, which is 500 wide, and not the window's 800.
    await expect.poll(width).toBe(500);
    // This click is the gesture for the pointer lock, as the next script is run without one.
    await click(300, 300);
    await tab.run("document.body.requestPointerLock()");
    expect(await tab.run("document.pointerLockElement !== null")).toBe(true);
    // Starts waiting before the key is sent, so that a picture drawn at once isn't missed.
    const isDrawn = tab.next("screencast");
    await window.page.input.key({ type: "rawKeyDown", key: "Escape", windowsVirtualKeyCode: 27 });
    await expect.poll(isFull).toBe(false);
    await expect.poll(() => tab.run("document.pointerLockElement")).toBe(null);
    // Without this wait, the width could still be the one from full screen.
    await isDrawn;
    await expect.poll(width).toBe(500);
  });

  it("comes back when the window's page is loaded anew, and goes when it is hidden", async () => {
    // Waits from before the reload, or the event could pass unheard.
    const loaded = window.page.next("loaded");
    await window.page.reload();
    await loaded;
    // The tab has not moved since, so no new picture has come by itself.
    await expect.poll(() => colour(400, 300)).toBe("blue");
    // A new colour shows that fresh pictures arrive after the reload, not just the last one again.
    await tab.run("document.body.style.background = 'rgb(255,0,0)'; void 0");
    await expect.poll(() => colour(400, 300)).toBe("red");
    await window.page.setZoom(2);
    // At zoom 2, a left edge of 100 / 2 = 50 CSS pixels is still 100 pixels of the window. The
    // point at 580 then lies just inside the right edge at 600, so the width is divided as well.
    await expect.poll(() => window.page.run(`document.querySelector("tidewell-tab").offsetLeft`)).toBe(50);
    expect(await colour(580, 300)).toBe("red");
    await view.hide();
    await expect.poll(() => colour(400, 300)).toBe("white");
  });

  it("follows the window to a finer display", async () => {
    // The test before has hidden the view.
    await view.place({ x: 100, y: 50, width: 500, height: 400 });
    await window.page.setSize(900, 600, 2);
    // The scale makes the pixels finer but leaves the page's width at 500, so the site's layout
    // doesn't change.
    await expect.poll(() => tab.run("[devicePixelRatio, innerWidth]")).toEqual([2, 500]);
    // Back to scale 1, as `colour` counts pixels of the screenshot.
    await window.page.setSize(800, 600, 1);
    await expect.poll(() => tab.run("devicePixelRatio")).toBe(1);
  });

  it("comes once the window's page is there, when it was placed before", async () => {
    // Fails one message, as if the window's page were still loading. `place` has to get past that,
    // and the "loaded" event then sends the place again.
    vi.spyOn(window.page, "tell").mockRejectedValueOnce(new Error("no document yet"));
    await view.place({ x: 100, y: 50, width: 500, height: 400 });
    const loaded = window.page.next("loaded");
    await window.page.reload();
    await loaded;
    await expect.poll(() => colour(400, 300)).toBe("red");
  });

  it("copies what is selected in a document", async () => {
    const file = join(host.userData, "document.pdf");
    // A single page with one word in large type, big enough for a double click in the view to hit.
    await writeFile(
      file,
      `%PDF-1.4
      1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
      2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
      3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 300 300] /Contents 4 0 R /Resources <</Font <</F 5 0 R>>>>>> endobj
      4 0 obj <</Length 42>> stream\nBT /F 90 Tf 0 130 Td (paper) Tj ET        \nendstream endobj
      5 0 obj <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>> endobj
      trailer <</Root 1 0 R>>`,
    );
    // The zoom of 2 from an earlier test is still set.
    await window.page.setZoom(1);
    await tab.load(pathToFileURL(file).href);
    // Each poll repeats the clicks and the copy, since a try before the document is drawn would
    // select nothing.
    const copied = async () => {
      // The second press carries a count of 2, which makes it a double click and selects the word.
      for (const clickCount of [1, 2])
        for (const type of ["mousePressed", "mouseReleased"] as const)
          await window.page.input.mouse({ type, x: 340, y: 310, button: "left", clickCount });
      await window.page.input.edit("copy");
      return clipboard();
    };
    await expect.poll(copied).toBe("paper");
  });
});

it("is as sharp as the display", async () => {
  const fine = await testHost();
  onTestFinished(() => fine.remove());
  const switches = fine.switchesFor("");
  // Only the window's partition is started at scale 2. The tab's gets the plain switches, so its
  // sharpness has to come from the view, which passes on the window's scale. The map is copied
  // because the host hands out the same one for each partition.
  fine.switchesFor = (partition) =>
    partition === "app" ? new Map([...switches, ["force-device-scale-factor", "2"]]) : switches;
  const opener = await createWindow({ host: fine, title: "Fine", width: 800, height: 600 });
  const page = await openPartition("persist:tidewell-browser", fine).createPage();
  const width = pictureWidth(page);
  await attachTabView(opener, page).place({ x: 0, y: 0, width: 300, height: 200 });
  // 300 CSS pixels at scale 2 make a picture 600 wide.
  await expect.poll(width).toBe(600);
});
