// What the agent reads and changes are the person's files, in whatever form their programs have saved them. The engine's
// own tools know UTF-8 only, write over a file in place, and take no notice of what somebody else has saved since.
// Therefore tools of ours take the place of those that change files, and the answers of the one that reads are
// corrected.
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import { asText, ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { globalOpencodeConfigDir } from "@tidewell/paths";
import { noteVersion } from "../../engine/calls/seen-versions.ts";
import { undoInterruptedChanges } from "../../workspace/files/change-in-place.ts";
import { namedFiles } from "../ground-rules/endless-files.ts";
import { giveRealPaths } from "../ground-rules/linked-paths.ts";
import { letToolWriteSchema } from "../ground-rules/settings-as-written.ts";
import type { EngineContext, EnginePlugin } from "../plugin-host.ts";
import { changeTools } from "./change-tools.ts";
import { refuseLargeChange, refuseLinks, refuseOtherEncoding, refuseUnread } from "./engine-tools.ts";
import { binaryRefusalOf, linesShown, showText, withRealLetters } from "./real-letters.ts";
import { searchProgram } from "./search-program.ts";
import { searchTools } from "./search-tools.ts";
import { SeenFiles } from "./seen-files.ts";

type Hooks = Required<
  Pick<EnginePlugin, "tools" | "configure" | "beforeTool" | "afterLocalTool" | "beforeModel">
>;

export function personFiles(engine: EngineContext): Hooks {
  const { directory } = engine;
  const seen = new SeenFiles();
  const changing = changeTools(directory, seen);
  const searching = searchTools(engine);
  const tools = { ...changing, ...searching };
  /** Whether our tools take the place of the engine's that change files. */
  let changesAreOurs = true;
  // An engine may have been ended in the midst of a change, while its server went on.
  void undoInterruptedChanges().catch(() => {});
  return {
    tools,
    configure({ formatter, lsp }) {
      // Only the engine's own tools start formatters and checks of code. Whoever has set those up keeps the engine's.
      changesAreOurs = !formatter && !lsp;
      const leftToEngine = [
        ...(changesAreOurs ? [] : Object.keys(changing)),
        ...(searchProgram() ? [] : Object.keys(searching)),
      ];
      return Object.keys(tools).filter(
        (name) => leftToEngine.includes(name) || hasPersonsTool(name, directory),
      );
    },
    async beforeTool(tool, args, sessionID) {
      if (changesAreOurs || !Object.hasOwn(changing, tool)) return;
      await refuseLinks(tool, args, directory);
      await refuseUnread(tool, args, directory, (path) => seen.requireKnown(sessionID, path));
      await refuseLargeChange(tool, args, directory);
      await refuseOtherEncoding(tool, args, directory);
      letToolWriteSchema(args);
    },
    async afterLocalTool(tool, answer, { sessionID, args }) {
      const path = resolve(directory, asText(args.filePath));
      if (tool === "read") {
        Object.assign(answer, await withRealLetters(answer, path, args));
        answer.metadata = await withNote(answer.metadata, path);
      } else if (Object.hasOwn(changing, tool) && !changesAreOurs) {
        const versions: JsonRecord = {};
        for (const name of namedFiles(tool, args)) {
          const file = resolve(directory, name);
          Object.assign(versions, await seen.noteWritten(sessionID, file, tool === "write"));
        }
        answer.metadata = { ...ensurePlainObject(answer.metadata), seen: versions };
      }
    },
    async beforeModel(messages) {
      const parts = messages.at(-1)?.parts ?? [];
      for (const [index, part] of parts.entries()) {
        const corrected = await withRefusedText(part, directory);
        if (!corrected) continue;
        parts[index] = corrected;
        await engine.replaceStored(corrected).catch(() => {});
      }
      seen.take(messages);
    },
  };
}

/**
 * Returns a reading step with the file's text, if the engine has refused to read the file because it took it for a
 * program. Returns undefined for any other part.
 */
async function withRefusedText(part: JsonRecord, directory: string): Promise<JsonRecord | undefined> {
  const { status, error, input, time } = ensurePlainObject(part.state);
  if (part.tool !== "read" || status !== "error") return undefined;
  // Other failures may be about a drive that doesn't answer, where another look would hold up the turn.
  if (!asText(error).startsWith(binaryRefusalOf(""))) return undefined;
  // Take the path from the tool's arguments. The failure's text may name any other path, as it can quote rules and the
  // words of servers.
  const args = { ...ensurePlainObject(input) };
  await giveRealPaths("read", args, directory);
  const named = asText(args.filePath);
  const path = resolve(directory, named);
  // A whole path is quoted as the agent has written it, such as "/home/ada/work/../prices.csv".
  const isTakenForBinary = [path, named].some((one) => error === binaryRefusalOf(one));
  const shown = isTakenForBinary ? await showText(path, { args, isRefused: true }) : undefined;
  if (!shown) return undefined;
  const metadata = await withNote(shown.metadata, path);
  const state = { status: "completed", input, time, title: path, output: shown.output, metadata };
  return { ...part, state };
}

/** Notes with a reading step how much of which version it shows. */
async function withNote(metadata: unknown, path: string): Promise<JsonRecord> {
  const lines = linesShown(metadata);
  return { ...ensurePlainObject(metadata), seen: lines ? await noteVersion(path, lines) : {} };
}

/** Whether the person has written a tool that takes the place of this one. The engine would prefer ours. */
function hasPersonsTool(name: string, directory: string): boolean {
  const places = [globalOpencodeConfigDir(), join(directory, ".opencode")];
  return places.some((place) =>
    ["tool", "tools"].some((folder) =>
      [".ts", ".js"].some((ending) => existsSync(join(place, folder, name + ending))),
    ),
  );
}
