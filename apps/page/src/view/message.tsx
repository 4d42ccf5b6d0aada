// One message: what the person wrote, or the agent's text with the steps it took.
import { RECOVERY_PROMPT } from "@tidewell/types/recovery-prompt.ts";
import { useMemo } from "preact/hooks";
import { AppOfTool } from "../apps/app-view.tsx";
import { Icon } from "../cards/icons.tsx";
import type { Failure, Message, Part } from "../server/shapes.ts";
import { AgentText } from "./agent-text.tsx";
import { explainFailure } from "./failure-words.ts";
import { LongText } from "./long-text.tsx";
import { ToolStep } from "./tool-step.tsx";

/** The engine ended in the middle of the task, and nothing has gone on since. */
export const INTERRUPTED = "TaskInterruptedError";

export function MessageView({ message }: { message: Message }) {
  const { role, parts, failure } = message;
  if (role === "user") {
    const texts = parts.flatMap((part) => (part.kind === "text" ? [part.text] : []));
    const files = parts.flatMap((part) => (part.kind === "file" ? [part.name] : []));
    return <UserMessage text={texts.join("\n")} files={files} />;
  }
  return (
    <div class="answer">
      {parts.map((part) => (
        <PartView key={part.id} part={part} />
      ))}
      {failure && <FailureView failure={failure} />}
    </div>
  );
}

export function UserMessage({ text, files }: { text: string; files: readonly string[] }) {
  // Written in the person's place, to have a task go on.
  if (text === RECOVERY_PROMPT) return <p class="stopped">The task goes on</p>;
  return (
    <div class="prompt" dir="auto">
      <LongText text={text} />
      {files.length > 0 && (
        <ul class="sent-files">
          {files.map((name) => (
            <li key={name}>
              <Icon name="attach" /> {name}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

/** Drawn again only when the part is another one: long answers have thousands of them. */
function PartView({ part }: { part: Part }) {
  return useMemo(() => {
    if (part.kind === "text") return <AgentText text={part.text} />;
    if (part.kind === "file") return null;
    return (
      <>
        <ToolStep part={part} />
        <AppOfTool part={part} />
      </>
    );
  }, [part]);
}

function FailureView({ failure }: { failure: Failure }) {
  const { name } = failure;
  if (name === "MessageAbortedError") return <p class="stopped">Stopped</p>;
  if (name === INTERRUPTED) return <p class="stopped">Interrupted</p>;
  return (
    <p class="failure" role="alert">
      {explainFailure(failure)}
    </p>
  );
}
