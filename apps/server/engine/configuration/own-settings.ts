// The person's own settings of the engine, which hold in every folder. What a folder brings is none of them.
import { readFileSync } from "node:fs";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { globalOpencodeConfigFiles } from "@tidewell/paths";

/** Of their files, of the server's, and of the environment. The later ones win. */
export function readOwnEngineSettings(): JsonRecord[] {
  const { OPENCODE_CONFIG: file = "", OPENCODE_CONFIG_CONTENT: text = "" } = process.env;
  return [...[...globalOpencodeConfigFiles(), file].map(readText), text].map((settings) =>
    ensurePlainObject(parseJsonc(settings).value),
  );
}

/** A missing file reads as empty. */
function readText(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return "";
  }
}
