/*
 * Drives the menus through one window of the desktop shell, with keys and mouse events sent to its
 * page and the page's own state read back. That window is opened once and shared, so a test that
 * reloads, zooms or resizes it has to leave it usable for those that follow. Effects in the page
 * arrive later than the call that causes them, which is why many checks poll. The templates for a
 * right click are plain functions and are tested with made-up facts, without a window.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { ContextMenuRequest, NativeContextMenuItem } from "@tidewell/types";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import {
  type App,
  type AppWindow,
  createApp,
  createDesk,
  createWindow,
  type Desk,
  openPartition,
} from "../shell/index.ts";
import { createApplicationMenu } from "./app-menu.ts";
import type { Menu } from "./app-menu-template.ts";
import { createNativeContextMenus, type NativeContextMenus } from "./context-menu.ts";
import { contentMenuTemplate, editingMenuTemplate, type NativeItem } from "./context-menu-templates.ts";
import { WINDOW_ROLES } from "./roles.ts";

/**
 * These are filled in by beforeAll, so code that runs while the tests are being collected must
 * reach them through a function, as `getWindow` does.
 */
let folder: string;
let app: App;
let desk: Desk;
let window: AppWindow;

// The folder must exist before the app is created with it, and openWindow needs both the folder
// and the app, so the window comes last.
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "tidewell-menus-"));
  app = createApp({ name: "Menus", version: "1", isPackaged: false, appPath: folder, env: {} });
  app.setPath("userData", folder);
  app.appendSwitch("disable-gpu");
  desk = createDesk(app);
  window = await openWindow();
});

// The partition is closed before its folder goes. The removal retries because a file that is still
// held can make it fail at first.
afterAll(async () => {
  await openPartition("app", app).close();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

async function openWindow(): Promise<AppWindow> {
  const page = join(folder, "index.html");
  // As strict as the app's own page.
  const policy = "default-src 'none'; script-src 'self'; style-src 'self'; img-src data:";
  // The field holds text to cut and select, and the paragraph gives a place where nothing can be
  // edited. The policy allows no inline script or style.
  await writeFile(
    page,
    `<!doctype html><meta http-equiv="Content-Security-Policy" content="${policy}">
    <input id=field value="some words"><p id=text>plain</p>`,
  );
  const opened = await createWindow({ host: app, title: "Menus", width: 600, height: 400 });
  await opened.page.load(pathToFileURL(page).href);
  await opened.show();
  return opened;
}

const run = (script: string) => window.page.run(script);

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) {
    // Cutting off the prefix, not splitting at "+", keeps the plus key usable: "ctrl++" gives the
    // key "+" with modifiers 2, while "F10" stays whole with modifiers 0.
    const [name = "", modifiers = 0] = key.startsWith("ctrl+") ? [key.slice(5), 2] : [key];
    await window.page.input.key({ type: "rawKeyDown", key: name, modifiers });
    await window.page.input.key({ type: "keyUp", key: name, modifiers });
  }
}

/** Waits for the page: keys reach it faster than earlier commands. */
const ready = ({ page }: AppWindow) => page.run("0");

/**
 * The selector is put between double quotes in the script, so it must not contain any itself.
 */
const isDrawn = (element: string) => run(`document.querySelector("${element}") !== null`);

/**
 * What `more` holds is spread last and wins over the defaults. Its loose type also lets a test
 * pass wrong values, such as a label of 5.
 */
const item = (id: string, more: object = {}): NativeContextMenuItem => ({
  type: "item",
  id,
  label: id,
  ...more,
});

describe("context menus", () => {
  let menus: NativeContextMenus;

  // A fresh instance for each test makes `last` start as null, which the first test relies on.
  beforeEach(() => {
    menus = createNativeContextMenus({
      popupMenu: desk.popupMenu.bind(desk),
      clipboard: desk.clipboard,
      getWindow: () => window,
    });
  });

  const point = { x: 10.5, y: 20 };
  const sender = () => ({ window, page: window.page, frame: window.page.mainFrame, documentId: "" });
  const ask = (request: Partial<ContextMenuRequest>) =>
    menus.showFromRenderer(sender(), { items: [item("rename")], point, ...request });

  // The page asks for a role and an accelerator, and the description must show the role as null
  // and no accelerator at all.
  it("answer the id of what was chosen, and take nothing else from the page", async () => {
    const items = [
      item("open", { role: "quit", accelerator: "F5" }),
      item("group", { enabled: false, submenu: [item("inner")] }),
      item("more", { submenu: [item("deep")] }),
    ];
    // The promise settles only when the menu ends, so it is kept here and awaited after the
    // choice. Awaiting it now would hang.
    const chosen = ask({ items, requestId: "r1" });
    await expect.poll(() => menus.inspect().open).toBe(true);
    // "inner" is expected to be disabled although its own item doesn't say so, because its parent
    // "group" is.
    const built = (id: string, enabled = true) => ({ type: "item", id, label: id, role: null, enabled });
    const description = {
      requestId: "r1",
      point,
      items: [
        built("open"),
        { ...built("group", false), submenu: [built("inner", false)] },
        { ...built("more"), submenu: [built("deep")] },
      ],
    };
    expect(menus.inspect()).toEqual({ open: true, current: description, last: null });
    // "group" is disabled, "inner" lies in it, "more" only opens a submenu, and the last two name
    // no item. None may end the menu, or "deep" could not be chosen afterwards.
    expect(["group", "inner", "more", "none", null].map((id) => menus.choose(id))).not.toContain(true);
    expect(menus.choose("deep")).toBe(true);
    expect(menus.inspect()).toEqual({
      open: false,
      current: null,
      last: { ...description, selectedId: "deep" },
    });
    expect(await chosen).toBe("deep");
  });

  // An id must be unique in the whole tree, not just among its siblings: "a" stands at the top and
  // again below "b". The reduce wraps each item in the next, so "a" ends up innermost and "g"
  // outermost, seven levels in all.
  it.each<[string, object]>([
    ["an id twice", { items: [item("a"), item("b", { submenu: [item("a")] })] }],
    ["a label that is no text", { items: [item("a", { label: 5 })] }],
    ["a flag that is none", { items: [item("a", { enabled: "yes" })] }],
    ["too many items", { items: Array.from({ length: 257 }, (_, index) => item(`${index}`)) }],
    [
      "too many levels",
      { items: [..."abcdefg"].reduce<object[]>((submenu, id) => [item(id, { submenu })], []) },
    ],
    ["no point", { point: { x: Number.NaN, y: 1 } }],
  ])("refuse %s", async (_, request) => {
    // Each row replaces only the part that it spoils, as `request` is spread over the defaults.
    await expect(menus.showFromRenderer(sender(), { items: [], point, ...request })).rejects.toThrow();
    expect(menus.inspect().open).toBe(false);
  });

  it("hear the main window's own page alone", async () => {
    // The frame is a copy with the same fields, so the refusal shows that looking alike is not
    // enough.
    const stranger = { ...sender(), frame: { ...window.page.mainFrame } };
    await expect(menus.showFromRenderer(stranger, { items: [item("a")], point })).rejects.toThrow();
    const chosen = ask({ requestId: "r1" });
    // Neither the wrong sender with the right id nor the right sender with another id may end the
    // menu. The third call succeeds only if it is still open.
    expect(menus.cancelFromRenderer(stranger, "r1")).toBe(false);
    expect(menus.cancelFromRenderer(sender(), "older")).toBe(false);
    expect(menus.cancelFromRenderer(sender(), "r1")).toBe(true);
    expect(await chosen).toBeNull();
  });

  it("end with a newer one and with the page's document", async () => {
    const first = ask({});
    // The second request answers the first with null, so no caller is left waiting when its menu
    // is replaced.
    const second = ask({ items: [item("other")] });
    expect(await first).toBeNull();
    expect(menus.inspect().open).toBe(true);
    // Listening comes first in the array, so the event can't pass before anyone waits for it.
    await Promise.all([window.page.next("loaded"), window.page.reload()]);
    expect(await second).toBeNull();
    // Later tests need the field, so this waits until the reloaded document has it.
    await expect.poll(() => isDrawn("#field")).toBe(true);
  });

  it("stand where the page measured, however it is zoomed", async () => {
    await window.page.setZoom(2);
    const chosen = ask({});
    // The page measures in its own zoomed units: at zoom 2, 10.5 becomes 21 and 20 becomes 40.
    // There is no poll, so the request has to be recorded by the time `ask` returns.
    expect(menus.inspect().current?.point).toEqual({ x: 21, y: 40 });
    menus.close();
    expect(await chosen).toBeNull();
    // The window is shared, and the clicks of the next test use coordinates measured in the page.
    await window.page.setZoom(1);
  });

  it("edit the text under the pointer", async () => {
    window.page.on("context-menu", (facts) => void menus.showEditing(facts));
    const clickOn = async (selector: string) => {
      // The script's value is the array at the end of its block. The braces keep `x` and `y`
      // local, so the script can run again in the same page. The point lies 5 pixels inside the
      // element's corner.
      const [x = 0, y = 0] = Object(
        await run(
          `{ const { x, y } = document.querySelector("${selector}").getBoundingClientRect(); [x + 5, y + 5] }`,
        ),
      );
      for (const type of ["mousePressed", "mouseReleased"] as const) {
        await window.page.input.mouse({ type, x, y, button: "right", clickCount: 1 });
      }
    };
    // "Cut" is enabled only while something is selected.
    await run("document.querySelector('#field').select()");
    await clickOn("#field");
    await expect.poll(() => isDrawn("tidewell-menu")).toBe(true);
    // Undo and Redo have nothing to do; "Cut" comes first.
    await press("ArrowDown", "Enter");
    await expect.poll(() => run("document.querySelector('#field').value")).toBe("");
    // The page may read the clipboard only with this permission. The read shows that the text was
    // moved there, not merely deleted.
    await openPartition("app", app).setPermission("clipboard-read", "granted");
    expect(await run("navigator.clipboard.readText()")).toBe("some words");
    await clickOn("#field");
    await expect.poll(() => isDrawn("tidewell-menu")).toBe(true);
    await press("ArrowUp", "ArrowUp", "Enter");
    await expect.poll(() => run("document.querySelector('#field').value")).toBe("some words");
    // Plain text with no selection gives an empty template, so there is nothing to open.
    await clickOn("#text");
    expect(menus.inspect().open).toBe(false);
  });
});

it("a right click offers what fits what lies under it", () => {
  const none = {
    canUndo: false,
    canRedo: false,
    canCut: false,
    canCopy: true,
    canPaste: true,
    canSelectAll: true,
  };
  // A click on nothing in particular. Each case below overrides just the facts that it is about.
  const facts = {
    ...{ x: 0, y: 0, isEditable: false, selectionText: "", linkUrl: "", sourceUrl: "", editFlags: none },
    ...{ mediaType: "none" as const, hasImageContents: false, misspelledWord: "", dictionarySuggestions: [] },
  };
  const replaced: string[] = [];
  const spelling = { replaceMisspelling: (word: string) => void replaced.push(word), learn: () => {} };
  const contents = { copyImage: () => {}, spelling };
  // Flattens items to text for comparison: a disabled one gets " (off)", and whatever is no item
  // becomes "-".
  const labels = (items: NativeItem[]) =>
    items.map((one) => (one.type === "item" ? `${one.label}${one.enabled ? "" : " (off)"}` : "-"));
  const misspelled = { ...facts, isEditable: true, misspelledWord: "helo", dictionarySuggestions: ["hello"] };
  const editing = editingMenuTemplate(contents, misspelled);
  // Suggestions come first, then the dictionary, then the editing commands. Those that can't be
  // used are listed as disabled, not left out.
  expect(labels(editing)).toEqual([
    "hello",
    "Add “helo” to Dictionary",
    ...["Undo (off)", "Redo (off)", "Cut (off)", "Copy", "Paste", "Select All"],
  ]);
  if (editing[0]?.type === "item") editing[0].click?.();
  expect(replaced).toEqual(["hello"]);
  expect(labels(editingMenuTemplate(contents, { ...facts, selectionText: "x" }))).toEqual(["Copy"]);
  // The flags still allow copying, pasting and selecting all, but with neither an editable field
  // nor a selection the list has to be empty.
  expect(editingMenuTemplate(contents, facts)).toEqual([]);

  const copied: string[] = [];
  const image = { ...facts, mediaType: "image" as const, sourceUrl: "data:,", linkUrl: "https://a.test/" };
  const content = (given: typeof image) =>
    contentMenuTemplate(contents, given, (text) => void copied.push(text));
  // An image that has not loaded its contents still has an address, so only "Copy Image" is
  // missing.
  expect(labels(content(image))).toEqual(["Copy Image Address", "Copy Link Address"]);
  expect(labels(content({ ...image, hasImageContents: true }))[0]).toBe("Copy Image");
  // Building a template must not run its actions. No item was clicked, so nothing was copied.
  expect(copied).toEqual([]);
});

describe("the application menu", () => {
  // Collects messages to the page as argument lists and opened addresses as plain strings. It is
  // not emptied between tests.
  const told: unknown[] = [];
  const browser = { hasFocus: false };
  const systemMenus: Menu[][] = [];
  const create = (platform: NodeJS.Platform) =>
    createApplicationMenu({
      appName: "Velmora",
      docsUrl: "https://docs.test/",
      windows: app.windows,
      getWindow: async () => window,
      // Answers true only for the shared window while the browser has the keyboard, which stops
      // Ctrl+W from closing that window.
      closeBrowserTab: (host) => browser.hasFocus && host === window,
      tellPage: (...event) => told.push(event),
      openExternal: (url) => told.push(url),
      setSystemMenu: (menus) => systemMenus.push(menus),
      platform,
    });

  it("is worked with keys alone, whether its bar is seen or not", async () => {
    const menu = create("linux");
    menu.install();
    await ready(window);
    // The bar has not been shown yet, so these keys have to work without it. The messages are
    // expected in the order of the presses.
    await press("ctrl+b", "ctrl++", "ctrl+-", "ctrl+0", "ctrl+,");
    const zoom = (step: string) => ["tidewell:app:zoom", step];
    await expect
      .poll(() => told)
      .toEqual([
        ["tidewell:app:toggle-sidebar", undefined],
        ...["in", "out", "reset"].map(zoom),
        ["tidewell:app:open-settings"],
      ]);
    // Only a real boolean counts. The text "true" is answered with false and the bar stays hidden.
    expect(menu.setVisible("true")).toBe(false);
    expect(await isDrawn("tidewell-menu-bar")).toBe(false);

    expect(menu.setVisible(true)).toBe(true);
    await expect.poll(() => isDrawn("tidewell-menu-bar")).toBe(true);
    await Promise.all([window.page.next("loaded"), window.page.reload()]);
    // The reload throws away the drawn bar, so the new document has to get it again without
    // another call.
    await expect.poll(() => isDrawn("tidewell-menu-bar")).toBe(true);
    await press("F10", "ArrowLeft", "ArrowUp", "Enter");
    await expect.poll(() => told.at(-1)).toBe("https://docs.test/");
    // Focus has to be in the field before F10 moves to the bar, since the chosen command is meant
    // for the field and must select its text.
    await run("document.querySelector('#field').focus()");
    await press("F10", "ArrowRight", "ArrowUp", "Enter");
    await expect.poll(() => run("getSelection().toString()")).toBe("some words");
    menu.setVisible(false);
    await expect.poll(() => isDrawn("tidewell-menu-bar")).toBe(false);
  });

  it("closes a tab of the browser that has the keyboard, else the window", async () => {
    const menu = create("linux");
    // The second window gives Ctrl+W a host for which `closeBrowserTab` answers false, even while
    // the browser has the keyboard.
    const other = await openWindow();
    menu.install();
    await ready(window);
    await ready(other);
    browser.hasFocus = true;
    await press("ctrl+w");
    // Listening starts before the key is sent, because the window can close before the key press
    // is answered.
    const closed = other.next("closed");
    // The window may be gone before it answers.
    const pressed = other.page.input.key({ type: "rawKeyDown", key: "w", modifiers: 2 }).catch(() => {});
    await Promise.all([pressed, closed]);
    // Checked last: by now the other window has closed on the same keys, while the shared one got
    // them earlier and is still there.
    expect(window.destroyed).toBe(false);
  });

  it("has the organisation's name on macOS, and no bar in the windows", () => {
    const menu = create("darwin");
    // The name is trimmed, and a blank one brings back the name given at creation.
    expect([menu.setAppName(" Acme "), menu.setAppName(" ")]).toEqual(["Acme", "Velmora"]);
    // Each of the two calls above hands over a whole new set of menus, so the last two sets belong
    // to "Acme" and to the blank name, in that order.
    const [branded, plain] = systemMenus.slice(-2).map((menus) => menus.map(({ label }) => label));
    expect(plain?.[0]).toBe("Velmora");
    expect(branded).toEqual(["Acme", "File", "Edit", "View", "Window", "Help"]);
  });
});

it("leaves the full screen as the window was before", async () => {
  const { togglefullscreen, zoom } = WINDOW_ROLES;
  // Entering the full screen stores the state before it, and the second run reads that back. From
  // "maximized", the window goes to "fullscreen" and then to "maximized" again, not to "normal".
  for (const before of ["normal", "maximized"] as const) {
    await window.setState(before);
    await togglefullscreen.run(window);
    expect(await window.state()).toBe("fullscreen");
    await togglefullscreen.run(window);
    expect(await window.state()).toBe(before);
  }
  // The loop leaves the window maximised. `zoom` keeps its own memory, which has no entry for this
  // window yet, so it falls back to "normal".
  await zoom.run(window);
  expect(await window.state()).toBe("normal");
});
