// The page that finds out why the agent can't do something, and says what to do about it.
import { useEffect, useState } from "preact/hooks";
import { plainText } from "../../cards/plain-text.ts";
import { copyText } from "../copy-text.ts";
import type { Entry, EntryProps } from "../entry.ts";
import { recallOrganisation } from "../organisation/hand-over.ts";
import { Group, Problem } from "../parts.tsx";
import { useTask } from "../tasks.ts";
import { type Diagnosis, diagnose } from "./look.ts";

/** Pause between looks after something was found: the person may be mending it. */
const AGAIN_MS = 20_000;

/**
 * A status without an entry here is shown under its own name.
 */
const RESULTS = new Map([
  ["passed", "Fine"],
  ["warning", "Look here"],
  ["failed", "Wrong"],
  ["skipped", "Not checked"],
]);

function DiagnosisPage({ needs, base }: EntryProps) {
  const { server, store, memory } = needs;
  const [found, setFound] = useState<Diagnosis>();
  const [isCopied, setCopied] = useState(false);
  const task = useTask();
  const run = () =>
    task.run(async () => {
      setCopied(false);
      // Read from the store at each run, so that a repeated look takes in turns that have failed
      // since. `diagnose` uses them to name the file of a broken tool.
      const failures = [...store.get().failedTurns.values()];
      // Undefined if no organisation is remembered. `diagnose` then takes it as false, and missing
      // tools alone count as no fault unless the report shows the cloud's tools set up globally.
      const hasTools = recallOrganisation(memory)?.hasTools;
      setFound(await diagnose(server, base, { failures, hasTools }));
    });
  // A failed look counts as wrong, too, so it is repeated like one that found a cause. Before the
  // first look both are undefined, and no timer runs.
  const isWrong = found?.cause !== undefined || task.failure !== undefined;
  useEffect(() => {
    if (!isWrong) return;
    // A hidden page skips its turn, but the timer goes on, so looking resumes by itself within 20
    // seconds of the page being seen again.
    const timer = setInterval(() => void (document.hidden || run()), AGAIN_MS);
    // Ends the timer when a look finds nothing wrong, and when the person leaves the page.
    return () => clearInterval(timer);
  }, [isWrong]);
  const copy = () =>
    task.run(async () => {
      // The copy holds the server's report untouched, whereas the list on the page shows statuses
      // that `diagnose` has adjusted.
      await copyText(JSON.stringify(found?.report, null, 2));
      setCopied(true);
    });
  // The result is hidden while the task has a failure, so that an older verdict doesn't stand
  // beside it. The copy button stays, as `found` is kept.
  return (
    <Group hint="Checks whether the agent of this workspace has the tools of the organisation and of its servers, and if not, why.">
      <div class="buttons">
        <button type="button" class="primary" disabled={task.isBusy} onClick={() => void run()}>
          {task.isBusy && <span class="working-dot" aria-hidden="true" />}
          {found ? "Check again" : "Check now"}
        </button>
        {found && (
          <button type="button" onClick={() => void copy()}>
            {isCopied ? "Copied" : "Copy report"}
          </button>
        )}
      </div>
      <Problem of={task} server={server} />
      {found && task.failure === undefined && <Result found={found} />}
    </Group>
  );
}

function Result({ found: { cause, hasOrganisation, checks } }: { found: Diagnosis }) {
  return (
    <div role="status">
      {cause ? (
        <section class="finding finding-failed" aria-label="What is wrong">
          <h3>{plainText(cause.title)}</h3>
          <p>{plainText(cause.action)}</p>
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
        <summary>All {checks.length} checks</summary>
        <ul class="facts">
          {checks.map(({ id, status, message }) => (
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

export const diagnosisEntry: Entry = {
  id: "diagnosis",
  title: "Why can't the agent …?",
  View: DiagnosisPage,
};
