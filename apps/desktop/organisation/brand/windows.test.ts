/*
 * Tests the Windows side of the brand icon from the bytes of an icon file up to the shortcut in
 * the Start Menu. Pure functions are checked on fixed values, and the taskbar change on a fake
 * button that records its steps. The shortcut tests run WindowsIcons against a temporary folder
 * and a fake shell that writes each shortcut as JSON, so a test can read back what Windows would
 * have been given. They share a few variables, which beforeEach resets and a test changes to
 * rename the app or to make the shell misbehave.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { mkdir, mkdtemp, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import {
  encodeWindowsIcon,
  WINDOWS_ICON_SIZES,
  windowsBrandAppUserModelId,
  windowsBrandShortcutFileName,
  windowsInstalledExecutablePath,
} from "./brand-icon-windows.ts";
import { createIconReader } from "./icon-image.ts";
import { encodePng } from "./picture.ts";
import { WindowsIcons } from "./windows-icons.ts";
import type { ShortcutDetails } from "./windows-shell.ts";
import { applyWindowsTaskbarIcon } from "./windows-taskbar.ts";

/**
 * Each of the four bytes of a pixel is 255, which makes a plain white, opaque picture.
 */
const png = encodePng({ width: 64, height: 64, data: Buffer.alloc(64 * 64 * 4, 255) });

it("writes icon files as Windows reads them", () => {
  const file = encodeWindowsIcon([
    { size: 16, png },
    { size: 256, png },
  ]);
  // The header is three 16-bit numbers: reserved 0, type 1 for an icon, and the count of 2 images.
  expect([0, 2, 4].map((at) => file.readUInt16LE(at))).toEqual([0, 1, 2]);
  // Entries of 16 bytes follow the 6 bytes of the header, so they start at 6 and 22. Width and
  // height have one byte each, and 256 doesn't fit into it: the format writes it as 0.
  expect([...file.subarray(6, 10), ...file.subarray(22, 24)]).toEqual([16, 16, 0, 0, 0, 0]);
  expect([10, 12].map((at) => file.readUInt16LE(at))).toEqual([1, 32]);
  // The pictures start after header and entries, at 6 + 2 × 16 = 38, and the second follows the
  // first without a gap. Bytes 14 and 18 hold the first one's length and offset, byte 34 the
  // second one's offset.
  expect([14, 18, 34].map((at) => file.readUInt32LE(at))).toEqual([png.length, 38, 38 + png.length]);
  expect(file.subarray(38, 38 + png.length)).toEqual(png);
  expect(() => encodeWindowsIcon([])).toThrow("needs at least one image.");
  expect(() => encodeWindowsIcon([{ size: 512, png }])).toThrow("Invalid Windows brand icon size: 512");
  // These 99 zero bytes lack the signature with which a PNG begins.
  expect(() => encodeWindowsIcon([{ size: 16, png: Buffer.alloc(99) }])).toThrow(
    "16x16 did not encode as PNG.",
  );
});

it("gives every organisation's icon an identity, and its shortcut a name that Windows takes", () => {
  const idOf = (source?: string) => windowsBrandAppUserModelId(" com.app ", source);
  expect(idOf("https://a.test/1")).toMatch(/^com\.app\.brand\.[0-9a-f]{16}$/);
  // Blanks around the address don't count, or the same icon could get two identities.
  expect(idOf(" https://a.test/1")).toBe(idOf("https://a.test/1"));
  expect(idOf("https://a.test/2")).not.toBe(idOf("https://a.test/1"));
  // A blank source counts as none and leaves the app's own identity, trimmed.
  expect(idOf(" ")).toBe("com.app");
  // Windows allows 128 characters. The suffix takes 7 for ".brand." and 16 for the hash, so 105
  // remain for the app's part. Only that part is cut, which keeps the identities of two icons
  // apart.
  expect(windowsBrandAppUserModelId("a".repeat(200), "x")).toMatch(/^a{105}\.brand\..{16}$/);
  expect(() => windowsBrandAppUserModelId(" ", "x")).toThrow("requires an App User Model ID.");
  expect(windowsBrandShortcutFileName("Agent: Blue/West")).toBe("Agent- Blue-West.lnk");
  expect(windowsBrandShortcutFileName("  ")).toBe("Velmora.lnk");
  // The program's path lies in the profile of the system account, where an installer may have run.
  // The user's folder comes from the path of the shortcut, although "appdata" is spelled
  // differently there.
  const program = {
    execPath: "C:\\Windows\\system32\\config\\systemprofile\\AppData\\Local\\Programs\\app\\Velmora.exe",
    resourcesPath: "C:\\Windows\\systemprofile\\AppData\\Local\\Programs\\app\\Resources",
    shortcutPath: "C:\\Users\\ada\\appdata\\Roaming\\Microsoft\\x.lnk",
  };
  expect(windowsInstalledExecutablePath({ ...program, packaged: true })).toBe(
    "C:\\Users\\ada\\AppData\\Local\\Programs\\app\\Velmora.exe",
  );
  // A program that isn't packaged is started from where it is.
  expect(windowsInstalledExecutablePath({ ...program, packaged: false })).toBe(program.execPath);
});

describe("the button in the taskbar", () => {
  const facts = { appIconPath: "a.ico", relaunchCommand: "app.exe", relaunchDisplayName: "Acme" };
  const relaunch = { ...facts, appIconIndex: 0 };
  const apply = async (isVisible: boolean, wait?: () => Promise<void>) => {
    // Holds the calls on the button and the waits in one list, since their order is what matters.
    const steps: unknown[] = [];
    const button = {
      isVisible: () => isVisible,
      setSkipTaskbar: (skip: boolean) => steps.push(skip ? "out" : "in"),
      setAppDetails: (details: object) => steps.push(details),
      setIcon: () => steps.push("icon"),
    };
    const waits = wait ?? (async () => void steps.push("wait"));
    const done = applyWindowsTaskbarIcon(button, { ...facts, image: png, appId: "id" }, waits);
    // The failure is undefined if all went well, because the promise then resolves to nothing.
    return { steps, failure: await done.catch((error: Error) => error.message) };
  };

  it("leaves for a moment, so that Windows looks again, and always comes back", async () => {
    const changes = [relaunch, { appId: "id" }, "icon"];
    // The button leaves before the details change and comes back after the second wait. The
    // identity is set by a call of its own, after the relaunch details.
    expect((await apply(true)).steps).toEqual(["out", "wait", ...changes, "wait", "in"]);
    // A hidden button isn't taken out, so there is nothing to wait for.
    expect((await apply(false)).steps).toEqual(changes);
    // The first wait fails, so neither details nor icon are set, yet the button returns and the
    // error still reaches the caller.
    expect(await apply(true, () => Promise.reject(new Error("gone")))).toEqual({
      steps: ["out", "in"],
      failure: "gone",
    });
  });
});

describe("the entry in the Start Menu", () => {
  let folder: string;
  let programs: string;
  let name: string;
  // What the fake shell reports as a shortcut's target. Undefined means the target that was really
  // written.
  let target: string | undefined;
  let isRefused: boolean;
  const identities: string[] = [];
  const scripts: string[] = [];

  beforeEach(async () => {
    folder = await mkdtemp(join(tmpdir(), "tidewell-windows-"));
    programs = join(folder, "AppData/Roaming/Microsoft/Windows/Start Menu/Programs");
    await mkdir(programs, { recursive: true });
    // Stands for the entry that the installer made. It isn't JSON, so reading it as one of ours
    // would fail.
    writeFileSync(join(programs, "Velmora.lnk"), "the installer's");
    name = "Velmora";
    target = undefined;
    isRefused = false;
    identities.length = 0;
    scripts.length = 0;
    // Vitest runs a function returned from beforeEach after the test, which removes the folder.
    return () => rm(folder, { recursive: true, force: true });
  });

  function createIcons() {
    const userData = join(folder, "AppData/Roaming/app");
    const shell = {
      setAppUserModelId: (id: string) => void identities.push(id),
      fileIcon: async () => png,
      // Never reached while getWindow returns undefined: the throw would show that a test went on
      // to the taskbar without a window.
      taskbarButton: () => {
        throw new Error("no window");
      },
      writeShortcutLink(path: string, _: string, details: ShortcutDetails) {
        if (!isRefused) writeFileSync(path, JSON.stringify(details));
        return !isRefused;
      },
      readShortcutLink: (path: string) => ({
        target: target ?? JSON.parse(readFileSync(path, "utf8")).target,
      }),
    };
    return new WindowsIcons({
      shell,
      userData,
      launchName: "Velmora",
      // Read anew at each call, so a test can rename the app between two steps on the same object.
      displayName: () => name,
      program: { packaged: false, execPath: process.execPath, resourcesPath: "" },
      runPowerShell: async (args) => void scripts.push(args.at(-1) ?? ""),
      appIdentifier: "com.app",
      iconPath: join(userData, "brand-icon.ico"),
      readImage,
      // Without a stock image the code has to fall back on the icon that the shell gives for the
      // program.
      stockImage: async () => undefined,
      getWindow: () => undefined,
    });
  }

  // The pictures are read by the built worker, so dist must exist under the folder in which the
  // tests are started.
  const readImage = createIconReader(resolve("dist/picture-worker.js"), WINDOWS_ICON_SIZES);
  const brandIcon = async () => {
    const image = await readImage(png);
    if (!image) throw new Error("No picture");
    return { image, sourceUrl: "https://a.test/icon" };
  };
  const entry = (file: string) => JSON.parse(readFileSync(join(programs, file), "utf8"));

  it("is one, whatever the app is called and whoever wrote it first", async () => {
    const icons = createIcons();
    const icon = await brandIcon();
    expect(icon.image.squares.map(({ size }) => size)).toEqual(WINDOWS_ICON_SIZES);
    name = "Acme: Work";
    await icons.show(icon, () => {});
    const appUserModelId = windowsBrandAppUserModelId("com.app", icon.sourceUrl);
    // Both the installer's entry and the temporary file are gone. The colon isn't allowed in a
    // file name and became a hyphen.
    expect(await readdir(programs)).toEqual(["Acme- Work.lnk"]);
    expect(entry("Acme- Work.lnk")).toEqual({
      target: process.execPath,
      cwd: dirname(process.execPath),
      description: "Acme: Work organization desktop",
      icon: join(folder, "AppData/Roaming/app/brand-icon.ico"),
      iconIndex: 0,
      appUserModelId,
    });
    expect(identities).toEqual([appUserModelId]);

    // A new name means a new file, and the marker leads to the old one, which has to go.
    name = "Blue";
    await icons.registerDisplayShortcut(icon);
    expect(await readdir(programs)).toEqual(["Blue.lnk"]);
    await icons.registerDisplayShortcut(undefined);
    // Without an icon the entry keeps its name but returns to the app's own identity, with an icon
    // file that exists.
    expect(entry("Blue.lnk").appUserModelId).toBe("com.app");
    expect(existsSync(entry("Blue.lnk").icon)).toBe(true);

    name = "Velmora";
    await icons.showStock(() => {});
    expect(await readdir(programs)).toEqual(["Velmora.lnk"]);
    expect(identities.at(-1)).toBe("com.app");
  });

  it("is put right when Windows has kept another target, without a word of it in the script", async () => {
    // The target read back now differs from the one written, which sets off the repair by script.
    target = "C:\\old\\app.exe";
    // Closes a quoted text and adds a command. The script must not contain it readably, since the
    // values travel in base64.
    name = "x'; Remove-Item C:\\; '";
    await createIcons().show(await brandIcon(), () => {});
    expect(scripts).toEqual([expect.stringContaining("CreateShortcut($record.path)")]);
    expect(scripts[0]).not.toContain("Remove-Item");
  });

  it("is all that is removed, whatever the note of the last one says", async () => {
    const letter = join(folder, "letter.txt");
    writeFileSync(letter, "Dear Ada");
    // The parent folder already exists, because beforeEach made the Start Menu folder below the
    // same AppData/Roaming.
    await mkdir(join(folder, "AppData/Roaming/app"));
    // The marker names a file that isn't a shortcut. Such a path must be ignored, or showStock
    // would delete the letter.
    writeFileSync(join(folder, "AppData/Roaming/app/windows-brand-shortcut.txt"), letter);
    await createIcons().showStock(() => {});
    expect(existsSync(letter)).toBe(true);
  });

  it("says which step has failed", async () => {
    isRefused = true;
    const icons = createIcons();
    await expect(icons.show(await brandIcon(), () => {})).rejects.toMatchObject({ reason: "write-failed" });
    // The same refusal has another code here, because showStock reports removing, finding the icon
    // and writing separately.
    await expect(icons.showStock(() => {})).rejects.toMatchObject({ reason: "shortcut-write-failed" });
    const overtaken = () => {
      throw new Error("stale");
    };
    isRefused = false;
    // An error from goOn passes through without an IconFailure around it, so the caller can
    // recognise its own.
    await expect(icons.showStock(overtaken)).rejects.toThrow("stale");
  });
});
