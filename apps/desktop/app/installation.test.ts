/*
 * Builds temporary app folders on disk and reads them back, because the code under test decides by
 * which files exist. The environment is passed in, so an APPIMAGE variable of the test run itself
 * has no influence.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { officeScriptVariables, readInstallation } from "./installation.ts";

/** Makes an app's folder with these files, each with its text. */
async function folderWith(files: Record<string, string>): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "tidewell-installation-"));
  // The cleanup is tied to the running test, so this helper must be called from inside one.
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  for (const [name, text] of Object.entries(files)) {
    // Joining ".." to a file's path gives its parent, so "resources/package.json" first gets its
    // "resources" folder.
    await mkdir(join(folder, name, ".."), { recursive: true });
    await writeFile(join(folder, name), text);
  }
  return folder;
}

const RECORD = JSON.stringify({ version: "1.2.3", releaseOrigin: "https://releases.test" });
const FOREIGN = { APPIMAGE: "/opt/other.AppImage" };

it("takes a source tree for what it is, whatever the environment says", async () => {
  // The manifest under "apps/desktop" marks a source tree, and there the release host in the
  // record is ignored.
  const folder = await folderWith({ "apps/desktop/package.json": RECORD, "package.json": "{}" });
  expect(readInstallation(join(folder, "dist"), FOREIGN)).toMatchObject({
    isPackaged: false,
    launcher: undefined,
    isOneFile: false,
    releaseOrigin: undefined,
  });
});

it("never takes the file of the program that has started it for its own", async () => {
  // The empty "velmora" beside "resources" is enough to count as the launcher, which rules out
  // APPIMAGE.
  const folder = await folderWith({ "resources/package.json": RECORD, velmora: "" });
  expect(readInstallation(join(folder, "resources/dist"), FOREIGN)).toMatchObject({
    isPackaged: true,
    version: "1.2.3",
    launcher: join(folder, "velmora"),
    isOneFile: false,
    releaseOrigin: "https://releases.test",
  });
  // With no launcher beside the folder, APPIMAGE is taken as the app's own file.
  const unpacked = await folderWith({ "resources/package.json": RECORD });
  const ownFile = { APPIMAGE: "/home/me/Velmora.AppImage" };
  expect(readInstallation(join(unpacked, "resources/dist"), ownFile)).toMatchObject({
    launcher: ownFile.APPIMAGE,
    isOneFile: true,
  });
});

it("names the generators of Office documents that are there", async () => {
  const rootPath = await folderWith({
    "scripts/velmora-docx.mjs": "",
    "apps/desktop/scripts/velmora-docx.mjs": "",
    "apps/desktop/scripts/velmora-xlsx.mjs": "",
  });
  // The docx script lies in both folders and the first one wins; the pptx script lies in neither,
  // so its variable is left out.
  expect(officeScriptVariables({ rootPath })).toEqual({
    VELMORA_DOCX_SCRIPT: join(rootPath, "scripts/velmora-docx.mjs"),
    VELMORA_XLSX_SCRIPT: join(rootPath, "apps/desktop/scripts/velmora-xlsx.mjs"),
  });
});
