// Shows a step of the agent as one line, which opens to show what the step has worked on.
import { useState } from "preact/hooks";
import { Icon } from "../cards/icons.tsx";
import { fileMark } from "../files/file-marks.ts";
import type { ToolPart } from "../server/shapes.ts";
import { StepDetails } from "./step-details.tsx";
import { describeStep } from "./step-words.ts";

const STATES: Record<ToolPart["status"], string> = {
  pending: "waiting",
  running: "working",
  completed: "done",
  error: "failed",
  refused: "not allowed",
};

/** Several files that were read one after another, as one line. */
export function ReadSteps({ parts }: { parts: readonly ToolPart[] }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <div class="step step-completed">
      <div class="step-line">
        <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          <StepMark status="completed" />
          <span class="step-deed">{`Looked at ${parts.length} files`}</span>
          <span class="unseen">{STATES.completed}</span>
        </button>
        <Icon name="right" />
      </div>
      {isOpen && (
        <div class="step-details">
          {parts.map((part) => (
            <ToolStep key={part.id} part={part} isCut={false} />
          ))}
        </div>
      )}
    </div>
  );
}

/** One step. `isCut` means that it has no end, and nothing works on it any more. */
export function ToolStep({ part, isCut }: { part: ToolPart; isCut: boolean }) {
  const [isOpen, setOpen] = useState(false);
  const status = isCut ? "error" : part.status;
  const { deed, subject, isCode, file } = describeStep({ ...part, status });
  return (
    <div class={`step step-${status}`}>
      {/* The button fills the line. The name of a file lies above the button, and opens the file's own menu. */}
      <div class="step-line">
        <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          <StepMark status={status} />
          <span class="step-deed">{deed}</span>
          <span class="unseen">{STATES[status]}</span>
        </button>
        <span class={isCode ? "step-subject code" : "step-subject"} dir="auto" {...fileMark(file)}>
          {subject}
        </span>
        <Icon name="right" />
      </div>
      {isOpen && (
        <div class="step-details">
          <StepDetails part={part} />
        </div>
      )}
    </div>
  );
}

function StepMark({ status }: { status: ToolPart["status"] }) {
  if (status === "completed") return <Icon name="check" />;
  if (status === "error" || status === "refused") return <Icon name="cross" />;
  return <span class="working-dot" aria-hidden="true" />;
}
