// What the engine does with a prompt: no model, no chance, the same text each time.
import { lstatSync, mkdirSync, readlinkSync, realpathSync, writeFileSync } from "node:fs";
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { newId } from "./store.mjs";

const BANNER = "This is the development engine. No model was called.";
const OWN_TOOLS = ["write", "run", "ask", "task"];
const PIECES = 4;
const PIECE_MS = 25;
const SIGN_OF_LIFE_MS = 500;

/** Ends the turn with `body` as the message's error. Any other error only ends the tool part. */
export class TurnError extends Error {
  constructor(name, body) {
    super(name);
    this.body = { name, ...body };
  }
}

/** Runs the turn's script, says the answer in pieces, and gives its text. */
export async function perform(agent, turn) {
  const { common, instance, text } = turn;
  const model = `${common.model.providerID}/${common.model.modelID}`;
  if (!instance.profile.hasModel(common.model)) {
    throw new TurnError("ProviderModelNotFoundError", { message: `Model not found: ${model}` });
  }
  // Configured entries connect at the first turn, but only a turn that needs them waits for that.
  instance.mcp.connect();
  const [, word, rest = ""] = /^\/(\w+)(?:\s([\s\S]*))?$/.exec(text) ?? [];
  const credential = instance.profile.hasCredential(common.model.providerID) ? "stored" : "none";
  const said = Object.hasOwn(SCRIPTS, String(word))
    ? await SCRIPTS[word](agent, turn, rest)
    : `Model ${model}, credential ${credential}, agent ${common.agent}.\nYou wrote: ${text}`;
  const answer = `${BANNER}\n${said}`;
  await say(agent, turn, answer);
  return answer;
}

export async function toolIds({ profile, mcp }) {
  await mcp.connect();
  return [...OWN_TOOLS, ...profile.pluginTools, ...mcp.toolIds()];
}

/** Prompts that begin with "/" and one of these words. Each gives the text of the answer. */
const SCRIPTS = {
  write(agent, turn, rest) {
    const [file, text] = split(rest);
    const workspace = turn.session.directory;
    return useTool(agent, turn, "write", { file, text }, async (running) => {
      const target = realTarget(resolve(workspace, file));
      const inside = relative(workspace, target);
      const isOutside = inside === ".." || inside.startsWith(`..${sep}`) || isAbsolute(inside);
      if (isOutside) await agent.permit(turn, "external_directory", [target], [join(dirname(target), "*")]);
      await agent.permit(turn, "edit", [isOutside ? target : inside], ["*"]);
      if (realTarget(resolve(workspace, file)) !== target) throw new Error(`${file} now leads elsewhere`);
      running();
      mkdirSync(dirname(target), { recursive: true });
      writeFileSync(target, text);
      return `Wrote ${file}.`;
    });
  },

  run: (agent, turn, command) =>
    useTool(agent, turn, "run", { command }, async (running) => {
      await agent.permit(turn, turn.instance.profile.runPermission, [command], [`${split(command)[0]} *`]);
      running();
      return `The command was not run: ${command}`;
    }),

  ask: (agent, turn, question) =>
    useTool(agent, turn, "ask", { question }, async (running) => {
      running();
      const reply = await agent.raise("question", turn.session, { question, options: [] }, turn.signal)
        .answered;
      if (reply === "reject") throw new Error("The user rejected the question");
      return reply.answer;
    }),

  mcp(agent, turn, rest) {
    const [tool, json] = split(rest);
    const input = JSON.parse(json || "{}");
    return useTool(agent, turn, tool, input, async (running) => {
      await agent.permit(turn, tool, ["*"], ["*"]);
      running();
      return turn.instance.mcp.call(tool, input, turn.signal);
    });
  },

  async slow(agent, turn, rest) {
    await stayBusy(agent, turn, rest);
    return `Stayed busy: ${rest}`;
  },

  task: (agent, turn, rest) =>
    useTool(agent, turn, "task", { ms: rest }, async (running) => {
      running();
      await stayBusy(agent, turn, rest);
      return "The task is done.";
    }),

  fail(_agent, _turn, rest) {
    const [name, message] = split(rest);
    throw new TurnError(name, { data: { message } });
  },

  tools: async (_agent, turn) => (await toolIds(turn.instance)).join("\n"),
};

async function say(agent, turn, answer) {
  const part = { id: newId("prt"), type: "text", text: "" };
  turn.message.parts.push(part);
  const characters = Array.from(answer);
  const size = Math.ceil(characters.length / PIECES);
  for (let piece = 0; piece < PIECES; piece++) {
    await sleep(PIECE_MS, undefined, { signal: turn.signal });
    const delta = characters.slice(piece * size, (piece + 1) * size).join("");
    part.text += delta;
    agent.savePart(turn, part, delta);
  }
}

/** Shows a tool's work as a part of the message: pending until `work` calls back, then running, then its end. */
async function useTool(agent, turn, tool, input, work) {
  const part = { id: newId("prt"), type: "tool", tool };
  const change = (status, result) => {
    part.state = { status, input, ...result };
    agent.savePart(turn, part);
  };
  turn.message.parts.push(part);
  change("pending");
  try {
    const output = await work(() => change("running"));
    change("completed", { output });
    return output;
  } catch (error) {
    change("error", { error: error.message });
    turn.signal.throwIfAborted();
    return `The tool ${tool} failed: ${error.message}`;
  }
}

async function stayBusy(agent, turn, rest) {
  const [ms, silent] = split(rest);
  const end = Date.now() + Number(ms);
  for (let left = Number(ms); left > 0; left = end - Date.now()) {
    await sleep(Math.min(left, SIGN_OF_LIFE_MS), undefined, { signal: turn.signal });
    if (silent !== "silent") agent.emit(turn.session, "session.status", { status: { type: "busy" } });
  }
}

/** The first word, and exactly what follows the one blank after it. */
function split(text) {
  const [, word = "", rest = ""] = /^(\S+)(?:\s([\s\S]*))?$/.exec(text) ?? [];
  return [word, rest];
}

/** Where a write to `path` really lands, links resolved, also when the file or its folders do not exist yet. */
function realTarget(path, depth = 0) {
  if (depth > 40) throw new Error(`Too many links at ${path}`);
  try {
    return realpathSync(path);
  } catch (error) {
    if (error.code !== "ENOENT") throw error;
  }
  const target = join(realTarget(dirname(path), depth), basename(path));
  const isLink = lstatSync(target, { throwIfNoEntry: false })?.isSymbolicLink();
  return isLink ? realTarget(resolve(dirname(target), readlinkSync(target)), depth + 1) : target;
}
