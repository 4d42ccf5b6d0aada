// Makes programs for tests in which several processes change the same files.
import { createRequire } from "node:module";
import { join } from "node:path";
import { build } from "esbuild";

/** Builds a program for `node` from a source text that imports from `resolveDir`. */
export async function buildProgram(source: string, resolveDir: string, folder: string): Promise<string> {
  const outfile = join(folder, "program.mjs");
  await build({
    stdin: { contents: source, resolveDir, loader: "ts" },
    bundle: true,
    platform: "node",
    format: "esm",
    outfile,
    // Import native modules by their full path: no package can be found by name from the program's folder.
    plugins: [{ name: "native", setup: (plugin) => void plugin.onResolve({ filter: /^libsql$/ }, native) }],
    logLevel: "error",
  });
  return outfile;
}

function native(): { path: string; external: true } {
  return { path: createRequire(import.meta.url).resolve("libsql"), external: true };
}
