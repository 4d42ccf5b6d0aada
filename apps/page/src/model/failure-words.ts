// Explains in plain words why an answer has ended early, and what to do if that is known. Engines and models send names
// for programs instead, or a whole web page.
import { STOPPED, TOO_LONG } from "../server/read-message.ts";
import type { Failure, Retry } from "../server/shapes.ts";
import { readable } from "../server/words.ts";

/** Name of the failure when the engine ended in the middle of the task, and nothing has gone on since. */
export const INTERRUPTED = "TaskInterruptedError";
/** Name of the failure when the engine ended before it had the last prompt. */
export const LOST = "PromptLostError";

const NAMED = new Map([
  [INTERRUPTED, "Interrupted"],
  [STOPPED, "Stopped"],
  [TOO_LONG, "The answer became too long and was cut off. Ask for the rest, or for it in parts."],
  [LOST, "The last message didn't reach the agent. Send it again."],
]);

const TOO_LARGE =
  /ContextOverflow|context.?(length|window|size)|(prompt|input) is too long|request (body )?too large.*token/i;
const LIMITED = /\brate.?limit|too many requests|exceeded your current quota/i;
const OVERLOADED = /overloaded/i;
const UNREACHABLE =
  /ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ETIMEDOUT|timed out|connection reset|fetch failed|(unable to|cannot) connect/i;

const CHOOSE = "choose another model below the message field";
/** Shortest wait for which the words say when to try again. Providers name hours when a quota is used up. */
const LONG_WAIT_MS = 90_000;

/**
 * What helps after a failure. "model": another model or key. "again": only time. "other": another message, as the same
 * one would fail again.
 */
type Help = "model" | "again" | "other";

const TAKES_LESS = "The model, or your account with its provider, takes too little text at once for this.";
const TAKES_NO_MORE = "The model's provider takes nothing more for now.";

const SIGNS: readonly (readonly [signs: RegExp, words: string, help: Help])[] = [
  [/ModelNotFound|model not found/i, `This model is gone. Please ${CHOOSE}, then try again.`, "model"],
  // Keep these two above the one for an empty account: their messages, too, may say where to pay for more.
  [
    TOO_LARGE,
    `${TAKES_LESS} Please ${CHOOSE}, or begin a new conversation if this one is long. A model on your own computer should be loaded with a context of 32,000 tokens or more.`,
    "model",
  ],
  [
    LIMITED,
    `${TAKES_NO_MORE} Wait a while, look at your account on the provider's website, or ${CHOOSE}.`,
    "model",
  ],
  [
    /\b402\b|payment required|insufficient.{0,3}(credit|balance|funds|quota)|credit balance|(more|any) credits|billing/i,
    `The account with this model's provider is empty. Top it up on the provider's website, or ${CHOOSE}.`,
    "model",
  ],
  [
    /ProviderAuthError|\b401\b|unauthori[sz]ed|(invalid|incorrect).{0,12}api.?key|api.?key (not valid|expired)/i,
    `The provider of this model refuses its key. Renew it under "Models" in the settings, ask your organisation's administrator if it is theirs, or ${CHOOSE}.`,
    "model",
  ],
  [
    /support (tools|tool use)|tool calling\W+is not supported/i,
    `This model can't use tools, and without them the agent can't work. Please ${CHOOSE}.`,
    "model",
  ],
  [
    /invalid 'tools'|too many tools/i,
    `The agent has more tools here than this model takes. Switch off an MCP server in the settings, or ${CHOOSE}.`,
    "model",
  ],
  [/^SilentAnswerError/, `The model has ended without an answer. Try again, or ${CHOOSE}.`, "again"],
  [
    OVERLOADED,
    `The model's provider has too much to do just now. Wait a minute and try again, or ${CHOOSE}.`,
    "again",
  ],
  [
    /^\w+ ImageDecodeError/,
    "An attached picture can't be read. Take it off, and send the message again.",
    "other",
  ],
  [/^\w+ PlatformError: NotFound/, "An attached file is not there any more. Attach it anew.", "other"],
  [/ENOSPC|no space left/i, "The disk is full. Make room, then try again.", "again"],
  [
    // The engine says no more about failures of its database.
    /SqlError|^UnknownError Failed (?:query|to execute statement)/,
    "The agent can't store its work. Look whether the disk with your conversations is full, then try again.",
    "again",
  ],
  [
    /CERT_|self.signed certificate|unable to (?:verify|get local issuer)/i,
    "This computer doesn't trust the certificate of the model's provider. Ask whoever runs your network, or your organisation's administrator.",
    "again",
  ],
  [
    UNREACHABLE,
    `The model's provider can't be reached. Look whether this computer is online and try again, or ${CHOOSE}.`,
    "again",
  ],
  [
    /usage.?limit/i,
    `Your limit for this model is used up. Ask your organisation's administrator, or ${CHOOSE}.`,
    "model",
  ],
];

/** Returns the button to offer, or undefined if the person has to write anyway. */
export function helpFor(failure: Failure): "model" | "again" | undefined {
  if (NAMED.has(failure.name)) return undefined;
  const help = signOf(failure)?.[2] ?? "again";
  return help === "other" ? undefined : help;
}

/**
 * Returns the file of a tool that the engine can't load, with the line if the engine names it. All turns fail until the
 * file is mended. Returns undefined for other failures.
 */
export function brokenTool({ message }: Failure): string | undefined {
  if (!message.includes("ToolRegistry")) return undefined;
  return /[ '"(](\/(?!\$bunfs\/).+?\.[cm]?[jt]sx?(?::\d+)?)\b/.exec(message)?.[1];
}

export function failureText(failure: Failure): string {
  const tool = brokenTool(failure);
  if (tool) {
    const reason = withoutStack(failure).replace(/^.*?: /, "");
    return `The agent can't load one of its own tools. Mend or remove ${tool}, then try again. The reason: ${reason}`;
  }
  const known = NAMED.get(failure.name) ?? signOf(failure)?.[1];
  if (known) return known;
  const { name } = failure;
  const told = readable(withoutStack(failure)) || name;
  // A text without a blank is a name for programs, not for people.
  if (/\s/.test(told)) return told;
  return `The agent could not answer${told && ` (${told})`}. Try again, or ${CHOOSE}.`;
}

/**
 * Explains why a prompt was dropped. If it is a command whose own model can't be used, choosing another one is no help.
 */
export function droppedText(prompt: string, failure: Failure): string {
  const [command] = /^\/\S+/.exec(prompt) ?? [];
  const [, model] = /^Model not found: (\S+?)\.?(?:\s|$)/.exec(failure.message) ?? [];
  if (!command || !model) return failureText(failure);
  return `"${command}" wants the model ${model}, which can't be used here. Enter its provider's key under "Models" in the settings, or change the file that names it.`;
}

function signOf(failure: Failure) {
  const told = `${failure.name} ${withoutStack(failure)}`;
  return SIGNS.find(([signs]) => signs.test(told));
}

function withoutStack({ message }: Failure): string {
  return message.split(/\n\s+at /, 1)[0] ?? "";
}

export function retryText({ attempt, reason, next }: Retry): string {
  const why = whyRetried(reason);
  if (next - Date.now() < LONG_WAIT_MS) return `${why} Trying again (attempt ${attempt + 1}).`;
  return `${why} The agent goes on at ${clockTime(next)}. Sooner, if you stop it and ${CHOOSE}.`;
}

/**
 * Explains why the agent overlooks new messages: the conversation has some from a time that this computer has not
 * reached.
 */
export function overlookedText(lastMessage: number): string {
  return `The computer's clock was set back, and until ${clockTime(lastMessage)} the agent sees no new message in this conversation. Set the clock right, or begin a new conversation.`;
}

/** Returns the time, with the date unless that is today's. */
export function clockTime(ms: number): string {
  const isToday = new Date(ms).toDateString() === new Date().toDateString();
  return new Date(ms).toLocaleString([], { timeStyle: "short", ...(!isToday && { dateStyle: "medium" }) });
}

function whyRetried(reason: string): string {
  if (TOO_LARGE.test(reason)) return TAKES_LESS;
  if (LIMITED.test(reason)) return TAKES_NO_MORE;
  if (OVERLOADED.test(reason)) return "The model's provider has too much to do just now.";
  if (UNREACHABLE.test(reason)) return "The model's provider can't be reached.";
  return (readable(reason).trim() || "The model's provider has failed").replace(/[^.!?…]$/, "$&.");
}
