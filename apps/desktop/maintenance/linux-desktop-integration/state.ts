// What the app remembers of the person's choices about its launcher.
import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { ensurePlainObject, nonBlank, parseJsonOrNothing, textsIn } from "@tidewell/base/values.ts";
import { readEntryFile } from "./handlers.ts";

export interface IntegrationState {
  version: 1;
  /** Program files for which the person wants no launcher, and isn't asked again. */
  dismissedAppImages: string[];
  /** The program that gets the app's links back when the launcher is removed. */
  previousProtocolHandler: string | null;
}

export async function readState(path: string): Promise<IntegrationState> {
  const value = ensurePlainObject(parseJsonOrNothing((await readEntryFile(path)) ?? ""));
  return {
    version: 1,
    dismissedAppImages: textsIn(value.dismissedAppImages),
    previousProtocolHandler: nonBlank(value.previousProtocolHandler) ?? null,
  };
}

export function writeState(path: string, state: IntegrationState): Promise<void> {
  return writeFileAtomic(path, jsonFileText(state), { mode: 0o644 });
}
