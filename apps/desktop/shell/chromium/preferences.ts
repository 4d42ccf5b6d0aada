// Settings that Chromium reads from the file of its profile alone, and not from its command line.
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { readTextAtOnce } from "@tidewell/base/own-files.ts";
import { ensurePlainObject, parseJsonOrNothing } from "@tidewell/base/values.ts";

/** Value of `net.network_prediction_options`: no connection ahead of a request. */
const NEVER = 2;

/**
 * Turns off connections ahead of requests. Through such a connection, a page could tell any host something, past its
 * content policy. Must be called before Chromium starts.
 */
export function forbidConnectionsAhead(dataDir: string): void {
  const path = join(dataDir, "Default/Preferences");
  const preferences = ensurePlainObject(parseJsonOrNothing(readTextAtOnce(path)));
  const net = ensurePlainObject(preferences.net);
  if (net.network_prediction_options === NEVER) return;
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const next = { ...preferences, net: { ...net, network_prediction_options: NEVER } };
  writeFileSync(path, JSON.stringify(next), { mode: 0o600 });
}
