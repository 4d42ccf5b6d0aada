// `package.json` decides the engine's version. All other places that name it must match.
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { OPENCODE_VERSION } from "../apps/server/platform/model/versions.ts";

const read = (path: string) => readFileSync(path, "utf8");
/**
 * Gathers the versions of all optional dependencies whose names start with "opencode-", as each of
 * them could be raised separately by mistake.
 */
const engines = Object.entries<string>(JSON.parse(read("package.json")).optionalDependencies)
  .filter(([name]) => name.startsWith("opencode-"))
  .map(([, version]) => version);

test.each([
  ["the server", OPENCODE_VERSION],
  ["README.md", read("README.md")],
  ["docs/packaging.md", read("docs/packaging.md")],
  ["docs/manual/your-data.md", read("docs/manual/your-data.md")],
])("%s names the engine that is installed", (_place, text) => {
  // All must agree before the first can stand for them. An empty list fails here too, with a size
  // of 0.
  expect(new Set(engines).size).toBe(1);
  expect(text).toContain(engines[0]);
});
