// Makes macOS' install helper write a new version into the app's folder. By default the helper moves whole folders. A
// second move fails now and then, and the old version starts again.
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { errorMessage } from "@tidewell/base/errors.ts";
import type { NativeUpdater } from "../shell/index.ts";
import { SHIP_IT_DEFAULTS_DOMAIN } from "./channels.ts";

const TIMEOUT_MS = 10_000;

/** Turns the setting on. Never throws, as an installation without it may still succeed. */
export async function enableDirectContentsWrite(
  { directWriteOption }: NativeUpdater,
  writeDefaults = runDefaults,
): Promise<void> {
  await writeDefaults(["write", SHIP_IT_DEFAULTS_DOMAIN, directWriteOption, "-bool", "YES"]).catch((error) =>
    console.warn("[updater] defaults write failed", errorMessage(error)),
  );
}

async function runDefaults(args: string[]): Promise<void> {
  await promisify(execFile)("/usr/bin/defaults", args, { timeout: TIMEOUT_MS });
}
