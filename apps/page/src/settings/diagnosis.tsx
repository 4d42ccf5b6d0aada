// Why the agent can't do something: the server looks, and says what to do about the first thing that is wrong.
import { useState } from "preact/hooks";
import { plainText } from "../cards/plain-text.ts";
import { list, record, text } from "../server/values.ts";
import type { Entry, EntryProps } from "./entry.ts";
import { hasSession } from "./organisation/membership.ts";
import { Group, Problem } from "./parts.tsx";
import { useTask } from "./tasks.ts";

/** The page sees nothing of the organisation's connections that the server could not see itself. */
const REQUEST = {
  organizationConnectionsProbe: { status: "skipped", code: "not_attempted", totalCount: 0, truncated: false },
  organizationConnections: [],
};

/**
 * The words for a check's status. A status that isn't listed here is shown as the server wrote it.
 */
const RESULTS = new Map([
  ["passed", "Fine"],
  ["warning", "Look here"],
  ["failed", "Wrong"],
  ["skipped", "Not checked"],
]);

/** It warns always: only a turn of the agent could prove it. */
const UNPROVABLE = "engine-plugin-tools";

/** What the server misses of an organisation, as codes of its checks; without one there is nothing to miss. */
const ORGANISATION_MISSING = new Set([
  "runtime_config_not_initialized",
  "runtime_config_unavailable",
  "cloud_mcp_missing",
]);

interface Check {
  id: string;
  status: string;
  message: string;
  action: string;
}

/**
 * Asks nothing until the button is pressed. The report is kept as it came, and `Report` interprets
 * it anew on each render.
 */
function Diagnosis({ needs, base }: EntryProps) {
  const { server } = needs;
  const [report, setReport] = useState<unknown>();
  const [isSignedIn, setSignedIn] = useState(false);
  const [isCopied, setCopied] = useState(false);
  const task = useTask();
  const run = () =>
    task.run(async () => {
      setCopied(false);
      // Asked before the report, so that the sign-in is up to date when the new report appears. If
      // either request fails, the previous report stays on the page.
      setSignedIn(await hasSession(needs));
      setReport(await server.ask("POST", `${base}/diagnostics/agent-context`, REQUEST));
    });
  const copy = () =>
    task.run(async () => {
      // Copies the report as received, so a check that the page shows as "Not checked" keeps the
      // server's own status in the copy.
      await navigator.clipboard.writeText(JSON.stringify(report, null, 2));
      setCopied(true);
    });
  return (
    <Group hint="Checks whether the agent of this workspace has the tools of the organisation and of its servers, and if not, why.">
      <div class="buttons">
        <button type="button" class="primary" disabled={task.isBusy} onClick={() => void run()}>
          {task.isBusy && <span class="working-dot" aria-hidden="true" />}
          {report ? "Check again" : "Check now"}
        </button>
        {report !== undefined && (
          <button type="button" onClick={() => void copy()}>
            {isCopied ? "Copied" : "Copy report"}
          </button>
        )}
      </div>
      <Problem of={task} server={server} />
      {report !== undefined && <Report report={report} isSignedIn={isSignedIn} />}
    </Group>
  );
}

function Report({ report, isSignedIn }: { report: unknown; isSignedIn: boolean }) {
  const { checks, connect } = record(report);
  const { globalCloudMcpPresent, selectedWorkspaceCloudMcpPresent } = record(connect);
  // One sign of an organisation is enough: a session, or its tools being set up for all workspaces
  // or for this one. Only a literal `true` counts in the report.
  const hasOrganisation =
    isSignedIn || globalCloudMcpPresent === true || selectedWorkspaceCloudMcpPresent === true;
  // The statuses are adjusted before the search below, so that a check that proves nothing can't
  // become the headline.
  const all = list(checks).map((check) => readCheck(record(check), hasOrganisation));
  // A failure wins over a warning that stands before it: of warning, passed and failed, the third
  // is named. Among equals, the server's order decides.
  const first =
    all.find(({ status }) => status === "failed") ?? all.find(({ status }) => status === "warning");
  return (
    <div role="status">
      {first ? (
        <section class={`finding finding-${first.status}`} aria-label="What is wrong">
          <h3>{plainText(first.message)}</h3>
          <p>{plainText(first.action)}</p>
        </section>
      ) : (
        <section class="finding" aria-label="Result">
          <h3>Nothing is wrong.</h3>
          {!hasOrganisation && (
            <p>You are not signed in to an organisation, so its tools were not looked for.</p>
          )}
        </section>
      )}
      <details class="checks">
        <summary>All {all.length} checks</summary>
        <ul class="facts">
          {all.map(({ id, status, message }) => (
            <li key={id}>
              <span>{plainText(message)}</span>
              <span class={`verdict verdict-${status}`}>{RESULTS.get(status) ?? status}</span>
            </li>
          ))}
        </ul>
      </details>
    </div>
  );
}

function readCheck(check: Record<string, unknown>, hasOrganisation: boolean): Check {
  const id = text(check.id);
  // Such checks stay in the list but count as "skipped". For example, a failed "cloud_mcp_missing"
  // becomes "skipped" without an organisation, and stays "failed" with one. The unprovable check
  // is skipped in both cases.
  const saysNothing = id === UNPROVABLE || (!hasOrganisation && ORGANISATION_MISSING.has(text(check.code)));
  return {
    id,
    status: saysNothing ? "skipped" : text(check.status),
    message: text(check.message),
    action: text(check.action),
  };
}

export const diagnosisEntry: Entry = { id: "diagnosis", title: "Why can't the agent …?", View: Diagnosis };
