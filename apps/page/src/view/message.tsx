// One message: what the person wrote, or the agent's text with the steps it took.
import { RECOVERY_PROMPT } from "@tidewell/types/recovery-prompt.ts";
import { useMemo } from "preact/hooks";
import type { Failure, Message, Part, TextPart } from "../server/shapes.ts";
import { renderMarkdown } from "./markdown.ts";
import { ToolStep } from "./tool-step.tsx";

export function MessageView({ message }: { message: Message }) {
  return message.role === "user" ? (
    <UserMessage text={message.parts.map((part) => (part.kind === "text" ? part.text : "")).join("\n")} />
  ) : (
    <div class="answer">
      {message.parts.map((part) => (
        <PartView key={part.id} part={part} />
      ))}
      {message.failure && <FailureView failure={message.failure} />}
    </div>
  );
}

export function UserMessage({ text }: { text: string }) {
  return text === RECOVERY_PROMPT ? (
    <p class="stopped">Continued after an interruption</p>
  ) : (
    <div class="prompt" dir="auto">
      {text}
    </div>
  );
}

/** Drawn again only when the part is another one: long answers have thousands of them. */
function PartView({ part }: { part: Part }) {
  return useMemo(() => (part.kind === "text" ? <AgentText part={part} /> : <ToolStep part={part} />), [part]);
}

function AgentText({ part: { text } }: { part: TextPart }) {
  if (!text.trim()) return null;
  const html = renderMarkdown(text);
  if (html === undefined) return <div class="text plain">{text}</div>;
  return <div class="text" dir="auto" dangerouslySetInnerHTML={{ __html: html }} />;
}

function FailureView({ failure: { name, message } }: { failure: Failure }) {
  if (name === "MessageAbortedError") return <p class="stopped">Stopped</p>;
  return (
    <p class="failure" role="alert">
      {message || name || "The agent could not answer."}
    </p>
  );
}
