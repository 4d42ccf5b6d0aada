// Finds the programs among the dependencies: the engine, and `rg`, with which the engine searches.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const modules = fileURLToPath(new URL("../node_modules", import.meta.url));
const ENGINE_PACKAGES = { x64: "opencode-linux-x64-baseline", arm64: "opencode-linux-arm64" };

/**
 * Returns undefined on systems without an installed engine, and on those without the loader of glibc, which it needs.
 */
export function pinnedEngine() {
  const hasGlibc = ["/lib64/ld-linux-x86-64.so.2", "/lib/ld-linux-aarch64.so.1"].some(existsSync);
  return hasGlibc ? installed(`${ENGINE_PACKAGES[process.arch]}/bin/opencode`) : undefined;
}

export function pinnedSearchProgram() {
  return installed(`@vscode/ripgrep-linux-${process.arch}/bin/rg`);
}

function installed(file) {
  const path = join(modules, file);
  return existsSync(path) ? path : undefined;
}
