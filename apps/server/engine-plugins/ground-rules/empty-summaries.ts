// Fills a summary without words with what the person has written. Some models only think when they are to sum up a
// conversation, and the agent would go on without the person's wishes and bans.
import { withWholeLetters } from "@tidewell/base/encoded-text.ts";
import { asText } from "@tidewell/base/values.ts";
import { notePart } from "../message-parts.ts";
import { type EngineContext, isMessage, type PromptMessage } from "../plugin-host.ts";

/** The most characters of one message: a long pasted text must not displace the others. */
const KEPT_OF_MESSAGE = 2000;
const KEPT_CHARACTERS = 20_000;

/** Call this before each request to the model. The words are stored, so the conversation is read only once. */
export async function fillEmptySummary(
  messages: readonly PromptMessage[],
  engine: Pick<EngineContext, "read" | "replaceStored">,
): Promise<void> {
  const summary = messages.findLast(({ info }) => info.summary === true && info.finish && !info.error);
  const end = summary?.parts.at(-1);
  if (!summary || !end || summary.parts.some(({ text, type }) => type === "text" && asText(text).trim()))
    return;
  const history = await engine.read(`/session/${end.sessionID}/message`);
  if (!Array.isArray(history)) return;
  const stored = history.filter(isMessage);
  const place = stored.findIndex(({ info }) => info.id === end.messageID);
  const words = stored
    .slice(0, place)
    .filter(({ info }) => info.role === "user")
    .flatMap(({ parts }) => parts.filter(({ type, synthetic }) => type === "text" && !synthetic))
    .map(({ text }) => asText(text).slice(0, KEPT_OF_MESSAGE));
  const text = withWholeLetters(words.join("\n\n").slice(-KEPT_CHARACTERS));
  const part = notePart(end, `There is no summary. The user has written, the latest last:\n\n${text}`);
  summary.parts.push(part);
  await engine.replaceStored(part);
}
