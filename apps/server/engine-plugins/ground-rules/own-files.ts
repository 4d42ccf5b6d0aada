// Tells the server which files for the engine the agent makes, so that the person isn't asked about their own agent's
// work. What merely comes out of an archive or a download is a stranger's, whoever has unpacked it: only files that the
// agent names itself count.
import { basename, dirname, relative, resolve } from "node:path";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { ENGINE_FILES, ENGINE_FOLDERS, ROOT_TEXTS } from "../../workspace/trust/engine-places.ts";
import { watchFolder } from "../../workspace/trust/own-work.ts";
import { askServer, hasApp } from "../local-service.ts";
import { namedFiles } from "./endless-files.ts";

const NAMES = [...ENGINE_FOLDERS, ...ENGINE_FILES, ...ROOT_TEXTS];
/**
 * Commands that bring files of others. One that names an archive is likely to unpack it; its maker has chosen the
 * archive's name, too.
 */
const BRINGING = /\.(?:7z|bz2|gz|rar|tar|t[bgx]z|xz|zip|zst)\b|\b(?:curl|wget|git (?:clone|pull))\b/i;
const ANSWER_MS = 4000;

/** The agent makes several calls at the same time. The server must hear of the last version last. */
const reports = new KeyedChain();

export async function watchOwnFiles(
  tool: string,
  args: JsonRecord,
  directory: string,
): Promise<(() => Promise<void>) | undefined> {
  // The agent that gets a task makes calls of its own.
  if (tool === "task" || (tool === "bash" && BRINGING.test(asText(args.command)))) return undefined;
  // Only the app asks about files. Most calls name none of these places, and cost nothing here.
  const said = hasApp() ? JSON.stringify(args) : "";
  if (!NAMES.some((name) => said.includes(name))) return undefined;
  const texts = namedFiles(tool, args).filter((name) => ROOT_TEXTS.includes(basename(name)));
  const changesSince = await watchFolder(
    directory,
    texts.map((name) => relative(directory, resolve(directory, name))),
  );
  const report = async () => {
    const changes = (await changesSince()).filter(({ path }) => said.includes(nameOf(path)));
    if (changes.length === 0) return;
    await askServer("/experimental/own-files", { body: { directory, changes }, ms: ANSWER_MS });
  };
  return () => reports.run(directory, report);
}

/** Skills are called by their folder: all of them lie in files of one name. */
function nameOf(path: string): string {
  const name = basename(path);
  return /^SKILL\.md$/i.test(name) ? basename(dirname(path)) : name;
}
