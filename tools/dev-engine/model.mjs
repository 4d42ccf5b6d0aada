// The model's part: the scripted model's script, without the way over HTTP, and a few words that only tests need.
import { nextStep, split } from "../scripted-model/script.mjs";
import { offeredTools } from "./tools.mjs";

const BANNER = "This is the development engine. No model was called.";

/** A message that is one of these as a whole; each gives the first step, or nothing to leave it to the script. */
const WORDS = {
  /** Also for an agent whose rules withhold the tool, which `/tool question` respects. */
  ask(question) {
    const questions = [{ question, header: "", options: [] }];
    return { call: { tool: "question", input: { questions } }, rules: [] };
  },
  task: (ms) => ({ call: { tool: "task", input: { description: "Works for a while", prompt: ms } } }),
  fail(rest) {
    const [name, message] = split(rest);
    return /^\d+$/.test(name) ? undefined : { error: { name, data: { message } } };
  },
};

/** What the scripted model gives, and beyond it: `error` ends the turn with it, `rules` stand in for the agent's. */
export async function nextStepOf(turn, info, stored) {
  const messages = [...stored];
  await turn.instance.plugins.trigger("experimental.chat.messages.transform", {}, { messages });
  const conversation = messages.flatMap(toModelMessages);
  const said = conversation.findLast(({ role }) => role === "user")?.content ?? "";
  const [, word = "", rest = ""] = /^\/(\w+)\s([\s\S]*)$/.exec(said) ?? [];
  const own = Object.hasOwn(WORDS, word) && conversation.at(-1).role === "user" && WORDS[word](rest);
  if (own) return own;

  // Only what is asked for is gathered: plugins call the server for their guidance, and MCP entries take their time.
  const system = /^\/system\b/m.test(said) ? await systemPrompt(turn, info) : [];
  const chosen = messages.findLast((message) => message.info.role === "user")?.info.tools ?? {};
  const offered = /^\/tools?\b/m.test(said) ? await offeredTools(turn, info.agent) : undefined;
  const names = offered?.filter((name) => chosen[name] !== false);
  const tools = (names ?? ["bash"]).map((name) => ({ function: { name } }));
  return nextStep({ messages: [...system, ...conversation], tools }, introduce(turn, info));
}

/** Shows from outside whether a key was delivered before the instance was built. */
function introduce({ profile }, { providerID, modelID, agent }) {
  const credential = profile.hasCredential(providerID) ? "stored" : "none";
  return `${BANNER}\nModel ${providerID}/${modelID}, credential ${credential}, agent ${agent}.\n`;
}

async function systemPrompt({ instance, session, profile }, info) {
  const system = [];
  const input = { sessionID: session.id, model: profile.model(info) };
  await instance.plugins.trigger("experimental.chat.system.transform", input, { system });
  return system.map((content) => ({ role: "system", content }));
}

function toModelMessages({ info, parts }) {
  if (info.role === "user") {
    const texts = parts.filter(({ type, mime }) => type === "text" || mime !== "text/plain");
    return [{ role: "user", content: texts.map(({ text, mime }) => text ?? `[${mime}]`).join("\n") }];
  }
  const results = parts.filter(({ type }) => type === "tool");
  return results.map(({ state }) => ({ role: "tool", content: state.output ?? state.error }));
}
