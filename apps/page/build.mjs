// Bundles the page into dist/: one document, one script, one style sheet, with addresses relative to each other; and
// the terminal, which is as large as all else, in a script that loads when it is opened.
import { copyFileSync, mkdirSync } from "node:fs";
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
    // A module script would not load from a file.
    format: "iife",
    jsx: "automatic",
    jsxImportSource: "preact",
    logLevel: "warning",
  });
  copyFileSync(join(folder, "src/index.html"), join(out, "index.html"));
}
