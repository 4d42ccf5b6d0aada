// Writes what the app asks a release host for: the manifest of the newest version, and the list of all to which a person
// can go back.
import { createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";

const LIST = "velmora-releases.json";

/** Returns a manifest. The indentation matters, as its readers go line by line. */
export function manifestText({ version, date, files }) {
  const entries = files.flatMap(({ name, content }) => [
    `  - url: ${name}`,
    `    sha512: ${digestOf(content)}`,
    `    size: ${content.length}`,
  ]);
  return [`version: ${version}`, "files:", ...entries, `releaseDate: '${date}'`, ""].join("\n");
}

export function digestOf(content) {
  return createHash("sha512").update(content).digest("base64");
}

/** Writes both files into a package's folder, and returns their paths. `root` has the folders of single versions. */
export function writeReleaseFiles(folder, oneFile, { version, distribution, root }) {
  const [name, content] = [basename(oneFile), readFileSync(oneFile)];
  const channel = distribution === "public" ? "latest" : distribution;
  const manifest = join(folder, `${channel}-linux${process.arch === "arm64" ? "-arm64" : ""}.yml`);
  const files = [{ name, content }];
  writeFileSync(manifest, manifestText({ version, date: new Date().toISOString(), files }));
  const list = join(folder, LIST);
  const { releases: earlier } = existsSync(list) ? JSON.parse(readFileSync(list, "utf8")) : { releases: [] };
  const url = `${root}/releases/download/v${version}/${name}`;
  const others = earlier.filter((release) => release.version !== version);
  const releases = [{ version, url, sha512: digestOf(content) }, ...others];
  writeFileSync(list, `${JSON.stringify({ releases }, null, 2)}\n`);
  return [manifest, list];
}
