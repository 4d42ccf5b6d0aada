// How a folder becomes a workspace: by the system's dialog, or by its path where there is none.
import { useState } from "preact/hooks";
import type { Workbench } from "../model/workbench.ts";
import { Icon } from "./icons.tsx";

export function FolderForm({ workbench, onDone }: { workbench: Workbench; onDone?: () => void }) {
  const [path, setPath] = useState("");
  if (workbench.canPickFolder) {
    const pick = () => {
      onDone?.();
      void workbench.pickFolder();
    };
    return (
      <button type="button" class="open-folder" onClick={pick}>
        <Icon name="plus" /> Open a folder
      </button>
    );
  }
  const submit = async () => {
    if (!path.trim()) return;
    onDone?.();
    if (await workbench.openFolder(path.trim())) setPath("");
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
        aria-label="Path of a folder on the server's computer"
        placeholder="/path/to/a/folder"
        spellcheck={false}
      />
      <button type="submit" disabled={!path.trim()}>
        Open
      </button>
    </form>
  );
}
