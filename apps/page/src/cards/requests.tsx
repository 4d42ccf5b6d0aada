// Cards that wait for the person's decision. None of them takes the focus, so that a person who is writing doesn't
// allow something by the next Enter.
import type { Browser } from "../model/browser.ts";
import type { Memory } from "../model/memory.ts";
import { browserQuestions, requestsHere } from "../model/requests.ts";
import type { State } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import type { Approval, PermissionRequest } from "../server/shapes.ts";
import { Card } from "./card.tsx";
import { nameChange } from "./change-words.ts";
import { Diff } from "./diff.tsx";
import { describePermission } from "./permission-words.ts";
import { plainName, plainText } from "./plain-text.ts";
import { QuestionCard } from "./question-card.tsx";

interface Props {
  state: State;
  workbench: Workbench;
  memory: Memory;
  browser: Browser | undefined;
}

export function Requests({ state, workbench, memory, browser }: Props) {
  const { permissions, questions } = state;
  return (
    <div class="requests">
      <Approvals state={state} workbench={workbench} />
      {requestsHere(permissions, state).map((request) => (
        <PermissionCard key={request.id} request={request} workbench={workbench} />
      ))}
      {requestsHere(questions, state).map((question) => (
        <QuestionCard key={question.id} question={question} workbench={workbench} memory={memory} />
      ))}
      {browser && <HiddenQuestion state={state} workbench={workbench} browser={browser} />}
    </div>
  );
}

/** Requests of other programs, shown whatever the person is looking at. */
export function Approvals({ state, workbench }: { state: State; workbench: Workbench }) {
  return (
    <>
      {state.approvals.map((approval) => (
        <ApprovalCard key={approval.id} approval={approval} workbench={workbench} state={state} />
      ))}
    </>
  );
}

/** Leads to a question that stands in the place of a tab, while another tab or none is in sight. */
function HiddenQuestion({ state, workbench, browser }: Omit<Props, "memory"> & { browser: Browser }) {
  const { browser: view, conversationId } = state;
  const seen = view?.isOpen ? view.activeTabId : undefined;
  const hidden = requestsHere(browserQuestions(view), state).find(({ tabId }) => tabId !== seen);
  if (!hidden) return null;
  const show = (event: MouseEvent) => {
    // Keep the card from moving the focus to the message field: the question takes the focus when it appears, but never
    // from that field.
    event.stopPropagation();
    // The tab may belong to another conversation, which the open one has begun for a part of its work.
    if (hidden.conversationId !== conversationId) void workbench.conversations.open(hidden.conversationId);
    void browser.showTab(hidden.tabId, hidden.conversationId);
  };
  return (
    <Card key={hidden.id} title="There is a question for you in the browser">
      <button type="button" class="primary" onClick={show}>
        Show it
      </button>
    </Card>
  );
}

function PermissionCard({ request, workbench }: { request: PermissionRequest; workbench: Workbench }) {
  const { id, changes } = request;
  const { title, details, always } = describePermission(request);
  const body = (
    <>
      <Diff changes={changes} />
      {always && <p class="small">{plainText(always)}</p>}
    </>
  );
  return (
    <Card title={title} details={details} body={body}>
      <button type="button" class="primary" onClick={() => void workbench.answers.reply(id, "once")}>
        Allow once
      </button>
      <button type="button" onClick={() => void workbench.answers.reply(id, "always")}>
        Always allow
      </button>
      <button type="button" onClick={() => void workbench.answers.reply(id, "reject")}>
        Reject
      </button>
    </Card>
  );
}

function ApprovalCard(props: { approval: Approval; state: State; workbench: Workbench }) {
  const { approval, state, workbench } = props;
  const { id, workspaceId, summary, details } = approval;
  const paths = approval.paths.map(plainName);
  const workspace = state.workspaces.find((one) => one.id === workspaceId);
  const where = workspace && workspaceId !== state.workspaceId ? ` in ${workspace.name}` : "";
  return (
    <Card
      title={`A program asks for a change${where}`}
      text={nameChange(summary)}
      details={details ? [...paths, "", details] : paths}
    >
      <button type="button" class="primary" onClick={() => void workbench.answers.decide(id, "allow")}>
        Allow
      </button>
      <button type="button" onClick={() => void workbench.answers.decide(id, "deny")}>
        Deny
      </button>
    </Card>
  );
}
