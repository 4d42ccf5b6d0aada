// Unasked, the engine installs a package into every ".opencode" folder, by the npm settings that it finds there or
// above. They can name a program to be run as git, and an address that gets the engine's variables, keys included.
import { join } from "node:path";
import { errorCode } from "@tidewell/base/errors.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import type { Effect } from "../../platform/model/types.ts";
import { cannotExamine } from "../records/settings-effects.ts";

const FILES = [".npmrc", ".opencode/.npmrc"];
/** The settings that name a program, where packages come from, or further settings. */
const STEERS = /^(?:git|cache|prefix|(?:user|global)config)$|(?:registry|proxy)$/i;
/** npm reads quotes, escapes, comments and variables in a name. */
const PLAIN_NAME = /^[\w@:./-]+$/;

/** Their values are not told: they may hold a credential. */
export async function npmEffects(root: string): Promise<Effect[]> {
  const effects = FILES.map(async (file): Promise<Effect[]> => {
    try {
      const text = await readBoundedRegularTextFile(join(root, file), { maxBytes: MAX_CONFIG_BYTES });
      const names = settingNames(text);
      if (!names.every((name) => PLAIN_NAME.test(name))) return [cannotExamine(file)];
      const steering = names.filter((name) => STEERS.test(name));
      return steering.map((name) => ({
        kind: "runs",
        text: `Installs packages with the "${name}" that ${file} names`,
      }));
    } catch (error) {
      return errorCode(error) === "ENOENT" || errorCode(error) === "ENOTDIR" ? [] : [cannotExamine(file)];
    }
  });
  return (await Promise.all(effects)).flat();
}

function settingNames(text: string): string[] {
  const lines = text.split(/[\r\n]/).filter((line) => !/^\s*(?:[;#]|$)/.test(line));
  return lines.map((line) => (line.split("=", 1)[0] ?? "").trim().replace(/\[\]$/, ""));
}
