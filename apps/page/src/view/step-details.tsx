// Shows what a step of the agent has worked on and what came out, in the form in which a person would look at it: the
// letter, the command with its output, the lines that have changed.
import { Diff } from "../cards/diff.tsx";
import type { ToolPart } from "../server/shapes.ts";
import { isRecord, type JsonRecord, list, parseJsonOrNothing, record, text } from "../server/values.ts";
import { AgentText } from "./agent-text.tsx";
import { shownInput, whyNotInBrowser } from "./browser-answers.ts";
import { whyFailed } from "./step-words.ts";

/**
 * A status without an entry here, such as one that is still pending or left out, gets the "○" in
 * Plan.
 */
const MARKS = new Map([
  ["completed", "✓"],
  ["in_progress", "→"],
  ["cancelled", "×"],
]);

/**
 * The order of the checks decides the form: a plan first, then real diffs, then the tool's own
 * form. A plan that failed passes the first check by and ends in the default case, where its
 * arguments and the reason are shown.
 */
export function StepDetails({ part }: { part: ToolPart }) {
  const { tool, input, changes, status } = part;
  const isFailed = status === "error" || status === "refused";
  // An empty answer from whyNotInBrowser also leads on to whyFailed, which returns the output
  // unchanged if it knows no better words.
  const output = isFailed ? whyNotInBrowser(part) || whyFailed(part.output) : part.output;
  if (tool === "todowrite" && !isFailed) return <Plan items={list(input.todos).map(record)} />;
  // One change with a diff is enough. This must come before the switch, or a finished edit would
  // be shown from its arguments instead of from what has changed in the file.
  if (changes.some(({ diff }) => diff)) return <Diff changes={changes} />;
  switch (tool) {
    case "write":
      return (
        <>
          <Written name={text(input.filePath)} content={text(input.content)} />
          {isFailed && <Output text={output} />}
        </>
      );
    case "edit":
      // Only an edit without a recorded diff gets here, so the change is put together from the
      // arguments, and the output below tells what became of it.
      return (
        <>
          <Diff changes={[{ path: "", isDeleted: false, movedTo: "", diff: wantedChange(input) }]} />
          <Output text={output} />
        </>
      );
    case "bash":
      return (
        <>
          <Output text={text(input.command)} />
          <Output text={output || (status === "completed" ? "It wrote nothing." : "")} />
        </>
      );
    case "read":
    case "glob":
    case "grep":
    case "list":
    case "invalid":
      return <Output text={output} />;
    case "tidewell_docs_search":
      return <Markdown text={output} />;
    case "task":
      // The pattern removes the tags around the result, such as `<task id="1">` and
      // `</task_result>`, and keeps the text between them. The `\b` spares longer names such as
      // `<tasks>`.
      return (
        <>
          <Output text={text(input.prompt)} />
          <Markdown text={output.replace(/<\/?task(?:_result)?\b[^>]*>/g, "").trim()} />
        </>
      );
    default:
      return (
        <>
          <Values of={shownInput(part)} />
          <Answer output={output} />
        </>
      );
  }
}

function Written({ name, content }: { name: string; content: string }) {
  return /\.(md|markdown)$/i.test(name) ? <Markdown text={content} /> : <Output text={content} />;
}

function Markdown({ text }: { text: string }) {
  if (!text) return null;
  return (
    <div class="step-text">
      <AgentText text={text} />
    </div>
  );
}

/** Returns the change that the agent wants, for an edit that isn't made yet, or could not be. */
function wantedChange({ oldString, newString }: ToolPart["input"]): string {
  // With the flags `gm`, `^` matches at the start of each line, so "a\nb" becomes "-a\n-b".
  return `${text(oldString).replace(/^/gm, "-")}\n${text(newString).replace(/^/gm, "+")}`;
}

function Output({ text }: { text: string }) {
  // Trimming serves the test only. The text is drawn with its own spaces, as the indentation of
  // code and tables depends on them.
  return text.trim() ? <pre>{text}</pre> : null;
}

function Plan({ items }: { items: JsonRecord[] }) {
  return (
    <ul class="step-plan">
      {items.map(({ content, status }, index) => (
        <li key={index} class={status === "completed" ? "quiet-text" : undefined}>
          <span aria-hidden="true">{MARKS.get(text(status)) ?? "○"}</span> {text(content)}
        </li>
      ))}
    </ul>
  );
}

/** Shows an answer as a list of values if it is JSON, as many tools give it. */
function Answer({ output }: { output: string }) {
  // Other JSON, such as a list or a bare number, stays as the text that it came as.
  const value = output.startsWith("{") ? parseJsonOrNothing(output) : undefined;
  return isRecord(value) ? <Values of={value} /> : <Output text={output} />;
}

function Values({ of: values }: { of: JsonRecord }) {
  // Only missing and empty values are left out: 0, false and null are answers, too.
  const rows = Object.entries(values).filter(([, value]) => value !== undefined && value !== "");
  if (rows.length === 0) return null;
  return (
    <dl class="step-values">
      {rows.map(([name, value]) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd dir="auto">{typeof value === "string" ? value : JSON.stringify(value, null, 1)}</dd>
        </div>
      ))}
    </dl>
  );
}
