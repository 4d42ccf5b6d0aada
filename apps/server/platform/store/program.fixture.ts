// For tests of what several processes do to the same files.
import { createRequire } from "node:module";
import { join } from "node:path";
import { build } from "esbuild";

/** Makes a program for `node` of a source text that imports from `resolveDir`. */
export async function buildProgram(source: string, resolveDir: string, folder: string): Promise<string> {
  const outfile = join(folder, "program.mjs");
  await build({
    stdin: { contents: source, resolveDir, loader: "ts" },
    bundle: true,
    platform: "node",
    format: "esm",
    outfile,
    // A native module stays outside the bundle, which lies where no package can be found by name.
    plugins: [{ name: "native", setup: (plugin) => void plugin.onResolve({ filter: /^libsql$/ }, native) }],
    logLevel: "error",
  });
  return outfile;
}

function native(): { path: string; external: true } {
  return { path: createRequire(import.meta.url).resolve("libsql"), external: true };
}
