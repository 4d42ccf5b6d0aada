// Tells the server which files for the engine the agent writes, so that the person isn't asked about their own agent's
// work. Only what its writing tools name counts. What a command leaves behind may come from a stranger's archive.
import { resolve } from "node:path";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { engineFileAt } from "../../workspace/trust/engine-places.ts";
import { rememberFiles } from "../../workspace/trust/own-work.ts";
import { askServer, hasApp } from "../local-service.ts";
import { namedFiles } from "./endless-files.ts";

const WRITING = new Set(["write", "edit", "apply_patch"]);
const ANSWER_MS = 4000;

/** The agent makes several calls at the same time. The server must hear of the last version last. */
const reports = new KeyedChain();

/**
 * Remembers the files that a tool is about to write. Returns a function for afterwards, which tells the server of them.
 */
export async function beforeWriting(
  tool: string,
  args: JsonRecord,
  directory: string,
): Promise<(() => Promise<void>) | undefined> {
  // Only the app asks about files.
  if (!WRITING.has(tool) || !hasApp()) return undefined;
  const files = namedFiles(tool, args).flatMap((name) => engineFileAt(resolve(directory, name)) ?? []);
  if (files.length === 0) return undefined;
  const changesSince = await rememberFiles(async () => files);
  const report = async () => {
    const changes = await changesSince();
    if (changes.length === 0) return;
    await askServer("/experimental/own-files", { body: { directory, changes }, ms: ANSWER_MS });
  };
  return () => reports.run(directory, report);
}
