// Decides on the scripted model's next step, by the person's last message. A line that begins with "/" and one of the
// words below is a step, together with the lines behind it. Steps are taken one after another.
import { parseJson } from "../http.mjs";

const SHOWN_CHARACTERS = 3000;
const TITLE_CHARACTERS = 60;
const WORDS_A_SECOND = 40;
const LONGEST_MS = 600_000;

const say = (...texts) => ({ pieces: texts.map((content) => ({ content })) });
const call = (tool, input) => ({ call: { tool, input } });
const duration = (ms) => Math.min(Number.parseInt(ms, 10) || 0, LONGEST_MS);

const STEPS = {
  write(rest) {
    const [filePath, content] = split(rest);
    return call("write", { filePath, content });
  },
  read: (filePath) => call("read", { filePath }),
  run: (command) => call("bash", { command, description: "Runs what the person wrote" }),
  tool(rest) {
    const [tool, json] = split(rest);
    const input = parseJson(json || "{}");
    return input ? call(tool, input) : say(`That is no JSON: ${json}`);
  },
  tools: (_rest, { tools }) => say(tools.map((tool) => tool.function.name).join("\n")),
  system: (_rest, { messages }) => say(textsOf(messages, "system").join("\n\n")),
  talk(ms) {
    const length = Math.ceil((duration(ms) / 1000) * WORDS_A_SECOND);
    return say(...Array.from({ length }, () => "Word after word. "), "That is all.");
  },
  slow: (ms) => ({ ...say(`Stayed busy: ${ms}`), waitMs: duration(ms) }),
  think: (thought) => ({ pieces: [{ reasoning_content: thought }, { content: "I have thought about it." }] }),
  say: (words) => say(words),
  cut: (words) => ({ ...say(words), finish: "length" }),
  // Some servers of models end with a word that no client knows.
  odd: (words) => ({ ...say(words), finish: "eos" }),
  // After the refusal, the engine summarises the conversation, puts this question before the summary, and sends the
  // prompt again.
  overflow: (_rest, { messages }) =>
    textsOf(messages, "user").includes("What did we do so far?")
      ? say("There is room again.")
      : { status: 413 },
  fail: (status) => ({ status: /^[45]\d\d$/.test(status) ? Number(status) : 500 }),
};

/**
 * Matches the words with which the server's plugin replaces a program in the text of a slash command, so that the agent
 * runs it.
 */
const REQUEST_TO_RUN = /^Run this first, with your own tool:/gm;

const STEP_START = new RegExp(`^(?=/(?:${Object.keys(STEPS).join("|")})(?:\\s|$))`, "m");

/** Returns `{ pieces }` to say, a `{ call }` of a tool, or a `{ status }` for a refusal. */
export function nextStep(request, introduction) {
  const { messages, tools } = request;
  const last = messages.findLastIndex(isFromPerson);
  const [said = ""] = textsOf(messages.slice(last, last + 1), "user");
  // A request without tools wants a title or a summary.
  if (!tools?.length) return say(said.trim().split("\n", 1)[0].slice(0, TITLE_CHARACTERS) || "Untitled");
  const results = textsOf(messages.slice(last + 1), "tool");
  const steps = said.replace(REQUEST_TO_RUN, "/run");
  const step = steps.split(STEP_START).filter((text) => STEP_START.test(text))[results.length];
  if (step) {
    const [word, rest] = split(step.slice(1).trimEnd());
    return STEPS[word](rest, request);
  }
  if (results.length > 0) return say(`The tool answered: ${results.at(-1).slice(0, SHOWN_CHARACTERS)}`);
  return say(`${introduction}You wrote: ${said.slice(0, SHOWN_CHARACTERS)}`);
}

/**
 * Whether the message comes from the person. The engine puts pictures from a tool into a message of the same role,
 * behind the tool's answer.
 */
function isFromPerson({ role, content }, index, messages) {
  const isOfTool = messages[index - 1]?.role === "tool" && /^Attached \S+ from tool/.test(content?.[0]?.text);
  return role === "user" && !isOfTool;
}

function textsOf(messages, wanted) {
  return messages
    .filter(({ role }) => role === wanted)
    .map(({ content }) =>
      Array.isArray(content)
        ? content.map((part) => part.text ?? `[${part.type}]`).join("\n")
        : (content ?? ""),
    );
}

/** Splits a text into its first word, and everything behind the one blank after it. */
export function split(text) {
  const [, word = "", rest = ""] = /^(\S+)(?:\s([\s\S]*))?$/.exec(text) ?? [];
  return [word, rest];
}
