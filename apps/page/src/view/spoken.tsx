// Gives screen readers each new sentence of the agent, once. The conversation itself is no live region: all of it would
// be read out when it is opened, and a paragraph again with each word.
import { useMemo, useRef } from "preact/hooks";
import { failureText } from "../model/failure-words.ts";
import { needingElsewhere } from "../model/requests.ts";
import type { State } from "../model/state.ts";
import { forPeople } from "../model/transcript.ts";
import type { Message } from "../server/shapes.ts";
import { withoutMarks } from "./without-marks.ts";

const SENTENCES = /^[\s\S]*(?:[.!?:…][)"*_]*\s|\n)/;
/** Number of spoken lines to keep. */
const KEPT = 30;

interface Props {
  messages: readonly Message[];
  /** Whether the whole conversation has come while the person was here. */
  isNew: boolean;
}

/** Speaks for one conversation. Each needs a component of its own. */
export function Spoken({ messages: all, isNew }: Props) {
  const messages = useMemo(() => forPeople(all), [all]);
  /** Length of the text already spoken, by message. Undefined until the conversation has been read. */
  const said = useRef<Map<string, number>>(undefined);
  const lines = useRef<{ key: string; text: string }[]>([]);
  if (!said.current && messages.length > 0) {
    said.current = new Map(isNew ? [] : messages.map((message) => [message.id, textOf(message).length]));
  }
  const known = said.current ?? new Map<string, number>();
  // Skip messages before the last known answer, which have come in above. That answer itself may go on, whatever was
  // sent since.
  const lastAnswer = messages.findLastIndex(({ id, role }) => role === "assistant" && known.has(id));
  const latest = messages.slice(Math.max(0, lastAnswer));
  for (const message of latest) {
    const text = textOf(message);
    const start = known.get(message.id) ?? 0;
    const rest = text.slice(start);
    const next = message.isUnfinished ? (SENTENCES.exec(rest)?.[0] ?? "") : rest;
    known.set(message.id, start + next.length);
    if (message.role === "user" || !next.trim()) continue;
    const line = {
      key: `${message.id}-${start}`,
      text: `${start === 0 ? "The agent: " : ""}${withoutMarks(next)}`,
    };
    lines.current = [...lines.current, line].slice(-KEPT);
  }
  return (
    <div class="unseen" role="log" aria-label="New from the agent">
      {lines.current.map(({ key, text }) => (
        <p key={key}>{text}</p>
      ))}
    </div>
  );
}

/** Tells people with a screen reader once of each other conversation that needs them. The sidebar marks it, too. */
export function SpokenCalls({ state }: { state: State }) {
  return (
    <div class="unseen" aria-live="polite">
      {needingElsewhere(state).map((id) => (
        <p key={id}>Another conversation needs you</p>
      ))}
    </div>
  );
}

function textOf({ parts, failure }: Message): string {
  const texts = parts.flatMap((part) => (part.kind === "text" ? [part.text] : []));
  return [...texts, ...(failure ? [failureText(failure)] : [])].join("\n");
}
