// Bundles the page into dist/: one document, one script and one style sheet, with relative addresses. The terminal is
// as large as all the rest, so it is a script of its own that loads when a terminal is opened.
import { createHash } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const folder = fileURLToPath(new URL(".", import.meta.url));

export async function buildPage(bundle) {
  const out = join(folder, "dist");
  mkdirSync(out, { recursive: true });
  await bundle({
    absWorkingDir: folder,
    entryPoints: {
      page: "src/main.tsx",
      terminal: "src/terminal/emulator.ts",
      style: "src/styles/index.css",
    },
    outdir: out,
    bundle: true,
    minify: true,
    platform: "browser",
    target: "chrome120",
    // Not a module: browsers don't load those from a file.
    format: "iife",
    jsx: "automatic",
    jsxImportSource: "preact",
    logLevel: "warning",
  });
  const build = createHash("sha256")
    .update(readFileSync(join(out, "page.js")))
    .digest("hex");
  const page = readFileSync(join(folder, "src/index.html"), "utf8");
  writeFileSync(join(out, "index.html"), page.replace("<html", `<html data-build="${build}"`));
}
