// A step of the agent's work: one line that opens to what went in and what came out.
import { useState } from "preact/hooks";
import { fileMark } from "../files/file-marks.ts";
import type { ToolPart } from "../server/shapes.ts";
import { Icon } from "./icons.tsx";

const STATES: Record<ToolPart["status"], string> = {
  pending: "waiting",
  running: "working",
  completed: "done",
  error: "failed",
};

export function ToolStep({ part }: { part: ToolPart }) {
  const [isOpen, setOpen] = useState(false);
  const { tool, status, subject, file, input, output } = part;
  return (
    <details class={`step step-${status}`} onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>
        <StepMark status={status} />
        <span class="step-tool">{tool}</span>
        <span class="step-subject" {...fileMark(file)}>
          {subject}
        </span>
        <span class="unseen">{STATES[status]}</span>
        <Icon name="right" />
      </summary>
      {isOpen && (
        <div class="step-details">
          {input && <pre>{input}</pre>}
          {output && <pre>{output}</pre>}
        </div>
      )}
    </details>
  );
}

function StepMark({ status }: { status: ToolPart["status"] }) {
  if (status === "completed") return <Icon name="check" />;
  if (status === "error") return <Icon name="cross" />;
  return <span class="working-dot" aria-hidden="true" />;
}
