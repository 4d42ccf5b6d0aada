// Bundles the server and the desktop app into dist/ with everything they need but native modules.
import { chmodSync, copyFileSync, cpSync, mkdirSync, readdirSync, rmSync, symlinkSync } from "node:fs";
import { createRequire } from "node:module";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { buildPage } from "../apps/page/build.mjs";

export const root = fileURLToPath(new URL("..", import.meta.url));
const server = join(root, "apps/server");
const desktop = join(root, "apps/desktop");
const out = join(root, "dist");
const PLUGINS = "opencode-plugins";
const APP_SCRIPTS = "mcp-app-scripts";
const PAGE_SCRIPTS = "page-scripts";

export async function build() {
  const { build: bundle, stop } = await import("esbuild");
  await buildPage();
  await buildPdfAttachments(bundle);
  // Read as the programs start, so they are there before them.
  cpSync(join(server, "mcp/apps", APP_SCRIPTS), join(out, APP_SCRIPTS), { recursive: true });
  cpSync(join(desktop, PAGE_SCRIPTS), join(out, PAGE_SCRIPTS), { recursive: true });
  const { metafile } = await bundle({
    absWorkingDir: root,
    entryPoints: {
      "tidewell-server": join(server, "main.ts"),
      index: join(server, "index.ts"),
      paths: join(root, "packages/paths/index.ts"),
      "tidewell-desktop": join(desktop, "main.ts"),
      "blank-slate-cleanup": join(desktop, "app/blank-slate-cleanup.ts"),
    },
    outdir: out,
    bundle: true,
    splitting: true,
    // Half the text loads in half the time.
    minifyWhitespace: true,
    minifySyntax: true,
    platform: "node",
    target: "node20",
    format: "esm",
    // jsonc-parser's main file loads its parts in a way that cannot be bundled.
    mainFields: ["module", "main"],
    sourcemap: "linked",
    external: ["libsql"],
    // Dependencies written for CommonJS ask for Node's modules through require.
    banner: {
      js: 'import { createRequire as makeRequire } from "node:module"; const require = makeRequire(import.meta.url);',
    },
    logLevel: "warning",
    metafile: true,
  });
  removeOthers(new Set(Object.keys(metafile.outputs).map((path) => basename(path))));
  cpSync(join(server, "engine/configuration", PLUGINS), join(out, PLUGINS), { recursive: true });
  // Its service would live on beside the server that starts next.
  await stop();
  linkProgram();
}

/** Runs inside the engine, far from this project's modules: one file, with PDFium's WebAssembly beside it. */
async function buildPdfAttachments(bundle) {
  const source = join(root, "packages/pdf-attachments");
  const target = join(out, PLUGINS, "pdf-attachments");
  await bundle({
    absWorkingDir: root,
    entryPoints: [join(source, "index.ts")],
    outdir: target,
    bundle: true,
    minifyWhitespace: true,
    minifySyntax: true,
    platform: "node",
    target: "node20",
    format: "esm",
    logLevel: "warning",
  });
  const wasm = createRequire(join(source, "index.ts")).resolve("@hyzyla/pdfium/pdfium.wasm");
  copyFileSync(wasm, join(target, "pdfium.wasm"));
}

/** Last, so that a program that is just starting still finds the pieces of the build before. */
function removeOthers(built) {
  const kept = new Set([...built, PLUGINS, APP_SCRIPTS, PAGE_SCRIPTS]);
  for (const name of readdirSync(out)) {
    if (!kept.has(name)) rmSync(join(out, name), { recursive: true });
  }
}

/** Puts the program where npm puts those of installed packages. */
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
