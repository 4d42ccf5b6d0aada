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
const SHOWN_CHARACTERS = 2000;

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
    : `Model ${model}, credential ${credential}, agent ${common.agent}.\nYou wrote: ${text}${await converse(agent, turn)}`;
  const answer = `${BANNER}\n${said}`;
  await say(agent, turn, answer);
  return answer;
}

export async function toolIds({ plugins, mcp }) {
  const [tools] = await Promise.all([plugins.tools(), mcp.connect()]);
  return [...OWN_TOOLS, ...tools.keys(), ...mcp.toolIds()];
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

  mcp: callNamedTool,
  tool: callNamedTool,

  async system(_agent, { session, common, instance }) {
    const system = [];
    const input = { sessionID: session.id, model: common.model };
    await instance.plugins.trigger("experimental.chat.system.transform", input, { system });
    return system.join("\n\n");
  },

  async slow(agent, turn, rest) {
    await stayBusy(agent, turn, rest);
    return `Stayed busy: ${rest}`;
  },

  /** Writes for so long, as a model does at a long answer. */
  async talk(agent, turn, ms) {
    const pieces = Math.ceil(Number(ms) / PIECE_MS);
    await say(agent, turn, "Word after word. ".repeat(pieces), pieces);
    return "That is all.";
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

/** What a model would do without being told the tool's name. */
const WISHES = [
  {
    pattern: /\bshow me page (\d+)/i,
    tool: "tidewell_pdf_pages",
    toInput: (page) => ({ pages: [Number(page)] }),
  },
  {
    pattern: /\bmake an image of (.+)/i,
    tool: "openai-image-generation_image_generate",
    toInput: (prompt) => ({ prompt }),
  },
];

/** Answers a plain request with a plugin's tool, and shows what a model would have got of attached files. */
async function converse(agent, turn) {
  const { plugins } = turn.instance;
  const said = [];
  let sent = await describeSent(agent, turn);
  for (const { pattern, tool, toInput } of WISHES) {
    const [, wanted] = pattern.exec(turn.text) ?? [];
    if (!wanted || !(await plugins.tools()).has(tool)) continue;
    said.push(await callTool(agent, turn, tool, toInput(wanted)));
    sent = await describeSent(agent, turn);
  }
  return [...said, ...sent].map((text) => `\n${text}`).join("");
}

async function describeSent(agent, { session, instance, signal }) {
  const messages = agent.conversation(session);
  if (!messages.some(({ parts }) => parts.some(({ type }) => type === "file"))) return [];
  const changed = instance.plugins.trigger("experimental.chat.messages.transform", {}, { messages });
  await unlessStopped(signal, changed);
  return ["The model would have been sent:", ...messages.flatMap(({ parts }) => parts.flatMap(describePart))];
}

/** Attached files, and what plugins have made of them. */
function describePart({ type, synthetic, text, mime, filename, url, state }) {
  if (type === "text") return synthetic ? text.slice(0, SHOWN_CHARACTERS) : [];
  if (type === "file") return `[${filename}: ${mime}, ${url.length} characters]`;
  return (state?.attachments ?? []).map(describePart);
}

async function callNamedTool(agent, turn, rest) {
  const [tool, json] = split(rest);
  // A model reads the conversation before it calls a tool.
  await describeSent(agent, turn);
  return callTool(agent, turn, tool, JSON.parse(json || "{}"));
}

/** A tool of a plugin or of an MCP entry; the plugins see the call before and after. */
function callTool(agent, turn, tool, input) {
  return useTool(agent, turn, tool, input, async (running, callID) => {
    await agent.permit(turn, tool, ["*"], ["*"]);
    running();
    const { session, signal, instance } = turn;
    const { plugins, mcp, directory } = instance;
    const call = { tool, sessionID: session.id, callID };
    await plugins.trigger("tool.execute.before", call, { args: input });
    const own = (await plugins.tools()).get(tool);
    const context = { ...call, directory, worktree: directory, abort: signal };
    const result = own
      ? { output: await unlessStopped(signal, own.execute(input, context)) }
      : { content: [{ type: "text", text: await mcp.call(tool, input, signal) }] };
    await unlessStopped(signal, plugins.trigger("tool.execute.after", call, result));
    return "output" in result ? result.output : result.content.map(({ text }) => text).join("\n");
  });
}

async function unlessStopped(signal, promise) {
  promise.catch(() => {});
  const done = new AbortController();
  const stopped = new Promise((_resolve, reject) => {
    signal.addEventListener("abort", () => reject(signal.reason), { signal: done.signal });
  });
  try {
    signal.throwIfAborted();
    return await Promise.race([promise, stopped]);
  } finally {
    done.abort();
  }
}

async function say(agent, turn, answer, pieces = PIECES) {
  const part = { id: newId("prt"), type: "text", text: "" };
  turn.message.parts.push(part);
  const characters = Array.from(answer);
  const size = Math.ceil(characters.length / pieces);
  for (let piece = 0; piece < pieces; piece++) {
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
    const output = await work(() => change("running"), part.id);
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
