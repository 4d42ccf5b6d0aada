// Cards for what waits for the person's decision. None of them takes the keyboard: whoever is writing must not
// allow something by the next Enter.
import type { Memory } from "../model/memory.ts";
import { requestsHere } from "../model/requests.ts";
import type { State } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import type { Approval, PermissionRequest } from "../server/shapes.ts";
import { Card } from "./card.tsx";
import { nameChange } from "./change-words.ts";
import { plainName, plainText } from "./plain-text.ts";
import { QuestionCard } from "./question-card.tsx";

const ASKS = new Map([
  ["edit", "The agent wants to change a file"],
  ["bash", "The agent wants to run a command"],
  ["read", "The agent wants to read a file"],
  ["external_directory", "The agent wants to work outside this folder"],
  ["doom_loop", "The agent has done the same several times. Should it go on?"],
  ["task", "The agent wants to hand over a part of the work"],
  ["webfetch", "The agent wants to read a page of the web"],
  ["websearch", "The agent wants to search the web"],
  ["skill", "The agent wants to use a skill"],
]);

interface Props {
  state: State;
  workbench: Workbench;
  memory: Memory;
}

export function Requests({ state, workbench, memory }: Props) {
  const { permissions, questions } = state;
  return (
    <div class="requests" aria-live="polite">
      <Approvals state={state} workbench={workbench} />
      {requestsHere(permissions, state).map((request) => (
        <PermissionCard key={request.id} request={request} workbench={workbench} />
      ))}
      {requestsHere(questions, state).map((question) => (
        <QuestionCard key={question.id} question={question} workbench={workbench} memory={memory} />
      ))}
    </div>
  );
}

/** Other programs ask, whatever the person is looking at. */
export function Approvals({ state, workbench }: { state: State; workbench: Workbench }) {
  return (
    <>
      {state.approvals.map((approval) => (
        <ApprovalCard key={approval.id} approval={approval} workbench={workbench} state={state} />
      ))}
    </>
  );
}

function PermissionCard({ request, workbench }: { request: PermissionRequest; workbench: Workbench }) {
  const { id, permission, patterns, always } = request;
  // A server's tool could be called like one of these. It asks for "*", which they never do.
  const words = patterns.join() === "*" ? undefined : ASKS.get(permission);
  const title = words ?? `The agent wants to use "${plainText(permission)}"`;
  const scope = always.map(plainText).join(", ");
  return (
    <Card title={title} details={patterns}>
      <button type="button" class="primary" onClick={() => void workbench.answers.reply(id, "once")}>
        Allow once
      </button>
      <button
        type="button"
        title={scope && `Allows without asking: ${scope}`}
        onClick={() => void workbench.answers.reply(id, "always")}
      >
        Always allow{scope && scope !== "*" && <code class="scope">{scope}</code>}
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
