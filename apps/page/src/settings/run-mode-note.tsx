// Tells before the first message what the agent may do here, as the engine itself says, and offers to have it ask.
import { useEffect } from "preact/hooks";
import { afterReturn } from "../cards/focus.ts";
import type { State } from "../model/state.ts";
import { list, number, record, text, texts } from "../server/values.ts";
import type { SettingsNeeds } from "./entry.ts";
import { LeftOutSettings } from "./left-out-settings.tsx";
import { Problem } from "./parts.tsx";
import { SETTLED_MS, useAnswer, useReturn, useTask, WAITING_MS } from "./tasks.ts";

const DEEDS = [
  { key: "edit", does: "changes files", toDo: "change files" },
  { key: "shell", does: "runs commands", toDo: "run commands" },
];

type Deeds = typeof DEEDS;

const PHRASES: [action: string, phrase: (deeds: Deeds) => string][] = [
  ["allow", (deeds) => `${deeds.map(({ does }) => does).join(" and ")} without asking`],
  ["ask", (deeds) => `asks before it ${deeds.map(({ does }) => does).join(" or ")}`],
  ["deny", (deeds) => `may not ${deeds.map(({ toDo }) => toDo).join(" or ")}`],
];

interface Props {
  needs: SettingsNeeds;
  state: State;
}

/** Keeps its place even without a text, as the message field above must not move. */
export function RunModeNote({ needs, state }: Props) {
  const { phase, workspaces, workspaceId, settings } = state;
  const isRemote = workspaces.find(({ id }) => id === workspaceId)?.isRemote;
  // Read again when the settings close, where the rules may have changed.
  const canRead = phase.name === "ready" && settings === undefined && !isRemote;
  return (
    <div class="run-mode-note">
      {isRemote && <p>The other computer decides what the agent may do without asking.</p>}
      {canRead && <Rules key={workspaceId} needs={needs} state={state} />}
      {canRead && (
        <LeftOutSettings
          key={`left out of ${workspaceId}`}
          {...{ server: needs.server, workspaceId, phase }}
        />
      )}
    </div>
  );
}

function Rules({ needs: { server, store }, state: { workspaceId, phase } }: Props) {
  const base = `/workspace/${encodeURIComponent(workspaceId)}/permissions`;
  const answer = useAnswer(async () => {
    const [state, rules] = await Promise.all([server.read(`${base}/mode`), server.read(`${base}/effective`)]);
    return { state: record(state), rows: record(rules).rows };
    // Read again when the phase changes: new rules come with a reload of the engine, which makes the page ready anew.
  }, phase);
  // Read when the person returns, as settings files are changed in other windows.
  useReturn(answer.reload);
  const { mode, supported, choices, refreshPending, refusedSettings } = answer.value?.state ?? {};
  const mistake = text(refusedSettings);
  const isWaiting = refreshPending === true && !mistake;
  // A mistake may stay for days, so look less often whether it is mended.
  const pauseMs = mistake ? SETTLED_MS : isWaiting ? WAITING_MS : undefined;
  useEffect(() => {
    const timer = pauseMs && setInterval(answer.reload, pauseMs);
    return () => clearInterval(timer);
  }, [pauseMs]);
  const task = useTask(answer.reload);
  const beAsked = () => task.run(() => server.change("PUT", `${base}/mode`, { mode: "approve" }));
  if (!answer.value) return null;
  const canBeAsked = mode !== "approve" && (supported === true || texts(choices).includes("approve"));
  return (
    <>
      <p aria-live="polite">
        {describeRules(answer.value.rows)}
        {(task.isBusy || isWaiting || mistake) && " New settings aren't in force yet."}
        {mistake && ` ${mistake}`}
      </p>
      {canBeAsked && (
        <button type="button" class="plain" disabled={task.isBusy} onClick={afterReturn(beAsked)}>
          Ask before everything
        </button>
      )}
      <button type="button" class="plain" onClick={() => store.set({ settings: "permissions" })}>
        Permissions …
      </button>
      <Problem of={task} server={server} />
    </>
  );
}

function describeRules(rows: unknown): string {
  const rowOf = (key: string) => record(list(rows).find((row) => record(row).key === key));
  const phrases = PHRASES.flatMap(([action, phrase]) => {
    const deeds = DEEDS.filter(({ key }) => rowOf(key).action === action);
    return deeds.length > 0 ? [phrase(deeds)] : [];
  });
  const hasExceptions = DEEDS.some(({ key }) => number(rowOf(key).exceptions) > 0);
  const line = `Here the agent ${phrases.join(", and ")}${hasExceptions ? ", with exceptions" : ""}.`;
  // What was allowed in other conversations doesn't show in the engine's rules, so mention it.
  const asks = DEEDS.some(({ key }) => rowOf(key).action === "ask");
  return asks ? `${line} What you have always allowed in another conversation may still hold.` : line;
}
