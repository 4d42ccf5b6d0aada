// The release host: update manifests, the catalog for recovery, and small files that stand in for installers.
import { readFileSync } from "node:fs";
import { digestOf, manifestText } from "../../scripts/release-files.mjs";
import { Reply } from "../http.mjs";
import { refuse } from "./access.mjs";
import { own } from "./state.mjs";

const INSTALLER_BYTES = 4096;
const CHANNELS = { latest: "", cloud: "cloud-", enterprise: "enterprise-" };
/** Files in each manifest, by the end of the manifest's name. */
const FILES = {
  "": ["win-x64-*.exe", "win-arm64-*.exe"],
  "-mac": ["mac-arm64-*.zip", "mac-x64-*.zip", "mac-arm64-*.dmg", "mac-x64-*.dmg"],
  "-linux": ["linux-x86_64-*.AppImage"],
  "-linux-arm64": ["linux-arm64-*.AppImage"],
};
/**
 * The empty choice at the end stands for Windows: "cloud.yml" gives the channel "cloud" and the
 * system "", which is a key of `FILES`.
 */
const MANIFEST = /^(latest|cloud|enterprise)(-mac|-linux|-linux-arm64|)\.yml$/;
const INSTALLER =
  /^(?:Velmora-Setup-(.+)\.exe|tidewell-(?:cloud-|enterprise-)?(?:mac|win|linux)-(?:arm64|x64|x86_64)-(.+)\.(?:dmg|zip|exe|AppImage))$/;

export const releaseHost = {
  "GET /win/stable/velmora-releases.json": listReleases,
  "GET /win/stable/:file": serveFile,
  "GET /win/alpha/:file"(call, name) {
    const isForMac = /-mac(\.yml|-)/.test(name);
    return isForMac ? serveFile(call, name) : refuse(404, "not_found", "There is no such file.");
  },
  "GET /releases/download/:version/:file"(call, version, name) {
    // The first character is cut off, so "v1.2.0" looks up "1.2.0". The check must come before
    // `serveFile`, as `manifest` reads the release's date without one.
    own(call.state.releases, version.slice(1)) ?? refuse(404, "not_found", "There is no such version.");
    return serveFile(call, name, version.slice(1));
  },
};

function listReleases({ state, origin }) {
  const releases = newestFirst(state).map((version) => {
    const name = `Velmora-Setup-${version}.exe`;
    // Hashes the same bytes that `serveFile` sends for this name, as both get them from
    // `installer`.
    return { version, url: `${origin}/win/stable/${name}`, sha512: digestOf(installer(state, name)) };
  });
  return { releases };
}

function serveFile({ state }, name, version = newestFirst(state)[0]) {
  // A name that is no manifest leaves `channel` undefined and is treated as an installer.
  const [, channel, system] = MANIFEST.exec(name) ?? [];
  if (channel)
    return new Reply(200, manifest(state, channel, system, version), { "content-type": "text/yaml" });
  return new Reply(200, installer(state, name), { "content-type": "application/octet-stream" });
}

function manifest(state, channel, system, version) {
  const files = FILES[system].map((pattern) => {
    // For "cloud", "-mac" and 1.2.0 the first name is "tidewell-cloud-mac-arm64-1.2.0.zip", which
    // `INSTALLER` must be able to read back.
    const name = `tidewell-${CHANNELS[channel]}${pattern.replace("*", version)}`;
    return { name, content: installer(state, name) };
  });
  return manifestText({ version, date: state.releases[version].date, files });
}

function installer({ releases }, name) {
  // The pattern has one group for each style of name, and just one of them is filled. If neither
  // is, the version is undefined and the answer is 404.
  const [, recovery, version = recovery] = INSTALLER.exec(name) ?? [];
  const release = own(releases, version) ?? refuse(404, "not_found", "There is no such file.");
  // The filler repeats the file's name, so it is the same at each call, and its digest stays
  // valid.
  return release.file ? readFileSync(release.file) : Buffer.alloc(INSTALLER_BYTES, `${name}\n`);
}

/**
 * Compares runs of digits as numbers, so 1.10.0 comes before 1.9.0.
 */
const newestFirst = ({ releases }) =>
  Object.keys(releases).sort((a, b) => b.localeCompare(a, "en", { numeric: true }));
