// How a folder becomes a workspace: by the system's dialog, or by its path where there is none.
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { HEARD_MS } from "../cards/focus.ts";
import { Icon } from "../cards/icons.tsx";
import type { Workbench } from "../model/workbench.ts";

/** Whether to offer the system's dialog. False once the system has failed to show one. */
let hasDialog = true;

export function FolderForm({ workbench, onDone }: { workbench: Workbench; onDone?: () => void }) {
  const [isAsked, setAsked] = useState(false);
  const [hasButton, setButton] = useState(hasDialog && workbench.workspaces.canPickFolder);
  const pick = async () => {
    if (await workbench.workspaces.pickFolder()) return onDone?.();
    hasDialog = false;
    setAsked(true);
    // Remove the button only when the field has had the focus for a moment, or screen readers would miss the move.
    setTimeout(() => setButton(false), HEARD_MS);
  };
  return (
    <>
      {hasButton && (
        <button type="button" class="open-folder" onClick={() => void pick()}>
          <Icon name="plus" /> Open a folder
        </button>
      )}
      {(isAsked || !hasButton) && <PathForm workbench={workbench} onDone={onDone} isAsked={isAsked} />}
    </>
  );
}

interface PathProps {
  workbench: Workbench;
  onDone: (() => void) | undefined;
  /** The person has just wanted to open a folder. */
  isAsked: boolean;
}

/** The typed path. The form disappears while a folder is opened, and shows the path again after a failure. */
let lastPath = "";

function PathForm({ workbench, onDone, isAsked }: PathProps) {
  const [path, setPath] = useState(lastPath);
  const field = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => {
    if (isAsked || lastPath) field.current?.select();
  }, []);
  const submit = async () => {
    if (!path.trim()) return;
    onDone?.();
    lastPath = path;
    if (!(await workbench.workspaces.openFolder(path.trim()))) return;
    lastPath = "";
    setPath("");
  };
  return (
    <form
      class="line-form"
      onSubmit={(event) => {
        event.preventDefault();
        void submit();
      }}
    >
      <input
        value={path}
        onInput={(event) => setPath(event.currentTarget.value)}
        ref={field}
        aria-label="Path of a folder"
        placeholder="/path/to/a/folder"
        spellcheck={false}
      />
      <button type="submit" disabled={!path.trim()}>
        Open
      </button>
    </form>
  );
}
