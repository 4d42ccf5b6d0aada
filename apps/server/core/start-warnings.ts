// Warns about settings that a server accepts, but that may surprise.
import { stat } from "node:fs/promises";
import { envText } from "@tidewell/base/env.ts";
import type { ServerConfig } from "../platform/model/types.ts";

const LEAST_TOKEN_LENGTH = 16;
/**
 * Matches whatever lies outside the range from space to tilde, so control characters count too.
 */
const NOT_ASCII = /[^\x20-\x7e]/;

/**
 * Returns the warnings as text and leaves their output to the caller. One token can cause two:
 * "clé" is both too short and not ASCII.
 */
export async function startWarnings(config: ServerConfig): Promise<string[]> {
  const { token, tokenSource, hostToken, hostTokenSource } = config;
  const tokens = [
    { name: "client token", text: token, source: tokenSource },
    { name: "host token", text: hostToken, source: hostTokenSource },
  ];
  // Only tokens that somebody chose are judged; generated ones are skipped, whatever their text.
  const given = tokens.filter(({ source }) => source !== "generated");
  const warnings = [
    ...given
      .filter(({ text }) => text.length < LEAST_TOKEN_LENGTH)
      .map(({ name }) => `The ${name} has fewer than ${LEAST_TOKEN_LENGTH} characters and can be guessed.`),
    // Clients encode such characters in a header in different ways.
    ...given
      .filter(({ text }) => NOT_ASCII.test(text))
      .map(
        ({ name }) => `The ${name} holds other characters than ASCII; most clients will be refused with it.`,
      ),
  ];
  const webRoot = envText("TIDEWELL_WEB_ROOT");
  if (webRoot && !(await isFolder(webRoot))) {
    warnings.push(`There is no web interface: TIDEWELL_WEB_ROOT names ${webRoot}, which is no folder.`);
  }
  return warnings;
}

/**
 * A path that can't be examined counts as no folder, so a failing `stat` leads to a warning and
 * does not stop the start.
 */
async function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
}
