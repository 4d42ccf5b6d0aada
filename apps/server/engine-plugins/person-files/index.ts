// What the agent reads and changes are the person's files, in whatever form their programs have saved them. The engine's
// own tools know UTF-8 only, write over a file in place, and take no notice of what somebody else has saved since.
// Therefore tools of ours take the place of those that change files, and the answers of the one that reads are
// corrected.
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import { asText, ensurePlainObject } from "@tidewell/base/values.ts";
import { globalOpencodeConfigDir } from "@tidewell/paths";
import { letToolWriteSchema } from "../ground-rules/settings-as-written.ts";
import type { EngineContext, EnginePlugin } from "../plugin-host.ts";
import { changeTools } from "./change-tools.ts";
import { refuseLargeChange, refuseOtherEncoding } from "./engine-tools.ts";
import { refusedFile, showText, withRealLetters } from "./real-letters.ts";
import { SeenFiles } from "./seen-files.ts";

type Hooks = Required<
  Pick<EnginePlugin, "tools" | "configure" | "beforeTool" | "afterOwnTool" | "beforeModel">
>;

export function personFiles(engine: EngineContext): Hooks {
  const { directory } = engine;
  const seen = new SeenFiles();
  const tools = changeTools(directory, seen);
  let isInUse = true;
  return {
    tools,
    configure({ formatter, lsp }) {
      // Only the engine's own tools start formatters and checks of code. Whoever has set those up keeps these tools.
      isInUse = !formatter && !lsp;
      return Object.keys(tools).filter((name) => !isInUse || hasOwnTool(name, directory));
    },
    async beforeTool(tool, args) {
      if (isInUse || !Object.hasOwn(tools, tool)) return;
      await refuseLargeChange(tool, args, directory);
      await refuseOtherEncoding(tool, args, directory);
      letToolWriteSchema(args);
    },
    async afterOwnTool(tool, answer, { sessionID, args }) {
      if (tool !== "read") return;
      const path = resolve(directory, asText(args.filePath));
      const versions = await seen.note(sessionID, path);
      Object.assign(answer, await withRealLetters(answer, path, args));
      answer.metadata = { ...ensurePlainObject(answer.metadata), seen: versions };
    },
    async beforeModel(messages) {
      const parts = messages.at(-1)?.parts ?? [];
      for (const [index, part] of parts.entries()) {
        const { status, error, input, time } = ensurePlainObject(part.state);
        const path = status === "error" ? refusedFile(error) : undefined;
        const shown = path && (await showText(path, ensurePlainObject(input)));
        if (!shown) continue;
        const metadata = { ...shown.metadata, seen: await seen.note(asText(part.sessionID), path) };
        const state = { status: "completed", input, time, title: path, output: shown.output, metadata };
        parts[index] = { ...part, state };
        await engine.replaceStored(parts[index]).catch(() => {});
      }
    },
  };
}

/** Whether the person has written a tool that takes the place of this one. The engine would prefer ours. */
function hasOwnTool(name: string, directory: string): boolean {
  const places = [globalOpencodeConfigDir(), join(directory, ".opencode")];
  return places.some((place) =>
    ["tool", "tools"].some((folder) =>
      [".ts", ".js"].some((ending) => existsSync(join(place, folder, name + ending))),
    ),
  );
}
