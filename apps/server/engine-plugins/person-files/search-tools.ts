// The agent's tools that look for files and for texts in them. They have the names and arguments of the engine's own,
// which know UTF-8 only, fail for a whole folder because of one other letter, and go on when the turn has ended.
import { stat } from "node:fs/promises";
import { basename, dirname, join, relative, resolve } from "node:path";
import { realTarget } from "@tidewell/base/contain.ts";
import { fromHome } from "@tidewell/paths";
import * as z from "zod";
import { pathAsThere } from "../ground-rules/spelled-paths.ts";
import { defineTool, type EngineContext, type PluginTool, type ToolCall } from "../plugin-host.ts";
import { askForFolders } from "./file-changes.ts";
import { searchLimits } from "./search-limits.ts";
import { bothForms, globs } from "./search-patterns.ts";
import { search } from "./search-program.ts";
import { findText, letters } from "./text-search.ts";

const MOST = 100;
const CUT = "(Results truncated. Consider using a more specific path or pattern.)";
/**
 * Matches a pattern that begins with a place, as "/home/ada/*.csv" or "./src/*.ts". Others hold for the searched
 * folder.
 */
const PATH_AND_NAMES = /^((?:\.\.)?\/[^*?[{]*|\.\.?)(\/.+)$/;

const PATH = z.string().optional().describe("The folder to search. The workspace's if left out");

export function searchTools(engine: EngineContext): Record<string, PluginTool> {
  const folder = engine.directory;
  /** Returns the folder to search, and what to search there. */
  async function placeOf(call: ToolCall, path = "", below = ""): Promise<{ cwd: string; target: string }> {
    const place = await realTarget(await pathAsThere(resolve(folder, path, below)));
    const isFile = (await stat(place)).isFile();
    const cwd = isFile ? dirname(place) : place;
    await askForFolders(call, folder, new Map([[cwd, place]]));
    return { cwd, target: isFile ? basename(place) : "." };
  }

  async function ask(call: ToolCall, permission: string, pattern: string, metadata: object): Promise<void> {
    await call.ask({ permission, patterns: [pattern], always: ["*"], metadata: { pattern, ...metadata } });
  }

  return {
    grep: defineTool({
      description:
        "Searches the texts of files for a regular expression, whatever the files' encoding. Returns paths with the lines that match. Leaves out what the project ignores, and files that you may only read with a question, unless path names one.",
      args: {
        pattern: z.string().describe("The regular expression"),
        path: PATH,
        include: z.string().optional().describe('Only files with such names, as "*.csv" or "*.{ts,tsx}"'),
      },
      async run({ pattern, path, include }, call) {
        const { cwd, target } = await placeOf(call, path);
        const place = join(cwd, target);
        const limits = await searchLimits(engine, call, { permission: "grep", pattern, folder: cwd, place });
        if (limits.isReadingStricter) {
          const patterns = [relative(call.root, place)];
          await call.ask({ permission: "read", patterns, always: ["*"], metadata: {} });
        }
        await ask(call, "grep", pattern, { ...(path && { path }), ...(include && { include }) });
        const matches = await findText(bothForms(pattern), {
          ...{ cwd, target, names: globs(include), signal: call.signal, least: MOST + 1 },
          isLeftOut: (file) => limits.isProtected(file) || limits.isFarther(file),
        });
        const shown = matches.slice(0, MOST);
        const lines = shown.flatMap(({ file, line, text }, at) => [
          ...(file === shown[at - 1]?.file ? [] : ["", `${join(cwd, file)}:`]),
          `  Line ${line}: ${text}`,
        ]);
        const truncated = matches.length > MOST;
        const output = [`Found ${shown.length} matches`, ...lines, ...(truncated ? ["", CUT] : [])].join(
          "\n",
        );
        return {
          title: pattern,
          output: shown.length > 0 ? output : "No files found",
          metadata: { matches: shown.length, truncated },
        };
      },
    }),

    glob: defineTool({
      description:
        'Finds files by their names, as "*.csv" or "src/**/*.ts". Leaves out what the project ignores.',
      args: { pattern: z.string().describe("The pattern of the names"), path: PATH },
      async run({ pattern, path }, call) {
        const [, start, names = pattern] = PATH_AND_NAMES.exec(fromHome(pattern)) ?? [];
        const { cwd } = await placeOf(call, path, start);
        await ask(call, "glob", pattern, { ...(path && { path }) });
        const hidden = /(?:^|\/)\.\w/.test(names) ? ["--hidden"] : [];
        const args = ["--files", "--null", ...hidden, ...globs(names)];
        const limits = await searchLimits(engine, call, {
          permission: "glob",
          pattern,
          folder: cwd,
          place: cwd,
        });
        const isWanted = (file: string) => !limits.isFarther(join(cwd, letters(file)));
        const found = await search({ cwd, args, signal: call.signal, end: "\0", isWanted, most: MOST + 1 });
        const files = found.slice(0, MOST).map((file) => join(cwd, letters(file)));
        const truncated = found.length > MOST;
        return {
          title: relative(call.root, cwd),
          output: [...files.sort(), ...(truncated ? ["", CUT] : [])].join("\n") || "No files found",
          metadata: { count: files.length, truncated },
        };
      },
    }),
  };
}
