// Shows the workspace's shell below the conversation.
import { isShortcut, SHORTCUTS, shortcutLabel } from "@tidewell/types/shortcuts.ts";
import { useEffect, useRef, useState } from "preact/hooks";
import { isForBrowser, returnToComposer } from "../cards/focus.ts";
import { Icon } from "../cards/icons.tsx";
import type { Workspace } from "../server/shapes.ts";
import { reason } from "../server/values.ts";
import type { Terminals } from "./terminals.ts";

/** Returns whether the panel is open, and the function that opens and closes it. The panel's key does the same. */
export function useTerminalPanel(terminals: Terminals | undefined): [isOpen: boolean, toggle: () => void] {
  const [isOpen, setOpen] = useState(terminals?.isPanelOpen ?? false);
  const toggle = () =>
    setOpen((before) => {
      if (terminals) {
        terminals.isPanelOpen = !before;
        terminals.takesKeys = !before;
      }
      // After a click on the button, return to the message field. A person who is writing in another field or on a
      // website stays there.
      const isWriting = document.activeElement?.matches("input, textarea") || isForBrowser();
      if (before && !isWriting) returnToComposer();
      return !before;
    });
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      if (!isShortcut(event, SHORTCUTS.terminal)) return;
      event.preventDefault();
      event.stopPropagation();
      if (!event.repeat) toggle();
    };
    // Listen before the terminal, which would take the key itself.
    if (terminals) window.addEventListener("keydown", onKey, true);
  }, []);
  return [isOpen, toggle];
}

interface Props {
  terminals: Terminals;
  workspace: Workspace;
  close: () => void;
}

export function TerminalPanel({ terminals, workspace, close }: Props) {
  const place = useRef<HTMLDivElement>(null);
  const [problem, setProblem] = useState<string>();
  const [start, setStart] = useState(0);
  useEffect(() => {
    let isShown = true;
    let hide = () => {};
    const show = async () => {
      const screen = await terminals.open(workspace);
      if (!isShown || !place.current) return;
      hide = screen.show(place.current, terminals.takesKeys);
      terminals.takesKeys = false;
      const exitCode = await screen.exit;
      if (!isShown) return;
      // Close without a message if the person has worked in the shell: they have ended it, whatever the exit code of
      // the last command.
      if (exitCode === 0 || screen.isUsed) close();
      else setProblem(`The shell did not start (${exitCode}).`);
    };
    setProblem(undefined);
    show().catch((error) => setProblem(reason(error)));
    return () => {
      isShown = false;
      hide();
    };
  }, [workspace.id, start]);
  const startAgain = () => {
    terminals.takesKeys = true;
    setStart(start + 1);
  };

  return (
    <section class="terminal-panel" aria-label="Terminal">
      <header>
        <h2 title={workspace.path}>Terminal</h2>
        <button
          type="button"
          class="plain"
          title="End the shell"
          onClick={() => void terminals.end(workspace)}
        >
          <Icon name="stop" />
        </button>
        <button
          type="button"
          class="plain"
          title={`Hide the terminal (${shortcutLabel(SHORTCUTS.terminal)})`}
          onClick={close}
        >
          <Icon name="down" />
        </button>
      </header>
      <div class="terminal-place" ref={place} />
      {problem && (
        <p class="notice notice-error" role="alert">
          <span>{problem}</span>
          <button type="button" autofocus onClick={startAgain}>
            Start again
          </button>
        </p>
      )}
    </section>
  );
}
