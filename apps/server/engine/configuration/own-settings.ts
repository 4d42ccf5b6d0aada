// Reads the person's own settings of the engine, which hold in every folder. Settings that a folder brings are not
// among them.
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { readTextAtOnce } from "@tidewell/base/own-files.ts";
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { globalOpencodeConfigFiles } from "@tidewell/paths";

/** Returns the settings of the person's files, of the server's file, and of the environment. Later ones win. */
export function readOwnEngineSettings(): JsonRecord[] {
  const { OPENCODE_CONFIG: file = "", OPENCODE_CONFIG_CONTENT: text = "" } = process.env;
  return [...[...globalOpencodeConfigFiles(), file].map(readTextAtOnce), text].map((settings) =>
    ensurePlainObject(parseJsonc(settings).value),
  );
}
