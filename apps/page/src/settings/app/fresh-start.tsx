// Resets the app, as if it had just been installed. The paths that will be deleted are shown before.
import { useState } from "preact/hooks";
import { isRecord, list, record, text, texts } from "../../server/values.ts";
import type { Entry, EntryProps } from "../entry.ts";
import { Group, Problem, Read } from "../parts.tsx";
import { useAnswer, useTask } from "../tasks.ts";

function FreshStart({ needs: { desktop, server, appName } }: EntryProps) {
  const [preserveBootstrap, setPreserved] = useState(true);
  const [isAsking, setAsking] = useState(false);
  const plan = useAnswer(
    async () => record(await desktop?.nuke.preview({ preserveBootstrap })),
    String(preserveBootstrap),
  );
  const task = useTask();
  const begin = () =>
    task.run(async () => {
      const { errors } = record(await desktop?.nuke.execute({ preserveBootstrap }));
      const [first] = list(errors).map(record);
      if (first)
        throw new Error(`Not everything could be removed: ${text(first.path)}: ${text(first.message)}`);
    });
  return (
    <Read answer={plan} server={server}>
      {({ deletePaths, leftPaths, bootstrapPath }) => (
        <>
          <Group title="This stays">
            <ul class="facts">
              <li>The folders of your workspaces, with all files in them</li>
              <li>The engine's program</li>
              {preserveBootstrap && <li>How your organisation has set up this app</li>}
            </ul>
            <label class="check">
              <input
                type="checkbox"
                checked={preserveBootstrap}
                disabled={task.isBusy}
                onChange={({ currentTarget }) => {
                  setAsking(false);
                  setPreserved(currentTarget.checked);
                }}
              />
              <span title={text(bootstrapPath)}>Keep the organisation's set-up</span>
            </label>
          </Group>
          <LeftPaths paths={list(leftPaths).map(record)} />
          <Group
            title="This goes"
            hint="Conversations, the list of workspaces, settings, keys and sign-ins. Nobody can bring them back."
          >
            <details class="checks">
              <summary>What is removed from this computer ({texts(deletePaths).length})</summary>
              <ul class="paths">
                {texts(deletePaths).map((path) => (
                  <li key={path}>{path}</li>
                ))}
              </ul>
            </details>
          </Group>
          {isAsking ? (
            <section class="finding finding-failed" role="alertdialog" aria-label="Begin anew?">
              <h3>Remove all of this and restart {appName}?</h3>
              <div class="buttons">
                <button type="button" autofocus disabled={task.isBusy} onClick={() => setAsking(false)}>
                  Cancel
                </button>
                <button
                  type="button"
                  class="bad"
                  disabled={task.isBusy}
                  onClick={({ detail }) => detail < 2 && void begin()}
                >
                  {task.isBusy ? "Removing …" : "Remove and restart"}
                </button>
              </div>
            </section>
          ) : (
            <div class="buttons">
              <button type="button" onClick={() => setAsking(true)}>
                Begin anew …
              </button>
            </div>
          )}
          <Problem of={{ ...task, again: async () => false }} server={server} />
        </>
      )}
    </Read>
  );
}

/** Lists paths that can't be removed before anything is done: keys and conversations may be among them. */
function LeftPaths({ paths }: { paths: Record<string, unknown>[] }) {
  if (paths.length === 0) return null;
  return (
    <section class="finding finding-failed" aria-label="What can't be removed">
      <h3>This can't be removed</h3>
      <p>
        There may be keys and conversations in it. Look at it, and delete it yourself once the app has ended.
      </p>
      <ul class="paths">
        {paths.map(({ path, message }) => (
          <li key={text(path)}>
            {text(path)}: {text(message)}
          </li>
        ))}
      </ul>
    </section>
  );
}

export const freshStartEntry: Entry = {
  id: "fresh-start",
  title: "Fresh start",
  isOfApp: true,
  isThere: async ({ desktop }) => isRecord(await desktop?.nuke.preview({ preserveBootstrap: true })),
  View: FreshStart,
};
