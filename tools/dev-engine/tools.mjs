// The tools that a model can call: a few of the engine's own, those of plugins, and those of MCP entries.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join, relative, resolve } from "node:path";
import { isWithheld } from "./rules.mjs";

/** The engine's own tools. Each gets the call and its input, and returns `{title, output, metadata}`. */
const OWN_TOOLS = {
  async question({ instance, sessionID, tool }, { questions }) {
    const answers = await instance.requests.raise("question", { sessionID, questions, tool }).answered;
    const told = questions.map(
      ({ question }, index) => `"${question}"="${answers[index]?.join(", ") || "Unanswered"}"`,
    );
    const output = `User has answered your questions: ${told.join(", ")}.`;
    return { title: `Asked ${questions.length} question`, output, metadata: { answers } };
  },

  async bash({ turn, instance, sessionID, tool, permit }, { command }) {
    const patterns = command.split(/\s*(?:&&|\|\|?|;|\n)\s*/).filter(Boolean);
    const always = [...new Set(patterns.map((simple) => `${simple.split(" ")[0]} *`))];
    await permit(turn.profile.runPermission, patterns, always, { command });
    const shell = { env: {} };
    await instance.plugins.trigger("shell.env", { cwd: instance.directory, sessionID, ...tool }, shell);
    const { output, exit } = await runCommand(command, instance.directory, shell.env, turn.signal);
    return { title: command, output: output || "(no output)", metadata: { output, exit } };
  },

  async read(call, { filePath }) {
    const { path, pattern } = await locate(call, filePath);
    await call.permit("read", [pattern], ["*"], {});
    const output = readFileSync(path, "utf8");
    if (output.includes("\0")) throw new Error(`Cannot read binary file: ${path}`);
    const totalLines = output.replace(/\n$/, "").split("\n").length;
    const display = { type: "file", path, text: output, lineStart: 1, lineEnd: totalLines, totalLines };
    return { title: pattern, output, metadata: { display } };
  },

  /** Never finds anything. The tool exists for its permission request, which has an argument that may be left out. */
  async glob({ permit }, { pattern, path }) {
    await permit("glob", [pattern], ["*"], { pattern, path });
    return { title: pattern, output: "No files found", metadata: { count: 0 } };
  },

  async write(call, { filePath, content }) {
    const { path: filepath, pattern } = await locate(call, filePath);
    const exists = existsSync(filepath);
    const diff = diffOf(filepath, exists ? readFileSync(filepath, "utf8") : "", content);
    await call.permit("edit", [pattern], ["*"], { filepath, diff });
    mkdirSync(dirname(filepath), { recursive: true });
    writeFileSync(filepath, content);
    return { title: pattern, output: "Wrote file successfully.", metadata: { filepath, exists } };
  },

  /** Imitates delegated work. The prompt is the duration in milliseconds. */
  async task({ turn }, { description, prompt }) {
    await turn.stayBusy(Number.parseInt(prompt, 10));
    return { title: description, output: "The task is done.", metadata: {} };
  },
};

/** Returns the tools as the engine lists them, without those of MCP entries. */
export async function toolIds({ plugins }) {
  return [...new Set([...Object.keys(OWN_TOOLS), ...(await plugins.tools()).keys()])];
}

export async function offeredTools({ instance, profile }, agent) {
  const [ids] = await Promise.all([toolIds(instance), instance.mcp.connect()]);
  return [...ids, ...instance.mcp.toolIds()].filter((id) => !isDenied(profile.rules(agent), id));
}

const isDenied = (rules, id) => isWithheld(rules, id === "write" ? "edit" : id);

/** Runs a tool, and returns the fields for the part's state. The plugins see the call before and after. */
export async function runTool(turn, { tool: name, sessionID, messageID, callID, state }, rules) {
  const { instance } = turn;
  const tool = { messageID, callID };
  const permit = (permission, patterns, always, metadata) =>
    instance.requests.permit(rules, { sessionID, permission, patterns, metadata, always, tool });
  const run = isDenied(rules, name) ? undefined : await findTool(instance, name);
  if (!run) return unavailable(name);

  const seen = { tool: name, sessionID, callID };
  await instance.plugins.trigger("tool.execute.before", seen, { args: state.input });
  const result = await run({ turn, instance, sessionID, tool, permit }, state.input);
  await instance.plugins.trigger("tool.execute.after", { ...seen, args: state.input }, result);
  // Of an MCP server's result, only the text is kept, and `metadata` that a plugin has added.
  const { title = "", output = textOf(result), metadata } = result;
  return { title, output, metadata: { ...metadata, truncated: false } };
}

function unavailable(name) {
  const error = `Model tried to call unavailable tool '${name}'.`;
  return { title: "Invalid Tool", output: `The arguments provided to the tool are invalid: ${error}` };
}

async function findTool(instance, name) {
  // A plugin's tool takes the place of the engine's own.
  const ofPlugin = (await instance.plugins.tools()).get(name);
  if (ofPlugin) return (call, input) => runPluginTool(ofPlugin, call, input);
  if (Object.hasOwn(OWN_TOOLS, name)) return OWN_TOOLS[name];
  if (instance.mcp.toolIds().includes(name)) return (call, input) => runMcpTool(name, call, input);
}

/** Runs a plugin's tool, which asks for permission by itself, if at all. */
async function runPluginTool({ execute }, { turn, instance, sessionID, tool, permit }, input) {
  const { directory, worktree } = instance;
  const ask = ({ permission, patterns, always, metadata }) => permit(permission, patterns, always, metadata);
  const scene = { directory, worktree, messages: turn.earlierMessages(), abort: turn.signal, ask };
  const result = await execute(input, { sessionID, agent: turn.agent, ...tool, ...scene });
  return { title: "", metadata: {}, ...(typeof result === "string" ? { output: result } : result) };
}

async function runMcpTool(name, { turn, instance, permit }, input) {
  await permit(name, ["*"], ["*"], {});
  const result = await instance.mcp.call(name, input, turn.signal);
  if (result.isError) throw new Error(textOf(result));
  return result;
}

const textOf = ({ content = [] }) => content.flatMap(({ text }) => text ?? []).join("\n\n");

/**
 * Resolves a path, and asks for permission if it lies outside the folder. Rules see the path from the repository's top,
 * or else from "/".
 */
async function locate({ instance: { directory, worktree }, permit }, filePath) {
  const path = resolve(directory, filePath);
  const isInside = (folder) => folder !== "/" && path.startsWith(`${folder}/`);
  if (!isInside(directory) && !isInside(worktree)) {
    const all = [join(dirname(path), "*")];
    await permit("external_directory", all, all, { filepath: path, parentDir: dirname(path) });
  }
  return { path, pattern: relative(worktree, path) };
}

const UNCHANGED_LINES = 4;

/** Returns a diff with one hunk, from the first changed line to the last one, with a few lines around them. */
function diffOf(path, before, after) {
  const [old, added] = [before, after].map((text) => (text ? text.replace(/\n$/, "").split("\n") : []));
  const shorter = Math.min(old.length, added.length);
  let above = 0;
  while (above < shorter && old[above] === added[above]) above++;
  let below = 0;
  while (below < shorter - above && old.at(-1 - below) === added.at(-1 - below)) below++;
  const first = Math.max(0, above - UNCHANGED_LINES);
  const rest = Math.max(0, below - UNCHANGED_LINES);
  const range = ({ length }) => `${length ? first + 1 : 0},${length - rest - first}`;
  const changed = (lines, sign) => lines.slice(above, lines.length - below).map((line) => sign + line);
  const kept = (from, to) => old.slice(from, to).map((line) => ` ${line}`);
  return [
    ...[`Index: ${path}`, "=".repeat(67), `--- ${path}`, `+++ ${path}`],
    `@@ -${range(old)} +${range(added)} @@`,
    ...[...kept(first, above), ...changed(old, "-"), ...changed(added, "+")],
    ...[...kept(old.length - below, old.length - rest), ""],
  ].join("\n");
}

/** Runs a command in a process group of its own, which a stop ends as a whole. */
async function runCommand(command, cwd, added, signal) {
  signal.throwIfAborted();
  const env = { ...process.env, ...added };
  const child = spawn(command, { shell: true, detached: true, cwd, env, stdio: ["ignore", "pipe", "pipe"] });
  let output = "";
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding("utf8").on("data", (text) => {
      output += text;
    });
  }
  const end = () => {
    try {
      process.kill(-Number(child.pid), "SIGKILL");
    } catch {
      // The command has ended meanwhile.
    }
  };
  signal.addEventListener("abort", end);
  const [exit] = await once(child, "close").finally(() => signal.removeEventListener("abort", end));
  return { output, exit };
}
