// Bundles the server and the desktop app into dist/, with everything they need except native modules.
import {
  chmodSync,
  copyFileSync,
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createRequire } from "node:module";
import { basename, join, relative } from "node:path";
import { fileURLToPath } from "node:url";
import { buildPage } from "../apps/page/build.mjs";
import { buildEngineSettings, ENGINE_SETTINGS } from "./engine-settings.mjs";
import { librariesOf } from "./notices.mjs";

export const root = fileURLToPath(new URL("..", import.meta.url));
const server = join(root, "apps/server");
const desktop = join(root, "apps/desktop");
const out = join(root, "dist");
const PLUGINS = "opencode-plugins";
const PROGRAMS = "programs";
const APP_SCRIPTS = "mcp-app-scripts";
const PAGE_SCRIPTS = "page-scripts";
/** Folder that `package.mjs` makes from the build. */
export const PACKAGE = "package";
/** List of the folders of all bundled libraries, for the notices of a package. */
export const LIBRARIES = "libraries.json";
const NUKE_WORKER = "nuke-worker.js";
/** Plugins that are listed in the engine's configuration, and do nothing yet. */
const RESERVED_PLUGINS = [
  "tidewell-chrome-devtools",
  "tidewell-spreadsheets",
  "tidewell-anthropic-adaptive-thinking",
  "tidewell-anthropic-tool-schema",
  "tidewell-title-recovery",
];

/** Lets dependencies written for CommonJS load Node's modules with `require`. */
const REQUIRE = {
  js: 'import { createRequire as makeRequire } from "node:module"; const require = makeRequire(import.meta.url);',
};

const NODE_MODULE = /** @type {const} */ ({
  bundle: true,
  // Removing white space halves the text, and the time to load it.
  minifyWhitespace: true,
  minifySyntax: true,
  platform: "node",
  target: "node20",
  format: "esm",
  // The main file of jsonc-parser loads its parts in a way that can't be bundled, so use its module.
  mainFields: ["module", "main"],
  logLevel: "warning",
});

export async function build() {
  const esbuild = await import("esbuild");
  mkdirSync(out, { recursive: true });
  const engineSettings = buildEngineSettings(out);
  const libraries = new Set();
  const bundle = async (options) => {
    const { absWorkingDir = root } = options;
    const { metafile } = await esbuild.build({ ...options, absWorkingDir, metafile: true });
    for (const folder of metafile ? librariesOf(metafile, absWorkingDir) : [])
      libraries.add(relative(root, folder));
    return Object.keys(metafile?.outputs ?? {}).map((path) => basename(path));
  };
  await buildPage(bundle);
  await buildPlugins(bundle);
  await buildDevEngine(esbuild.build);
  // Copied before the programs are built, as these read the files when they start.
  cpSync(join(server, "mcp/apps", APP_SCRIPTS), join(out, APP_SCRIPTS), { recursive: true });
  const isRun = (path) => !path.endsWith(".d.ts");
  cpSync(join(desktop, PAGE_SCRIPTS), join(out, PAGE_SCRIPTS), { recursive: true, filter: isRun });
  await buildNukeWorker(bundle);
  const built = await bundle({
    ...NODE_MODULE,
    entryPoints: {
      "tidewell-server": join(server, "main.ts"),
      index: join(server, "index.ts"),
      paths: join(root, "packages/paths/index.ts"),
      "tidewell-desktop": join(desktop, "main.ts"),
      "blank-slate-cleanup": join(desktop, "app/blank-slate-cleanup.ts"),
      "window-name-worker": join(desktop, "shell/desk/window-name-worker.ts"),
      "picture-worker": join(desktop, "organisation/brand/picture-worker.ts"),
      "stats-worker": join(server, "workspace/files/stats-worker.ts"),
    },
    outdir: out,
    splitting: true,
    sourcemap: "linked",
    external: ["libsql", "@lydell/node-pty", "@sentry/node"],
    banner: REQUIRE,
  });
  writeFileSync(join(out, LIBRARIES), JSON.stringify([...libraries]));
  await engineSettings;
  const others = [PLUGINS, APP_SCRIPTS, PAGE_SCRIPTS, PACKAGE, LIBRARIES, NUKE_WORKER, ENGINE_SETTINGS];
  removeOthers(out, [...built, ...others]);
  // Otherwise esbuild's service would go on beside the server that starts next.
  await esbuild.stop();
  linkProgram();
}

/** A single file, as it may be copied, to run on when the app's own files are out of reach. */
async function buildNukeWorker(bundle) {
  await bundle({
    ...NODE_MODULE,
    entryPoints: [join(desktop, "maintenance/nuke/nuke-worker-program.ts")],
    outfile: join(out, NUKE_WORKER),
  });
}

/**
 * Builds one file for each plugin, with the PDF reader beside them. Plugins run inside the engine, where this project's
 * modules can't be found.
 */
async function buildPlugins(bundle) {
  const plugins = join(server, "engine-plugins");
  const pdfAttachments = join(root, "packages/pdf-attachments");
  const target = join(out, PLUGINS);
  const built = await bundle({
    ...NODE_MODULE,
    entryPoints: {
      "tidewell-capabilities-knowledge": join(plugins, "capabilities-knowledge/index.ts"),
      "tidewell-extensions-preview": join(plugins, "extensions-preview/index.ts"),
      "tidewell-office-attachments": join(plugins, "refused-attachments/index.ts"),
      "tidewell-pdf-attachments": join(plugins, "pdf-attachments/index.ts"),
      "tidewell-gateway-quota": join(plugins, "gateway-quota/index.ts"),
      "tidewell-gateway-quota-v2": join(plugins, "gateway-quota/second-generation.ts"),
      ...Object.fromEntries(RESERVED_PLUGINS.map((name) => [name, join(plugins, "reserved.ts")])),
      "before-engine": join(plugins, "before-engine.ts"),
      "pdf-worker": join(pdfAttachments, "pdf-worker.ts"),
    },
    outdir: target,
    define: { MANUAL_PAGES: JSON.stringify(readManual()) },
    banner: REQUIRE,
  });
  const wasm = createRequire(join(pdfAttachments, "index.ts")).resolve("@hyzyla/pdfium/pdfium.wasm");
  copyFileSync(wasm, join(target, "pdfium.wasm"));
  cpSync(join(plugins, "ground-rules", PROGRAMS), join(target, PROGRAMS), { recursive: true });
  removeOthers(target, ["pdfium.wasm", PROGRAMS, ...built]);
}

async function buildDevEngine(bundle) {
  await bundle({
    ...NODE_MODULE,
    entryPoints: [join(root, "tools/dev-engine/mcp-client.mjs")],
    outdir: join(root, "tools/dev-engine/dist"),
    outExtension: { ".js": ".mjs" },
    banner: REQUIRE,
  });
}

function readManual() {
  const folder = join(root, "docs/manual");
  const pages = readdirSync(folder).filter((name) => name.endsWith(".md"));
  return Object.fromEntries(pages.map((name) => [name, readFileSync(join(folder, name), "utf8")]));
}

/**
 * Removes old files at the end, so that a program that is just starting still finds the pieces of the previous build.
 */
function removeOthers(folder, kept) {
  for (const name of readdirSync(folder)) {
    if (!kept.includes(name)) rmSync(join(folder, name), { recursive: true });
  }
}

/** Links the program to the place where npm puts those of installed packages. */
function linkProgram() {
  const program = join(out, "tidewell-server.js");
  chmodSync(program, 0o755);
  const bin = join(root, "node_modules/.bin");
  mkdirSync(bin, { recursive: true });
  const link = join(bin, "tidewell-server");
  rmSync(link, { force: true });
  symlinkSync("../../dist/tidewell-server.js", link);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await build();
