// Collects the licence notices for a package: those of Node, PDFium, and every bundled or copied library.
import { existsSync, readdirSync, readFileSync, realpathSync } from "node:fs";
import { dirname, join, resolve } from "node:path";

const NOTICE_FILE = /^(licen[cs]e|copying|notice)/i;
const RULE = "=".repeat(100);

/** Returns the folders of the libraries in a bundle, from the bundler's list of inputs. */
export function librariesOf({ inputs }, workingFolder) {
  const folders = Object.keys(inputs).flatMap(
    (path) => /^.*node_modules\/(?:@[^/]+\/)?[^/]+/.exec(path) ?? [],
  );
  return [...new Set(folders)].map((folder) => resolve(workingFolder, folder));
}

export function gatherNotices(libraries) {
  const sections = new Map([
    [`Node.js ${process.versions.node}`, noticeOfNode()],
    // PDFium's notice is kept here, as its npm package contains only the licence of the wrapper.
    ["PDFium", readFileSync(new URL("notices/pdfium.txt", import.meta.url), "utf8")],
    ...libraries.map(noticeOfLibrary).sort(([one], [other]) => one.localeCompare(other)),
  ]);
  const texts = [...sections].map(([title, text]) => `${RULE}\n${title}\n${RULE}\n\n${text.trim()}\n`);
  return ["This app contains the software of others, under the following terms.\n", ...texts].join("\n");
}

function noticeOfNode() {
  const prefix = dirname(dirname(realpathSync(process.execPath)));
  const places = [
    "LICENSE",
    "share/doc/nodejs/LICENSE",
    "share/doc/nodejs/copyright",
    "share/licenses/nodejs/LICENSE",
  ];
  const file = places.map((place) => join(prefix, place)).find((path) => existsSync(path));
  if (!file) throw new Error(`Node's licence is not below ${prefix}, and a package must carry it.`);
  return readFileSync(file, "utf8");
}

/** @returns {[string, string]} */
function noticeOfLibrary(folder) {
  const { name, version, license, author } = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
  const files = readdirSync(folder, { withFileTypes: true }).filter(
    (entry) => entry.isFile() && NOTICE_FILE.test(entry.name),
  );
  if (files.length === 0 && !license)
    throw new Error(`${name} names no licence, and a package must carry it.`);
  const texts = files.map((file) => readFileSync(join(folder, file.name), "utf8"));
  const by = author ? `, by ${author.name ?? author}` : "";
  return [
    `${name} ${version}`,
    texts.join("\n") || `Under the licence ${license}${by}. It comes without a text.`,
  ];
}
