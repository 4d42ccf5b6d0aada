// Shows one message: what the person wrote, or the agent's text with its steps.
import { RECOVERY_PROMPT } from "@tidewell/types/recovery-prompt.ts";
import { useLayoutEffect, useMemo, useRef, useState } from "preact/hooks";
import { AppOfTool } from "../apps/app-view.tsx";
import { Icon } from "../cards/icons.tsx";
import { attachedMark } from "../files/file-marks.ts";
import { failureText, INTERRUPTED } from "../model/failure-words.ts";
import { STOPPED } from "../server/read-message.ts";
import type { Failure, Message, Part, SentFile, ToolPart } from "../server/shapes.ts";
import { AgentText } from "./agent-text.tsx";
import { LongText } from "./long-text.tsx";
import { missingText } from "./missing-tools.ts";
import { ReadSteps, ToolStep } from "./tool-step.tsx";

const SUMMING_UP = "The conversation has become long. The agent sums it up, to make room.";
const SUMMED_UP = "From here on the agent works with a summary of what stands above.";

interface Props {
  message: Message;
  /** Whether nothing works on the message any more, even if it has no end. */
  isOver: boolean;
  /** Whether other messages stand below. */
  isPast: boolean;
}

export function MessageView({ message, isOver, isPast }: Props) {
  const { role, parts, isUnfinished } = message;
  const failure = isUnfinished && isOver ? { name: INTERRUPTED, message: "" } : message.failure;
  if (role === "user") {
    const texts = parts.flatMap((part) => (part.kind === "text" ? [part.text] : []));
    const files = parts.filter((part) => part.kind === "file");
    return (
      <>
        <UserMessage id={message.id} text={texts.join("\n")} files={files} />
        {message.missingTools && <p class="stopped">{missingText(message.missingTools)}</p>}
      </>
    );
  }
  if (message.isSummary && !failure) {
    return <p class="stopped">{isUnfinished ? SUMMING_UP : SUMMED_UP}</p>;
  }
  if (parts.length === 0 && !failure) return null;
  return (
    <article class="answer" aria-label="The agent" data-message={message.id}>
      {withReadsTogether(parts).map((part) =>
        Array.isArray(part) ? (
          <ReadSteps key={part[0]?.id} parts={part} />
        ) : (
          <PartView key={part.id} part={part} isCut={isToolAtWork(part) && (isOver || !isUnfinished)} />
        ),
      )}
      {failure && <FailureView failure={failure} isPast={isPast} />}
    </article>
  );
}

interface UserMessageProps {
  id: string;
  text: string;
  files: readonly SentFile[];
}

/** Longer messages of the person are folded, as they would fill the window between two answers. */
const [MANY_LINES, MANY_CHARACTERS] = [20, 2_000];

function UserMessage({ id, text, files }: UserMessageProps) {
  /** Undefined until the person has decided. */
  const [isWhole, setWhole] = useState<boolean>();
  const button = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    // Bring the button back into sight: it has moved up with the end of the message, which has just been folded.
    if (isWhole === false) button.current?.scrollIntoView({ block: "center" });
  }, [isWhole]);
  const isLong = text.length > MANY_CHARACTERS || text.split("\n", MANY_LINES + 1).length > MANY_LINES;
  // The app has sent this prompt for the person, so that a task goes on.
  if (text === RECOVERY_PROMPT) return <p class="stopped">The task goes on</p>;
  return (
    <article class="prompt" dir="auto" aria-label="You" data-message={id}>
      <div class={isLong && !isWhole ? "words cut" : "words"}>
        <LongText text={text} />
      </div>
      {isLong && (
        <button
          type="button"
          class="plain"
          ref={button}
          aria-expanded={isWhole === true}
          onClick={() => setWhole(!isWhole)}
        >
          {isWhole ? "Show less" : "Show all"}
        </button>
      )}
      {files.length > 0 && (
        <ul class="sent-files">
          {files.map(({ name, url, picture, isMissing }, index) => (
            <li key={index}>
              <span {...attachedMark(name, url)}>
                {picture ? <img src={picture} alt="" /> : <Icon name="attach" />} {name}
              </span>
              {isMissing && <span class="failure">was gone before the message was sent</span>}
            </li>
          ))}
        </ul>
      )}
    </article>
  );
}

/** Draws a part again only if it is another one: long answers have thousands of them. */
function PartView({ part, isCut }: { part: Part; isCut: boolean }) {
  return useMemo(() => {
    if (part.kind === "text") return <AgentText text={part.text} part={part.id} isGrowing={part.isGrowing} />;
    if (part.kind === "file") return null;
    return (
      <>
        <ToolStep part={part} isCut={isCut} />
        <AppOfTool part={part} />
      </>
    );
  }, [part, isCut]);
}

function withReadsTogether(parts: readonly Part[]): (Part | ToolPart[])[] {
  const together: (Part | ToolPart[])[] = [];
  for (const part of parts) {
    const last = together.at(-1);
    const isRead = part.kind === "tool" && part.tool === "read" && part.status === "completed";
    if (isRead && Array.isArray(last)) last.push(part);
    else together.push(isRead ? [part] : part);
  }
  return together.map((one) => (Array.isArray(one) && one.length === 1 && one[0] ? one[0] : one));
}

export function isToolAtWork(part: Part): boolean {
  return part.kind === "tool" && (part.status === "running" || part.status === "pending");
}

/** Explains a failure. What to do about it is shown only until the conversation has gone on. */
function FailureView({ failure, isPast }: { failure: Failure; isPast: boolean }) {
  const isQuiet = isPast || failure.name === STOPPED || failure.name === INTERRUPTED;
  const words = failureText(failure);
  return <p class={isQuiet ? "stopped" : "failure"}>{isPast ? words.split(/(?<=[.!?])\s/, 1)[0] : words}</p>;
}
