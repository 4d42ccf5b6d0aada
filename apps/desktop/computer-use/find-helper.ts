// Where the Computer Use helper lies.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { envText } from "@tidewell/base/env.ts";
import type { Installation } from "../app/installation.ts";

const APP_BUNDLE = "TideWell Computer Use.app";
const EXECUTABLE = "ComputerUse";
/**
 * The first one that exists wins, so a release build goes before a debug build.
 */
const DEVELOPMENT_BUILDS = ["release", "arm64-apple-macosx/release", "debug", "arm64-apple-macosx/debug"];

export function resolveComputerUseExecutable(
  { rootPath, isPackaged }: Pick<Installation, "rootPath" | "isPackaged">,
  env: NodeJS.ProcessEnv,
): string | undefined {
  const named = envText("TIDEWELL_COMPUTER_USE_BINARY", env);
  // A named file that doesn't exist is no error: the search goes on with the bundles.
  if (named && existsSync(named)) return named;
  const desktopFolder = isPackaged ? rootPath : join(rootPath, "apps/desktop");
  const bundle = [
    envText("TIDEWELL_COMPUTER_USE_APP", env),
    join(rootPath, "helpers", APP_BUNDLE),
    join(desktopFolder, "resources/helpers", APP_BUNDLE),
  ].find((path) => path && existsSync(path));
  // Only the first bundle that exists is looked into. If it lacks the executable, the other
  // bundles are not tried.
  const inBundle = bundle && join(bundle, "Contents/MacOS", EXECUTABLE);
  if (inBundle && existsSync(inBundle)) return inBundle;
  // A packaged app stops here; only a source checkout looks among its own builds.
  if (isPackaged) return undefined;
  const builds = join(rootPath, "packages/computer-use/native/.build");
  return DEVELOPMENT_BUILDS.map((folder) => join(builds, folder, EXECUTABLE)).find((path) =>
    existsSync(path),
  );
}
