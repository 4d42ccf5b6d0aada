// Removes what npm has added to the environment of a program that it starts. The agent and the terminal inherit that,
// but work in other folders: npm would write lock files there as this folder's `.npmrc` wants them, and programs of
// this folder would run in place of the person's own.
import { existsSync, readFileSync } from "node:fs";
import { delimiter, dirname } from "node:path";

/** The last folder that npm puts before the person's own search path. */
const LAST_OF_NPM = /[/\\]node-gyp-bin$/;

/** The folder in which Debian's npm installs programs for all users. Any other npm uses the folder of its Node. */
const PREFIX_OF_DEBIAN = "/usr/local";

export function leaveNpm() {
  const { env } = process;
  if (!env.npm_lifecycle_event) return;
  // The file may be missing, as hidden files are easily left out of a copy.
  const file = new URL("../.npmrc", import.meta.url);
  const settings = existsSync(file) ? readFileSync(file, "utf8") : "";
  for (const [, name] of settings.matchAll(/^([\w-]+)=/gm))
    delete env[`npm_config_${name.replaceAll("-", "_")}`];
  // Remove the variable if it names only the usual folder: npm finds that one anyway, while `nvm use` refuses to change
  // to another Node as long as the variable is set. If it names another folder, the person has chosen that.
  const usual = [PREFIX_OF_DEBIAN, dirname(dirname(env.npm_node_execpath ?? ""))];
  if (usual.includes(env.npm_config_prefix ?? "")) delete env.npm_config_prefix;
  const folders = env.PATH?.split(delimiter) ?? [];
  env.PATH = folders.slice(folders.findLastIndex((folder) => LAST_OF_NPM.test(folder)) + 1).join(delimiter);
}
