// The agent's tools that look for files and for texts in them. They have the names and arguments of the engine's own,
// which know UTF-8 only, fail for a whole folder if one file has a letter in another encoding, and go on searching when
// the turn has ended.
import { stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, relative, resolve } from "node:path";
import { canonicalPath, liesWithin, realTarget } from "@tidewell/base/contain.ts";
import { asStored } from "@tidewell/base/stored-name.ts";
import { fromHome } from "@tidewell/paths";
import * as z from "zod";
import { requireAnswer, silentDrivesIn } from "../ground-rules/silent-drives.ts";
import { defineTool, type EngineContext, type PluginTool, type ToolCall } from "../plugin-host.ts";
import { askForFolders } from "./file-changes.ts";
import { searchLimits } from "./search-limits.ts";
import { bothForms, globs } from "./search-patterns.ts";
import { search } from "./search-program.ts";
import { findText, letters } from "./text-search.ts";

const MAX_RESULTS = 100;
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
    const named = resolve(folder, fromHome(path), below);
    await requireAnswer(named);
    const place = await realTarget(await asStored(named));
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
        const passedOver = await placesPassedOver(place);
        const names = [...globs(include), ...passedOver.globs];
        const matches = await findText(bothForms(pattern), {
          ...{ cwd, target, names, signal: call.signal, least: MAX_RESULTS + 1 },
          isLeftOut: (file) => limits.isProtected(file) || limits.isFarther(file),
        });
        const shown = matches.slice(0, MAX_RESULTS);
        const lines = shown.flatMap(({ file, line, text }, at) => [
          ...(file === shown[at - 1]?.file ? [] : ["", `${join(cwd, file)}:`]),
          `  Line ${line}: ${text}`,
        ]);
        const truncated = matches.length > MAX_RESULTS;
        const output = [`Found ${shown.length} matches`, ...lines, ...(truncated ? ["", CUT] : [])].join(
          "\n",
        );
        return {
          title: pattern,
          output: (shown.length > 0 ? output : "No files found") + passedOver.note,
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
        const passedOver = await placesPassedOver(cwd);
        const hidden = namesHidden(names) ? ["--hidden"] : [];
        const args = ["--files", "--null", ...hidden, ...globs(names), ...passedOver.globs];
        const limits = await searchLimits(engine, call, {
          permission: "glob",
          pattern,
          folder: cwd,
          place: cwd,
        });
        const isWanted = (file: string) => !limits.isFarther(join(cwd, letters(file)));
        const found = await search({
          cwd,
          args,
          signal: call.signal,
          end: "\0",
          isWanted,
          most: MAX_RESULTS + 1,
        });
        const files = found.slice(0, MAX_RESULTS).map((file) => join(cwd, letters(file)));
        const truncated = found.length > MAX_RESULTS;
        const output = [...files.sort(), ...(truncated ? ["", CUT] : [])].join("\n") || "No files found";
        return {
          title: relative(call.root, cwd),
          output: output + passedOver.note,
          metadata: { count: files.length, truncated },
        };
      },
    }),
  };
}

/** Whether the pattern names a hidden file, even as one of several, as in "{package.json,.npmrc}". */
const namesHidden = (pattern: string) => /(?:^|\/)(?:\{(?:[^}]*,)?)?\.[^./]/.test(pattern);

interface PassedOver {
  /** Arguments that must stand behind all others, as the last one that fits wins. */
  globs: string[];
  /** Tells the agent what was left out, and how it gets there. */
  note: string;
}

async function placesPassedOver(searched: string): Promise<PassedOver> {
  const drives = await silentDrivesIn(searched);
  const places = drives.map(literally);
  const notes = drives.length > 0 ? [`Left out, as the drive doesn't answer: ${drives.join(", ")}`] : [];
  const home = await canonicalPath(homedir());
  if (liesWithin(searched, home)) {
    // Leave out the hidden entries of the home folder itself, and Ubuntu's "snap": programs keep mails, passwords and
    // settings there. People who open their whole home mean their documents, and the model's provider gets what is
    // found. So no pattern leads there, only the name of the place.
    places.push(join(literally(home), "{.*,snap}"));
    notes.push(
      `Left out: what is hidden right in ${home}, and its folder snap. If the user means something there, read it, or give it as path`,
    );
  }
  return {
    globs: places.map((place) => `--glob=!/${relative(literally(searched), place)}`),
    note: notes.map((note) => `\n\n(${note})`).join(""),
  };
}

const literally = (path: string) => path.replace(/[*?[\]{}\\]/g, "\\$&");
