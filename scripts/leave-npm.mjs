// npm prepares a program for this folder. The agent and the terminal work in others: there, npm would write lock files as
// this folder's `.npmrc` wants them, and the programs of this folder would stand in for the person's.
import { existsSync, readFileSync } from "node:fs";
import { delimiter, dirname } from "node:path";

/** The last folder that npm puts before the person's own search path. */
const LAST_OF_NPM = /[/\\]node-gyp-bin$/;

/** Where Debian's npm puts programs for all users. Any other takes the place of its Node. */
const PREFIX_OF_DEBIAN = "/usr/local";

export function leaveNpm() {
  const { env } = process;
  if (!env.npm_lifecycle_event) return;
  // Hidden files are easily left out of a copy.
  const file = new URL("../.npmrc", import.meta.url);
  const settings = existsSync(file) ? readFileSync(file, "utf8") : "";
  for (const [, name] of settings.matchAll(/^([\w-]+)=/gm))
    delete env[`npm_config_${name.replaceAll("-", "_")}`];
  // With this place, `nvm use` refuses to take another Node. Every npm finds its usual place without it; only another one
  // must be the person's wish.
  const usual = [PREFIX_OF_DEBIAN, dirname(dirname(env.npm_node_execpath ?? ""))];
  if (usual.includes(env.npm_config_prefix ?? "")) delete env.npm_config_prefix;
  const folders = env.PATH?.split(delimiter) ?? [];
  env.PATH = folders.slice(folders.findLastIndex((folder) => LAST_OF_NPM.test(folder)) + 1).join(delimiter);
}
