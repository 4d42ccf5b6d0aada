// Cards for what waits for the person's decision. None of them takes the keyboard: whoever is writing must not
// allow something by the next Enter.
import type { ComponentChildren } from "preact";
import type { State } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import type { Approval, PermissionRequest, Question } from "../server/shapes.ts";
import { plainText } from "./plain-text.ts";

/**
 * Titles by kind of permission. A kind that isn't listed here still gets a card, as PermissionCard
 * then puts its name into a general sentence.
 */
const ASKS = new Map([
  ["edit", "The agent wants to change a file"],
  ["bash", "The agent wants to run a command"],
  ["read", "The agent wants to read a file"],
  ["external_directory", "The agent wants to work outside this folder"],
]);

/**
 * Approvals are shown whichever conversation is open, as they belong to a workspace. Permissions
 * and questions appear only in their own conversation.
 */
export function Requests({ state, workbench }: { state: State; workbench: Workbench }) {
  const { conversationId, permissions, questions, approvals } = state;
  const isHere = (request: { conversationId: string }) => request.conversationId === conversationId;
  return (
    <div class="requests" aria-live="polite">
      {approvals.map((approval) => (
        <ApprovalCard key={approval.id} approval={approval} workbench={workbench} state={state} />
      ))}
      {permissions.filter(isHere).map((request) => (
        <PermissionCard key={request.id} request={request} workbench={workbench} />
      ))}
      {questions.filter(isHere).map((question) => (
        <QuestionCard key={question.id} question={question} workbench={workbench} />
      ))}
    </div>
  );
}

function PermissionCard({ request, workbench }: { request: PermissionRequest; workbench: Workbench }) {
  const { id, permission, patterns, always } = request;
  const title = ASKS.get(permission) ?? `The agent asks for "${plainText(permission)}"`;
  // What "always" would cover: ["git *", "ls"] becomes "git *, ls". An empty list gives "", which
  // leaves out both the hint and the label on the button. A lone "*" is named in the hint only.
  const scope = always.map(plainText).join(", ");
  return (
    <Card title={title} details={patterns}>
      <button type="button" class="primary" onClick={() => void workbench.reply(id, "once")}>
        Allow once
      </button>
      <button
        type="button"
        title={scope && `Allows without asking: ${scope}`}
        onClick={() => void workbench.reply(id, "always")}
      >
        Always allow{scope && scope !== "*" && <code class="scope">{scope}</code>}
      </button>
      <button type="button" onClick={() => void workbench.reply(id, "reject")}>
        Reject
      </button>
    </Card>
  );
}

function ApprovalCard(props: { approval: Approval; state: State; workbench: Workbench }) {
  const { approval, state, workbench } = props;
  const { id, workspaceId, summary, details, paths } = approval;
  const workspace = state.workspaces.find((one) => one.id === workspaceId);
  // Names the workspace only if it isn't the open one, such as " in Website". If the id is not in
  // the list, the title says nothing of a place.
  const where = workspace && workspaceId !== state.workspaceId ? ` in ${workspace.name}` : "";
  return (
    <Card
      title={`A program asks for a change${where}`}
      text={summary}
      details={details ? [...paths, "", details] : paths}
    >
      <button type="button" class="primary" onClick={() => void workbench.decide(id, "allow")}>
        Allow
      </button>
      <button type="button" onClick={() => void workbench.decide(id, "deny")}>
        Deny
      </button>
    </Card>
  );
}

/** How an answer is given differs between engines; skipping does not, and the next message can hold the answer. */
function QuestionCard({ question, workbench }: { question: Question; workbench: Workbench }) {
  return (
    <Card title="The agent has a question" text={question.question}>
      <button type="button" onClick={() => void workbench.skipQuestion(question.id)}>
        Skip, and answer in a message
      </button>
    </Card>
  );
}

interface CardProps {
  title: string;
  text?: string;
  /**
   * Lines of one preformatted block. ApprovalCard puts an empty line between the paths and the
   * details; an empty list draws no block.
   */
  details?: readonly string[];
  children: ComponentChildren;
}

/** The second click of a double click may land on the next card, which nobody has read yet. */
export const ignoreRepeatedClick = (event: MouseEvent) => {
  // `detail` counts the clicks in a row: 1 for the first, 2 for the second of a double click, and
  // 0 for a press by keyboard, which therefore passes. It has to run in the capture phase, since
  // stopping the event there keeps it from ever reaching the button.
  if (event.detail > 1) event.stopPropagation();
};

/** Whoever has decided goes on writing. */
const returnToComposer = () => document.querySelector("textarea")?.focus();

/**
 * The frame that all three kinds of card share. It passes text and details through plainText
 * itself, so callers hand them over as they came. A click runs the button's own action first and
 * then bubbles up to the surrounding element, which moves the focus to the page's first textarea.
 * A repeated click is stopped on its way down, so it does neither.
 */
function Card({ title, text, details = [], children }: CardProps) {
  return (
    <section class="card" aria-label={title}>
      <h2>{title}</h2>
      {text && <p>{plainText(text)}</p>}
      {details.length > 0 && <pre>{details.map(plainText).join("\n")}</pre>}
      {/* biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: for its buttons */}
      <div class="buttons" onClickCapture={ignoreRepeatedClick} onClick={returnToComposer}>
        {children}
      </div>
    </section>
  );
}
