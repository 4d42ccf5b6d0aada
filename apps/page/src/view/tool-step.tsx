// A step of the agent's work: one line that opens to what went in and what came out.
import { useState } from "preact/hooks";
import { Icon } from "../cards/icons.tsx";
import { fileMark } from "../files/file-marks.ts";
import type { ToolPart } from "../server/shapes.ts";

const STATES: Record<ToolPart["status"], string> = {
  pending: "waiting",
  running: "working",
  completed: "done",
  error: "failed",
  refused: "not allowed",
};

/** `isCut`: it has no end, and nobody is at it any more. */
export function ToolStep({ part, isCut }: { part: ToolPart; isCut: boolean }) {
  const [isOpen, setOpen] = useState(false);
  const { tool, subject, file, input, output } = part;
  const status = isCut ? "error" : part.status;
  return (
    <div class={`step step-${status}`}>
      {/* The button fills the line; the name of a file lies above it and opens the file's own menu. */}
      <div class="step-line">
        <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          <StepMark status={status} />
          <span class="step-tool">{tool}</span>
          <span class="unseen">{STATES[status]}</span>
        </button>
        <span class="step-subject" {...fileMark(file)}>
          {subject}
        </span>
        <Icon name="right" />
      </div>
      {isOpen && (
        <div class="step-details">
          {input && <pre>{input}</pre>}
          {output && <pre>{output}</pre>}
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
