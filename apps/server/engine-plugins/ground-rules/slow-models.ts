// Gives models on this computer and in its network the time to begin an answer. Without a strong graphics card, one
// reads the agent's instructions for many minutes; the engine would give it up after five, and ask it anew.
import { asText, ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";

const LONGEST_MS = 1_800_000;

export function waitForSlowModels({ provider }: JsonRecord): void {
  for (const entry of Object.values(ensurePlainObject(provider))) {
    if (!isRecord(entry)) continue;
    const options = ensurePlainObject(entry.options);
    // A provider on the internet is reached over https.
    if (!/^http:/i.test(asText(options.baseURL) || asText(entry.api))) continue;
    entry.options = { headerTimeout: LONGEST_MS, chunkTimeout: LONGEST_MS, ...options };
  }
}
