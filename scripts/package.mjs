// Makes an installed copy of the built app in dist/package: a folder with a launcher, and a single file with the same
// content, which can update itself.
import {
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { createRequire } from "node:module";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { LIBRARIES, PACKAGE, root } from "./build.mjs";
import { gatherNotices, librariesOf } from "./notices.mjs";
import { packOneFile } from "./one-file.mjs";
import { writeReleaseFiles } from "./release-files.mjs";
import { setUp } from "./setup.mjs";
import { whyNotAlone } from "./stands-alone.mjs";

const desktop = join(root, "apps/desktop");
const LAUNCHER = `#!/bin/sh
here=$(dirname -- "$(readlink -f -- "$0")")
# Remove this variable: if it is set, it belongs to another program, which has started this one.
unset APPIMAGE
# Keep the person's own options for Node from the app, whose Node may be another version. The app hands them on to the
# person's programs.
export TIDEWELL_NODE_OPTIONS="\${NODE_OPTIONS:-\${TIDEWELL_NODE_OPTIONS-}}"
unset NODE_OPTIONS
# More threads for files than Node's four, which a drive that hangs could take all.
export UV_THREADPOOL_SIZE=16
exec "$here/resources/node" "$here/resources/dist/tidewell-desktop.js" "$@"
`;
/** Modules that load files for this processor, and so can't be bundled. */
const NATIVE = ["libsql", "@lydell/node-pty"];
/**
 * Modules for the other C library. npm installs them all the same, ten megabytes each, but the package's Node can use
 * only one kind.
 */
const OTHER_LIBC = Object(process.report.getReport()).header.glibcVersionRuntime ? /-musl$/ : /-gnu$/;

const { values } = parseArgs({
  options: {
    version: { type: "string", default: readJson(join(desktop, "package.json")).version },
    distribution: { type: "string", default: "public" },
    /** Host for the releases, if they don't lie on the usual one. */
    "release-origin": { type: "string" },
    out: { type: "string", default: join(root, "dist", PACKAGE) },
  },
});
const folder = resolve(values.out);
const resources = join(folder, "resources");
const launcher = join(folder, "velmora");
checkOptions();
await setUp();
rmSync(resources, { recursive: true, force: true });
mkdirSync(resources, { recursive: true });
// Written first, as the launcher marks the folder as ours.
writeFileSync(launcher, LAUNCHER, { mode: 0o755 });
await layOut();
const reason = whyNotAlone(resources);
if (reason) {
  for (const path of [resources, launcher]) rmSync(path, { recursive: true, force: true });
  fail(`The package would not start elsewhere: ${reason}. Run this with the Node of https://nodejs.org.`);
}
const oneFile = join(folder, nameOneFile());
packOneFile(folder, oneFile);
const releaseFiles = writeReleaseFiles(folder, oneFile, { ...values, root: await releaseRoot() });
console.log([...releaseFiles, launcher, oneFile].join("\n"));

function checkOptions() {
  const { distribution, "release-origin": releaseOrigin = "https://" } = values;
  if (process.platform !== "linux") fail("Packages are made on Linux only, for Linux.");
  if (!["public", "cloud", "enterprise"].includes(distribution))
    fail(`There is no distribution ${distribution}.`);
  if (!releaseOrigin.startsWith("https://")) fail("Releases are fetched over https only.");
  if (existsSync(resources) && !existsSync(launcher)) fail(`${resources} is no package of the app.`);
}

function fail(reason) {
  console.error(reason);
  process.exit(1);
}

async function layOut() {
  const filter = (path) => !path.endsWith(".map");
  for (const name of readdirSync(join(root, "dist"))) {
    if (name === PACKAGE || name === LIBRARIES) continue;
    cpSync(join(root, "dist", name), join(resources, "dist", name), { recursive: true, filter });
  }
  cpSync(join(root, "apps/page/dist"), join(resources, "app-dist"), { recursive: true, filter });
  // The launcher in the user's desktop has an icon in each of these sizes.
  cpSync(join(desktop, "resources/icons/linux"), join(resources, "icons/linux"), { recursive: true });
  copyFileSync(join(desktop, "resources/icons/icon.png"), join(resources, "icons/linux/512x512.png"));
  // Copied only if they exist, as the generators of Office documents come from outside.
  const scripts = join(desktop, "scripts");
  if (existsSync(scripts)) cpSync(scripts, join(resources, "scripts"), { recursive: true });
  const crashReports = join(desktop, "dist/tidewell-crash-reports.json");
  if (existsSync(crashReports)) copyFileSync(crashReports, join(resources, "tidewell-crash-reports.json"));
  const libraries = [
    ...readJson(join(root, "dist", LIBRARIES)).map((path) => join(root, path)),
    ...NATIVE.flatMap((name) => copyModule(name, join(root, "package.json"))),
    ...(await bundleCrashReporter()),
  ];
  copyFileSync(process.execPath, join(resources, "node"));
  writeFileSync(join(resources, "NOTICES.txt"), gatherNotices(libraries));
  const { version, distribution, "release-origin": releaseOrigin } = values;
  const record = {
    name: "velmora",
    version,
    type: "module",
    tidewellDistribution: distribution,
    releaseOrigin,
  };
  writeFileSync(join(resources, "package.json"), `${JSON.stringify(record, null, 2)}\n`);
}

/** Copies a module with its installed dependencies. Returns the copied folders. */
function copyModule(name, user) {
  const folders = createRequire(user).resolve.paths(name) ?? [];
  const from = folders.map((place) => join(place, name)).find((path) => existsSync(path));
  const to = join(resources, "node_modules", name);
  // A dependency for another system is not installed.
  if (!from || existsSync(to) || OTHER_LIBC.test(name)) return [];
  cpSync(from, to, { recursive: true, dereference: true });
  const manifest = join(from, "package.json");
  const { dependencies, optionalDependencies } = readJson(manifest);
  const needed = Object.keys({ ...dependencies, ...optionalDependencies });
  return [from, ...needed.flatMap((one) => copyModule(one, manifest))];
}

/**
 * Bundles the crash reporter, as its separate modules would make half of the package. Returns the folders of the
 * bundled libraries.
 */
async function bundleCrashReporter() {
  const { build, stop } = await import("esbuild");
  const target = join(resources, "node_modules/@sentry/node");
  const { metafile } = await build({
    absWorkingDir: root,
    metafile: true,
    entryPoints: [createRequire(join(desktop, "main.ts")).resolve("@sentry/node")],
    outfile: join(target, "index.js"),
    bundle: true,
    minifyWhitespace: true,
    minifySyntax: true,
    platform: "node",
    target: "node20",
    format: "cjs",
    logLevel: "warning",
  });
  await stop();
  writeFileSync(join(target, "package.json"), '{ "type": "commonjs" }\n');
  return librariesOf(metafile, root);
}

/** Returns the address above the folders of single versions. */
async function releaseRoot() {
  if (values["release-origin"]) return values["release-origin"].replace(/\/+$/, "");
  const { build, stop } = await import("esbuild");
  const entryPoints = [join(root, "packages/types/build-settings.ts")];
  const { outputFiles } = await build({ entryPoints, format: "esm", write: false });
  await stop();
  const settings = await import(`data:text/javascript,${encodeURIComponent(outputFiles[0]?.text ?? "")}`);
  return settings.buildSettings().upstreamReleaseRoot;
}

/** Returns the name under which release hosts offer the file. */
function nameOneFile() {
  const { version, distribution } = values;
  const flavor = distribution === "public" ? "" : `${distribution}-`;
  const arch = process.arch === "x64" ? "x86_64" : process.arch;
  return `tidewell-${flavor}linux-${arch}-${version}.AppImage`;
}

function readJson(path) {
  return JSON.parse(readFileSync(path, "utf8"));
}
