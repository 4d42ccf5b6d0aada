// The model's part in the development engine: the scripted model's script, without HTTP, and a few words that only
// tests need.
import { nextStep, split } from "../scripted-model/script.mjs";
import { offeredTools } from "./tools.mjs";

const BANNER = "This is the development engine. No model was called.";

/**
 * Words for whole messages, such as "/task 500". Each returns the first step, or nothing to leave the message to the
 * script.
 */
const WORDS = {
  /** Asks a question even if the agent's rules withhold the tool, unlike `/tool question`. */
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

/**
 * Returns the next step. Besides the scripted model's forms, it can have an `error` that ends the turn, or `rules` that
 * replace the agent's.
 */
export async function nextStepOf(turn, info, stored) {
  const messages = [...stored];
  await turn.instance.plugins.trigger("experimental.chat.messages.transform", {}, { messages });
  const conversation = messages.flatMap(toModelMessages);
  const said = conversation.findLast(({ role }) => role === "user")?.content ?? "";
  const [, word = "", rest = ""] = /^\/(\w+)\s([\s\S]*)$/.exec(said) ?? [];
  const own = Object.hasOwn(WORDS, word) && conversation.at(-1).role === "user" && WORDS[word](rest);
  if (own) return own;

  // Gather only what the message asks for: plugins call the server for their guidance, and MCP entries take their time.
  const system = /^\/system\b/m.test(said) ? await systemPrompt(turn, info) : [];
  const chosen = messages.findLast((message) => message.info.role === "user")?.info.tools ?? {};
  const offered = /^\/tools?\b/m.test(said) ? await offeredTools(turn, info.agent) : undefined;
  const names = offered?.filter((name) => chosen[name] !== false);
  const tools = (names ?? ["bash"]).map((name) => ({ function: { name } }));
  return nextStep({ messages: [...system, ...conversation], tools }, introduce(turn, info));
}

/** Makes the introduction. It shows tests whether a key had arrived before the instance was built. */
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
