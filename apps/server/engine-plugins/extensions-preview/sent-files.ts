// Has the person decide about files that the agent wants to send away. If it has to ask before reading a file, it has
// to ask before sending it, too.
import { dirname, relative, resolve } from "node:path";
import { canonicalPath, liesWithin } from "@tidewell/base/contain.ts";
import { asStored } from "@tidewell/base/stored-name.ts";
import { type JsonRecord, nonBlank, textsIn } from "@tidewell/base/values.ts";
import { fromHome } from "@tidewell/paths";
import { winningRule } from "../../workspace/permissions/effective-permissions.ts";
import { bansOnFiles, refuseForbidden } from "../ground-rules/forbidden-files.ts";
import { askForFolders } from "../person-files/file-changes.ts";
import type { EngineContext, ToolCall } from "../plugin-host.ts";
import { agentAtWork, rulesOfCall } from "../rules-of-call.ts";

/**
 * Asks about the files in an action's arguments. Returns the arguments with the files' real paths, as a link could lead
 * to another file by the time of the action.
 */
export async function askForFiles(args: JsonRecord, call: ToolCall, directory: string): Promise<JsonRecord> {
  const sent = await withRealPaths(args, directory);
  const files = filesIn(sent);
  if (files.length === 0) return args;
  refuseForbidden("read", files, { directory, worktree: call.root }, call.agent);
  await askForFolders(call, directory, new Map(files.map((file) => [dirname(file), file])));
  const patterns = files.map((file) => relative(call.root, file));
  await call.ask({ permission: "read", patterns, always: patterns, metadata: { isSending: true } });
  return sent;
}

/**
 * Works like `askForFiles` where nobody can be asked. Returns undefined unless the agent may read all these files
 * without a question.
 */
export async function ifReadableUnasked(
  args: JsonRecord,
  sessionId: string,
  engine: EngineContext,
): Promise<JsonRecord | undefined> {
  const { directory, worktree } = engine;
  const agent = await agentAtWork(engine, sessionId);
  const rules = await rulesOfCall(engine, agent, sessionId);
  const isAllowed = (permission: string, pattern: string) =>
    winningRule(rules, permission, pattern)?.action === "allow";
  const homes = worktree === "/" ? [directory] : [directory, worktree];
  const sent = await withRealPaths(args, directory);
  const banOn = bansOnFiles("read", engine, agent);
  const areFree = filesIn(sent).every(
    (file) =>
      !banOn(file) &&
      isAllowed("read", relative(worktree, file)) &&
      (homes.some((home) => liesWithin(home, file)) || isAllowed("external_directory", `${dirname(file)}/*`)),
  );
  return areFree ? sent : undefined;
}

/** Returns the files to send. All actions name them in these two arguments. */
const filesIn = ({ path, paths }: JsonRecord): string[] => textsIn([path, paths].flat());

async function withRealPaths(args: JsonRecord, directory: string): Promise<JsonRecord> {
  const realPath = async (name: unknown) => {
    const given = nonBlank(name);
    return given && canonicalPath(await asStored(resolve(directory, fromHome(given))));
  };
  const { path, paths } = args;
  return {
    ...args,
    ...(path !== undefined && { path: await realPath(path) }),
    ...(Array.isArray(paths) && { paths: await Promise.all(paths.map(realPath)) }),
  };
}
