// The whole page.
import { SHORTCUTS, shortcutLabel } from "@tidewell/types/shortcuts.ts";
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { returnToComposer } from "../cards/focus.ts";
import { Icon } from "../cards/icons.tsx";
import { Notices } from "../cards/notices.tsx";
import { Requests } from "../cards/requests.tsx";
import type { FileActions } from "../files/file-actions.ts";
import { FileMenu } from "../files/file-menu.tsx";
import { isOfAutomation } from "../model/automations.ts";
import type { Browser } from "../model/browser.ts";
import type { ConnectLinks } from "../model/connect-links.ts";
import { draftOf, type Memory } from "../model/memory.ts";
import { lacksModel } from "../model/models.ts";
import type { State, Store } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import type { SettingsNeeds } from "../settings/entry.ts";
import { SignInGate } from "../settings/organisation/gate.tsx";
import { RunModeNote } from "../settings/run-mode-note.tsx";
import { SettingsPage } from "../settings/settings-page.tsx";
import { TerminalPanel, useTerminalPanel } from "../terminal/panel.tsx";
import type { Terminals } from "../terminal/terminals.ts";
import { BrowserBorder } from "./browser-border.tsx";
import { BrowserButton } from "./browser-button.tsx";
import { useLayout } from "./browser-layout.ts";
import { BrowserPanel } from "./browser-panel.tsx";
import { Composer } from "./composer.tsx";
import { Sidebar } from "./sidebar.tsx";
import { SidebarButton } from "./sidebar-button.tsx";
import { Spoken, SpokenCalls } from "./spoken.tsx";
import { Transcript } from "./transcript.tsx";
import { Welcome } from "./welcome.tsx";

const BROWSER_WIDTH = "browser:width";

export interface AppProps {
  appName: string;
  store: Store;
  workbench: Workbench;
  memory: Memory;
  links: ConnectLinks | undefined;
  /** The next three exist only in the desktop app. */
  terminals: Terminals | undefined;
  files: FileActions | undefined;
  browser: Browser | undefined;
  settings: SettingsNeeds;
}

export function App({ state, ...props }: AppProps & { state: State }) {
  // The gate takes the place of the whole page, so Main loses its state. The browser's width and
  // the open terminal panel come back from memory when Main is mounted again.
  if (state.signIn === "needed") return <SignInGate state={state} needs={props.settings} />;
  // Compare with undefined, not for truth: the sidebar opens the settings with an empty page name,
  // which counts as open. Main stays mounted behind the settings and keeps its state, while inert
  // keeps the keyboard and the pointer out of it.
  const isInSettings = state.settings !== undefined;
  return (
    <>
      <div class="behind-settings" inert={isInSettings}>
        <Main state={state} {...props} />
      </div>
      {isInSettings && <SettingsPage state={state} needs={props.settings} />}
      {/* Never hidden: screen readers read all of it again when it comes back. */}
      <Spoken key={state.conversationId} messages={state.messages} isNew={state.hasBegunHere} />
      <SpokenCalls state={state} />
    </>
  );
}

function Main({ state, ...props }: AppProps & { state: State }) {
  const { appName, store, workbench, memory, links, terminals, files, browser, settings } = props;
  const { desktop } = settings;
  // Set only while the browser is open. The layout, the panel and its border all depend on this
  // one value.
  const view = browser && state.browser?.isOpen ? state.browser : undefined;
  // isSidebarToggled means that the sidebar departs from the default for the window's width. A
  // wide window shows the sidebar until it is toggled, and a narrow one hides it until then. So
  // the sidebar is hidden when isNarrow and isSidebarToggled differ, and lies over the
  // conversation when both are true.
  const { isSidebarToggled, isNarrow, classNames, toggleSidebar, hideNarrowSidebar } = useLayout(!!view);
  const [isTerminalOpen, toggleTerminal] = useTerminalPanel(terminals);
  /** Width of the browser. Empty until the person has moved the border. */
  const [browserWidth, setBrowserWidth] = useState(() => memory.recall(BROWSER_WIDTH));
  // The state moves the border at once, and the memory gives the width back when Main is mounted
  // again. Both hold whole pixels as text: 412.6 becomes "413".
  const moveBorder = (width: number) => {
    setBrowserWidth(String(Math.round(width)));
    memory.keep(BROWSER_WIDTH, String(Math.round(width)));
  };
  const openSettings = (page: string) => store.set({ settings: page });
  // This hook must stay above the early return below, as hooks have to run in the same order at
  // every render.
  const fieldNumber = useFieldNumber(state);

  const openConversation = (id: string) => {
    hideNarrowSidebar();
    void workbench.conversations.open(id);
    // Set the focus here, as the conversation may be open already.
    returnToComposer();
  };

  // Built once for two places: above the message field, or under the welcome when no folder is
  // open.
  const notices = (
    <Notices state={state} store={store} workbench={workbench} links={links} desktop={desktop} />
  );
  const { phase, workspaceId, conversationId, conversations, workspaces, sending } = state;
  // Below this point workspaceId is set, which the draft's name and the search for the workspace
  // rely on.
  if (!workspaceId || phase.name === "needs-token") {
    return (
      <div class="alone">
        <Welcome appName={appName} state={state} store={store} workbench={workbench} desktop={desktop} />
        {phase.name === "no-folder" && notices}
      </div>
    );
  }

  // A first message that is still being sent has no conversation id yet. It counts as content, so
  // the transcript replaces the greeting as soon as the message is on its way, not only when the
  // conversation exists.
  const isEmpty = !conversationId && !sending.some((one) => !one.conversationId);
  const title = conversations.find(({ id }) => id === conversationId)?.title;
  const workspace = workspaces.find(({ id }) => id === workspaceId);
  const draftName = draftOf(workspaceId, conversationId);
  // Shells start on the desktop, in the workspace's path, so a remote workspace gets neither the
  // button nor the panel. isTerminalOpen isn't reset by this, so an open panel returns with the
  // next local workspace.
  const shells = workspace?.isRemote ? undefined : terminals;
  // The keys below decide what survives a change of conversation. Transcript has the
  // conversation's id and starts afresh with each one, while Composer has the field's number,
  // which can stay the same. The panel is mounted only while it is open, so toggling is enough to
  // close it.
  return (
    <div class={`frame ${classNames}`} style={browserWidth && { "--browser-width": `${browserWidth}px` }}>
      {isSidebarToggled && isNarrow && <SidebarShade close={hideNarrowSidebar} />}
      <Sidebar
        state={state}
        workbench={workbench}
        openConversation={openConversation}
        openSettings={() => openSettings("")}
      />
      <main class={isEmpty ? "main main-empty" : "main"}>
        <header>
          <SidebarButton state={state} isHidden={isNarrow !== isSidebarToggled} toggle={toggleSidebar} />
          <h1 dir="auto">{title}</h1>
          {isOfAutomation(title) && <span class="origin">Started by an automation</span>}
          {shells && (
            <button
              type="button"
              class="plain terminal-toggle"
              aria-label="Terminal"
              title={shortcutLabel(SHORTCUTS.terminal)}
              aria-pressed={isTerminalOpen}
              onClick={toggleTerminal}
            >
              <Icon name="terminal" />
            </button>
          )}
          {browser && <BrowserButton view={state.browser} browser={browser} />}
        </header>
        {isEmpty ? (
          <div class="greeting">
            <MissingModel lack={lacksModel(state)} openModels={() => openSettings("models")} />
            <h2>
              What shall we do in <span>{workspace?.name}</span>?
            </h2>
          </div>
        ) : (
          <Transcript
            key={conversationId}
            state={state}
            workbench={workbench}
            openModels={() => openSettings("models")}
          />
        )}
        <div class="column dock">
          {notices}
          <Requests state={state} workbench={workbench} memory={memory} browser={browser} />
          <Composer
            key={fieldNumber}
            draftName={draftName}
            state={state}
            memory={memory}
            workbench={workbench}
            openSettings={openSettings}
          />
          {isEmpty && <RunModeNote needs={settings} state={state} />}
        </div>
        {shells && workspace && isTerminalOpen && (
          <TerminalPanel terminals={shells} workspace={workspace} close={toggleTerminal} />
        )}
        {files && <FileMenu files={files} />}
      </main>
      {browser && view && (
        <>
          <BrowserPanel
            view={view}
            browser={browser}
            isCovered={state.settings !== undefined || (isSidebarToggled && isNarrow)}
          />
          <BrowserBorder setWidth={moveBorder} />
        </>
      )}
    </div>
  );
}

/**
 * Numbers the message fields. A conversation that begins keeps the field of its first message, in which an input method
 * may be putting letters together.
 */
function useFieldNumber({ workspaceId, conversationId, hasBegunHere }: State): number {
  const draftName = draftOf(workspaceId, conversationId);
  // A ref, not state, because the new number is needed in the same render that finds the new draft
  // name.
  const last = useRef({ draftName, number: 0 });
  // Sending the first message changes the draft name from that of the workspace's new conversation
  // to that of the conversation now begun. With hasBegunHere set, number 3 stays 3 and the field
  // is kept. Opening another conversation without it gives 4, and so a new field. The name is
  // stored in both cases, or a later render with hasBegunHere unset would count the same change.
  if (last.current.draftName !== draftName)
    last.current = { draftName, number: last.current.number + (hasBegunHere ? 0 : 1) };
  return last.current.number;
}

const LACKS = {
  none: "The agent has no language model yet, so it can't answer.",
  scripted: "Until you set up a language model, a short script answers and only repeats what you write.",
};

/** Stands above the greeting, so that the message field doesn't move when it appears. */
function MissingModel({
  lack,
  openModels,
}: {
  /**
   * Tied to the keys of LACKS, so the compiler refuses a kind of lack that has no text.
   */
  lack: keyof typeof LACKS | undefined;
  openModels: () => void;
}) {
  if (!lack) return null;
  return (
    <div class="missing-model" role="status">
      <p>{LACKS[lack]}</p>
      <button type="button" class="primary" onClick={openModels}>
        Set up a model
      </button>
    </div>
  );
}

/**
 * Covers the conversation while the sidebar lies over it in a narrow window. A click beside the sidebar, or Escape,
 * closes it.
 */
function SidebarShade({ close }: { close: () => void }) {
  // The listener is added once and keeps the close function of the first render, so that function
  // must go on working after later renders.
  useLayoutEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // An open popover gets Escape first. The sidebar stays until the key is pressed again.
      if (event.key !== "Escape" || document.querySelector(":popover-open")) return;
      event.stopPropagation();
      close();
    };
    // Handle Escape before it stops the agent.
    window.addEventListener("keydown", onKey, true);
    // The capture flag must be the same as when the listener was added, or it would not be
    // removed.
    return () => window.removeEventListener("keydown", onKey, true);
  }, []);
  // Keep the keyboard out of what the sidebar covers. The bar above stays usable, as it has the button that closes the
  // sidebar.
  useLayoutEffect(() => {
    // This effect has no dependency list, so it runs after every render and also covers elements
    // that have since been added to main. The list is a fixed snapshot, so the cleanup frees
    // exactly the elements that this run covered.
    const covered = document.querySelectorAll<HTMLElement>("main > :not(header)");
    for (const element of covered) element.inert = true;
    return () => {
      for (const element of covered) element.inert = false;
    };
  });
  // Move the focus into the sidebar, and back when nothing else has taken it.
  useLayoutEffect(() => {
    const sidebar = document.querySelector("#sidebar");
    // Prefer the conversation that is open now. If the list marks none, the button for a new one
    // gets the focus.
    const open = sidebar?.querySelector<HTMLElement>(".conversations [aria-current]");
    (open ?? sidebar?.querySelector<HTMLElement>(".new"))?.focus();
    // Cleanups run in the order of their effects, so the message field is no longer inert when the
    // focus returns to it. Keep this effect below the one that sets inert. Focus that has already
    // left the sidebar stays where it is.
    return () => {
      if (sidebar?.contains(document.activeElement)) returnToComposer();
    };
  }, []);
  // Serves the pointer only, so it is hidden from screen readers. The keyboard has Escape and the
  // button in the bar.
  return <div class="sidebar-shade" onClick={close} aria-hidden="true" />;
}
