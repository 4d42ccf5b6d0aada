/*
 * Tests the desk in two settings. With a display, shell scripts take the place of `zenity`,
 * `notify-send` and `chromium`, and the tests compare the arguments these got and what the desk
 * makes of their output and exit codes. Without one, a real window is driven by mouse and keys,
 * and its page is asked what it can see. The tests share one folder for the app's data, the
 * scripts and their logs, and the second group also shares one window, so what a test leaves there
 * is still there for the next.
 */
import { existsSync, readdirSync } from "node:fs";
import { chmod, mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest";
import { until } from "../../../../tests/support/until.ts";
import { type App, createApp } from "../app.ts";
import { closePartitions, openPartition } from "../open-partitions.ts";
import type { Page } from "../page.ts";
import { type AppWindow, createWindow } from "../window.ts";
import { createDesk, type Desk } from "./desk.ts";
import { askInWindow, showOwnBox } from "./own-box.ts";
import type { MenuItem } from "./popup-menu.ts";
import { powerEventOf } from "./power.ts";
import { askIn } from "./window-box.ts";

let folder: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "tidewell-desk-"));
});

afterAll(async () => {
  vi.unstubAllEnvs();
  // A browser that is just ending may still write here, so removal is tried again if the folder is
  // busy or not empty.
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * The given `env` is all that the app learns of its environment: with `DISPLAY` the desk turns to
 * the system's tools, without it to its own means.
 */
function appFor(env: NodeJS.ProcessEnv): App {
  const app = createApp({ name: "Desk Test", version: "1", isPackaged: false, appPath: folder, env });
  app.setPath("userData", folder);
  app.appendSwitch("disable-gpu");
  return app;
}

/** Makes a program that keeps its arguments, one a line, and then runs the script. */
async function fakeTool(name: string, script: string): Promise<() => Promise<string[]>> {
  const bin = join(folder, "bin");
  const log = join(folder, `${name}.log`);
  await mkdir(bin, { recursive: true });
  // Each run overwrites the log, so the reader returns the arguments of the last run only. Every
  // argument ends with a line break, which leaves an empty string at the end of the split list. An
  // argument that has line breaks itself takes up several entries.
  await writeFile(join(bin, name), `#!/bin/sh\nprintf '%s\\n' "$@" > '${log}'\n${script}\n`);
  await chmod(join(bin, name), 0o755);
  vi.stubEnv("PATH", `${bin}${delimiter}${process.env.PATH}`);
  return async () => (await readFile(log, "utf8")).split("\n");
}

describe("dialogs on a display", () => {
  // Each call makes a new app and desk, so nothing that a desk has learned about the tools carries
  // over to the next script.
  const desk = () => createDesk(appFor({ DISPLAY: ":none" }));

  it("put the careful button first when it is the default, and show texts as they are", async () => {
    const asked = await fakeTool("zenity", "exit 1");
    // The message holds a backslash and an "n", not a line break. Zenity would turn these two into
    // a break and read "<b>" as markup, so the backslash must arrive doubled and the signs
    // escaped. Exit code 1 stands for the cancel button and 0 for the other; the answer is the
    // index in `buttons` as given here.
    const box = { message: "Read <b> & \\n?", buttons: ["Read sites", "Cancel"], defaultId: 1, cancelId: 1 };
    expect(await desk().messageBox(box)).toBe(1);
    expect(await asked()).toEqual(
      expect.arrayContaining([
        "--text=<b>Read &lt;b&gt; &amp; \\\\n?</b>",
        "--ok-label=Read sites",
        "--cancel-label=Cancel",
        "--default-cancel",
      ]),
    );
    await fakeTool("zenity", "exit 0");
    expect(await desk().messageBox(box)).toBe(0);
  });

  it("are never wider than a long line of text, which loses nothing", async () => {
    const asked = await fakeTool("zenity", "exit 0");
    // The options make 240 characters with spaces to break at. The folders make 280 without a
    // single space, so that line has to be broken inside a word.
    const detail = `• server: run ${"--some-option=value ".repeat(12)}${"/folder".repeat(40)}\n\n  Open it?`;
    await desk().messageBox({ message: "Trust it?", detail });
    // The text itself spans several lines of the log, so it is cut out between its own option and
    // the next one, `--width`.
    const lines = (await asked()).join("\n").split("--text=")[1]?.split("\n--width")[0]?.split("\n") ?? [];
    expect(Math.max(...lines.map(({ length }) => length))).toBeLessThan(100);
    // Breaks may have been added anywhere, so white space is left out of the comparison. The next
    // check covers the breaks and the indent that the text had from the start.
    expect(lines.join("").replace(/\s/g, "")).toContain(detail.replace(/\s/g, ""));
    expect(lines.slice(-2)).toEqual(["", "  Open it?"]);
  });

  it("know which of many buttons was chosen", async () => {
    // Both runs exit with 1, so only the output tells the buttons apart: a printed label gives its
    // index, here 1, and no output means the last button, 2.
    await fakeTool("zenity", "echo Later; exit 1");
    expect(await desk().messageBox({ message: "Update?", buttons: ["Now", "Later", "Never"] })).toBe(1);
    await fakeTool("zenity", "exit 1");
    expect(await desk().messageBox({ message: "Update?", buttons: ["Now", "Later", "Never"] })).toBe(2);
  });

  it("answer the chosen paths, or null", async () => {
    // The script prints two paths with a slash, the byte 1 and a slash between them. The first
    // ends in a line break that belongs to its name and must stay; the break at the very end is
    // the tool's and is cut off.
    await fakeTool("zenity", `printf '/a b\\n/\\001//c\\n'`);
    expect(await desk().openDialog({ multiple: true })).toEqual(["/a b\n", "/c"]);
    const asked = await fakeTool("zenity", "echo /tmp/x.docx");
    expect(await desk().saveDialog({ filters: [{ name: "Word", extensions: ["docx"] }] })).toBe(
      "/tmp/x.docx",
    );
    // The pattern tells capitals from small letters, so each letter is listed in both forms, and
    // "A.DOCX" matches too.
    expect(await asked()).toContain("--file-filter=Word | *.[dD][oO][cC][xX]");
    await fakeTool("zenity", "exit 1");
    expect(await desk().openDialog({})).toBeNull();
    // The exit code is the same as for a cancelled dialog. Only the message on the error output
    // makes this a failure instead of null.
    await fakeTool("zenity", "echo 'Gtk-WARNING: cannot open display: :none' >&2; exit 1");
    await expect(desk().openDialog({})).rejects.toThrow("cannot open display");
  });

  it("show notifications as they are written, whatever a folder in them is called", async () => {
    const shown = await fakeTool("notify-send", "echo 1");
    await desk().notify({ title: "Done", body: "<a href='x'>site</a> & \\n" });
    expect((await shown()).slice(-3)).toEqual(["Done", "&lt;a href='x'&gt;site&lt;/a&gt; &amp; \\\\n", ""]);
  });

  it.each(["--print-id", "--app-name"])("show notifications also where %s isn't known", async (option) => {
    const shown = await fakeTool(
      "notify-send",
      `case "$*" in *${option}*) echo Unknown option >&2; exit 1; esac`,
    );
    // The script refuses one option, so the desk has to try again with fewer. The log shows the
    // last try: "--" keeps a title that starts with a dash from being read as an option, and
    // without a body no empty argument follows.
    await desk().notify({ title: "Done" });
    const args = await shown();
    expect(args.slice(-3)).toEqual(["--", "Done", ""]);
    expect(args).not.toContain("--print-id");
    // This one fails whatever the options are, so trying again must end in an error and not go on.
    await fakeTool("notify-send", "echo no service >&2; exit 1");
    await expect(desk().notify({ title: "Done" })).rejects.toThrow("no service");
  });

  it.each([
    ["is missing", undefined, "Chromium is not installed"],
    ["can't start", "echo 'chromium: error: no libnss3.so' >&2; exit 127", "no libnss3.so"],
  ])("tell by a notification what no box can, as without zenity when Chromium %s", async (_, run, reason) => {
    const { PATH } = process.env;
    // Set up before PATH is narrowed below, as later tests need the system's programs again.
    onTestFinished(() => void vi.stubEnv("PATH", PATH));
    const shown = await fakeTool("notify-send", "echo 1");
    await rm(join(folder, "bin/zenity"), { force: true });
    if (run) await fakeTool("chromium", run);
    onTestFinished(() => rm(join(folder, "bin/chromium"), { force: true }));
    // Only the scripts' folder is left, so an installed zenity or Chromium can't be found. The
    // scripts themselves still run: their shell has a full path, and their commands are built into
    // it.
    vi.stubEnv("PATH", join(folder, "bin"));
    const box = { title: "It could not start", message: "Something is missing" };
    // The notification can't bring back an answer, so the call still rejects, with the reason why
    // the box could not open.
    await expect(desk().messageBox(box)).rejects.toThrow(reason);
    expect((await shown()).slice(-3)).toEqual(["It could not start", "Something is missing", ""]);
  });

  it("tells waking up and unlocking from the service's other notices", () => {
    // The first notice comes twice for each sleep: with true before it and with false after
    // waking. Only the second counts as "resume".
    const lines = [
      "/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep (true,)",
      "/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep (false,)",
      "/org/freedesktop/login1/session/_32: org.freedesktop.login1.Session.Unlock ()",
    ];
    expect(lines.map(powerEventOf)).toEqual([undefined, "resume", "unlock-screen"]);
  });
});

describe("without a display", () => {
  let app: App;
  let desk: Desk;
  let window: AppWindow;

  beforeAll(async () => {
    app = appFor({});
    desk = createDesk(app);
    const page = join(folder, "index.html");
    await writeFile(page, "<body>page");
    window = await createWindow({ host: app, title: "Desk", width: 600, height: 400 });
    await window.page.load(pathToFileURL(page).href);
    await window.show();
  });

  afterAll(() => closePartitions(app));

  it("dialogs are written down, answered by the script, and else cancelled", async () => {
    // There is one answer for two boxes. The first takes it and gives 0; the second finds none and
    // gives 1, the last button, as no `cancelId` is set.
    await writeFile(join(folder, "shell-answers.jsonl"), `{"kind":"message-box","answer":0}\n`);
    const box = { message: "Sure?", buttons: ["Yes", "No"] };
    expect([await desk.messageBox(box), await desk.messageBox(box)]).toEqual([0, 1]);
    expect(await desk.openDialog({ title: "Folder" })).toBeNull();
    await desk.openExternal("https://shop.example/");
    const trace = (await readFile(join(folder, "shell-trace.jsonl"), "utf8")).trim().split("\n");
    // The whole trace is compared, so no earlier test may have written to it in this shared
    // folder.
    expect(trace.map((line) => JSON.parse(line).kind)).toEqual([
      "message-box",
      "message-box",
      "open-dialog",
      "open",
    ]);
  });

  it("asks in a window of its own where the system has no boxes, and takes its closing for a no", async () => {
    const box = { message: "Open <b>it</b>?", detail: "• x", buttons: ["Open it", "Cancel"], defaultId: 1 };
    const host = {
      userData: join(folder, "box"),
      appName: "Box",
      headless: true,
      switchesFor: () => app.switchesFor("app"),
      windowOpened() {},
    };
    onTestFinished(() => closePartitions(host));
    const open = async (count: number) => {
      const answer = askInWindow(box, host);
      const page = await until(() => openPartition("app", host).pages[count]);
      await expect.poll(() => textsOf(page)).toEqual(["Open <b>it</b>?", "• x", "Open it", "Cancel"]);
      return { answer, page };
    };
    const agreed = await open(0);
    // The focus starts on "Cancel", the default at index 1. Shift and Tab move it back to "Open
    // it", so Enter answers 0.
    await strike(agreed.page, "Tab", 9, SHIFT);
    expect(await enter(agreed.page, agreed.answer)).toBe(0);
    const closed = await open(1);
    await closed.page.close();
    expect(await closed.answer).toBe(1);
  });

  it("asks over the window's page, which neither sees the question nor gets rid of it", async () => {
    const box = { message: "Read logins?", buttons: ["Read", "Cancel"], defaultId: 1 };
    const { page } = window;
    const answer = askIn(window, box);
    const isAsked = () => expect.poll(() => textsOf(page)).toContain("Read logins?");
    await isAsked();
    // A closed shadow root reads as null, so the page's scripts can't get at the question.
    // `textsOf` still sees it, through the accessibility tree.
    expect(await page.run("document.querySelector('tidewell-question').shadowRoot")).toBeNull();
    await page.run("globalThis.keys = []; addEventListener('keydown', ({ key }) => keys.push(key)); void 0");
    await strike(page, "Tab", 9);
    expect(await page.run("keys")).toEqual([]);
    // The reload throws away the document and the question's element with it, so the question must
    // be drawn again. Waiting for "loaded" begins before the reload, or the event could be missed.
    await Promise.all([page.next("loaded"), page.reload()]);
    await isAsked();
    await strike(page, "Escape", 27);
    expect(await answer).toBe(1);
    expect(await textsOf(page)).not.toContain("Read logins?");

    // The field has the focus before the question takes it, and must have it again after the
    // answer.
    await page.run("document.body.innerHTML = '<input>'; document.querySelector('input').focus()");
    const next = askIn(window, box);
    await isAsked();
    expect(await enter(page, next)).toBe(1);
    expect(await page.run("document.activeElement.tagName")).toBe("INPUT");
  });

  it("takes an open box and its files away when the app quits", async () => {
    const temporary = await mkdtemp(join(folder, "tmp-"));
    // `tmpdir()` reads this variable, so the box puts its files where the test can list them.
    vi.stubEnv("TMPDIR", temporary);
    // The app gets `exit` as its way to end, so quitting settles this promise with the code and
    // leaves the test's process running.
    const ended = new Promise<number>((exit) => {
      const leaving = createApp({
        name: "Leaving",
        version: "1",
        isPackaged: false,
        appPath: folder,
        env: {},
        exit,
      });
      showOwnBox({ message: "Still there?" }, leaving).catch(() => {});
      // Quits only when the browser has made its profile, so that there are a running program and
      // files to take away. The folder is empty at first, hence the fallback for its first entry.
      void until(() => existsSync(join(temporary, readdirSync(temporary)[0] ?? "", "web/app/Default"))).then(
        () => leaving.quit(),
      );
    });
    expect(await ended).toBe(0);
    expect(readdirSync(temporary)).toEqual([]);
  });

  // Covers each kind of row: "off" is disabled and its child "deep" with it, while "more" only
  // leads to "inner".
  const items: MenuItem[] = [
    { type: "item", id: "open", label: "Open" },
    { type: "separator" },
    {
      type: "item",
      id: "off",
      label: "Disabled",
      enabled: false,
      submenu: [{ type: "item", id: "deep", label: "x" }],
    },
    { type: "item", id: "more", label: "More", submenu: [{ type: "item", id: "inner", label: "Inner" }] },
  ];
  const press = async (...keys: string[]) => {
    for (const key of keys) await window.page.input.key({ type: "rawKeyDown", key });
  };

  it("menus answer what the user chose, and the page can neither see nor answer them", async () => {
    const menu = desk.popupMenu(window, items, { x: 20, y: 20 });
    const host = "document.querySelector('tidewell-menu')";
    await expect.poll(() => window.page.run(`${host} !== null`)).toBe(true);
    expect(await window.page.run(`${host}.shadowRoot`)).toBeNull();
    // Events made by a script, outside the menu and with Escape, would close it if it heeded them,
    // and `chosen` would then be null. Only the real mouse below may count: with the menu's corner
    // at (20, 20), the point (40, 35) lies on "Open".
    await window.page.run(`for (const type of ["pointerdown", "pointerup", "click"]) {
      ${host}.dispatchEvent(new PointerEvent(type, { clientX: 500, clientY: 300, bubbles: true }));
    }
    dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" })); void 0`);
    await window.page.input.mouse({ type: "mouseMoved", x: 40, y: 35 });
    await window.page.input.mouse({ type: "mousePressed", x: 40, y: 35, button: "left", clickCount: 1 });
    await window.page.input.mouse({ type: "mouseReleased", x: 40, y: 35, button: "left", clickCount: 1 });
    expect(await menu.chosen).toBe("open");
    expect(await window.page.run(host)).toBeNull();

    const byKeys = desk.popupMenu(window, items, { x: 20, y: 20 });
    await expect.poll(() => window.page.run(`${host} !== null`)).toBe(true);
    // Up goes round to the last row, "More", and Right opens its submenu. That has a single row,
    // so Down can only end on "Inner".
    await press("ArrowUp", "ArrowRight", "ArrowDown", "Enter");
    expect(await byKeys.chosen).toBe("inner");

    const dismissed = desk.popupMenu(window, items, { x: 20, y: 20 });
    await expect.poll(() => window.page.run(`${host} !== null`)).toBe(true);
    await press("Escape");
    expect(await dismissed.chosen).toBeNull();

    const driven = desk.popupMenu(window, items, { x: 20, y: 20 });
    // A disabled row, a row below it, a row with a submenu and an unknown id are all refused, and
    // the menu stays open. After that, "inner" can be chosen though its submenu was never opened.
    expect(["off", "deep", "more", "none"].map((id) => driven.choose(id))).toEqual([
      false,
      false,
      false,
      false,
    ]);
    expect([driven.choose("inner"), await driven.chosen]).toEqual([true, "inner"]);
  });

  it("the clipboard keeps text, and images of the page", async () => {
    await desk.clipboard.writeText("über\n'quoted'");
    await openPartition("app", app).setPermission("clipboard-read", "granted");
    expect(await window.page.run("navigator.clipboard.readText()")).toBe("über\n'quoted'");
    const pixel = "data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7";
    await window.page.run(`new Promise((loaded) => {
      document.body.append(Object.assign(new Image(), { src: "${pixel}", onload: () => loaded() }));
    })`);
    const drawing = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="20" height="10"/>');
    for (const image of [await window.page.resource(pixel), drawing]) {
      // Emptied before each picture, so that the second round can't pass on what the first one
      // left.
      await desk.clipboard.writeText("");
      await desk.clipboard.writeImage(image);
      expect(await window.page.run("navigator.clipboard.read().then(([item]) => item.types)")).toEqual([
        "image/png",
      ]);
    }
  });

  it("a menu for another site's frame opens there, and leaves the keys to the frame's field", async () => {
    await window.page.run(`new Promise((onload) => {
      const frame = document.createElement("iframe");
      frame.style = "position:fixed;left:200px;top:100px;border:0";
      const src = "data:text/html,<textarea style='position:fixed;inset:0'></textarea>";
      document.body.append(Object.assign(frame, { onload: () => onload(), src }));
    })`);
    // A `data:` page has an origin of its own, which makes this a frame of another site.
    const frame = window.page.frames.find(({ url }) => url.startsWith("data:"));
    const click = async (x: number, y: number) => {
      for (const type of ["mousePressed", "mouseReleased"] as const)
        await window.page.input.mouse({ type, x, y, button: "left", clickCount: 1 });
    };
    const open = async () => {
      const menu = desk.popupMenu(window, items, { x: 20, y: 20 });
      const isOpen = "document.querySelector('tidewell-menu') !== null";
      await expect.poll(() => window.page.run(isOpen)).toBe(true);
      return menu;
    };
    await desk.clipboard.writeText("Tulips");
    await click(210, 110);
    const menu = await open();
    // The menu's point counts from the corner of the frame with the focus: (20, 20) is (220, 120)
    // in the window. So (240, 135) hits "Open", as (40, 35) did without a frame.
    await click(240, 135);
    expect(await menu.chosen).toBe("open");
    // Nothing is clicked in between, so the text arrives only if the field kept the focus while
    // the menu was open.
    await window.page.input.edit("paste");
    await expect
      .poll(() => frame && window.page.runInFrame(frame, "document.querySelector('textarea').value"))
      .toBe("Tulips");
    const left = await open();
    await press("Escape");
    expect(await left.chosen).toBeNull();
  });
});

const SHIFT = 8;

async function strike(page: Page, key: string, windowsVirtualKeyCode: number, modifiers = 0): Promise<void> {
  // Enter needs its character to press the focused button. The protocol calls a key with text
  // "keyDown" and one without "rawKeyDown".
  const text = key === "Enter" ? "\r" : undefined;
  const type = text ? "keyDown" : "rawKeyDown";
  await page.input.key({ type, key, code: key, text, windowsVirtualKeyCode, modifiers });
  await page.input.key({ type: "keyUp", key, code: key, windowsVirtualKeyCode, modifiers });
}

/** Presses Enter until the question takes it: not at once, as nobody has read it by then. */
async function enter(page: Page, answer: Promise<number>): Promise<number> {
  let given: number | undefined;
  void answer.then((one) => {
    given = one;
  });
  await vi.waitUntil(
    async () => {
      // Compared with undefined, as 0 is an answer too. Once there is one, no further Enter is
      // sent, which would go to the page.
      if (given === undefined) await strike(page, "Enter", 13);
      return given !== undefined;
    },
    { timeout: 180_000, interval: 100 },
  );
  return answer;
}

/** Returns the texts that a screen reader finds in the page, whichever script has drawn them. */
async function textsOf(page: Page): Promise<string[]> {
  const { nodes } = await page.send("Accessibility.getFullAXTree");
  // Without a list of nodes the result is empty, so a caller that polls tries again instead of
  // failing.
  return (Array.isArray(nodes) ? nodes : [])
    .filter(({ role, ignored }) => !ignored && role.value === "StaticText")
    .map(({ name }) => name.value);
}
