// The whole page.
import { useEffect, useState } from "preact/hooks";
import type { ConnectLinks } from "../model/connect-links.ts";
import { draftOf, type Memory } from "../model/memory.ts";
import type { State, Store } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import { Composer } from "./composer.tsx";
import { Icon } from "./icons.tsx";
import { Notices } from "./notices.tsx";
import { Requests } from "./requests.tsx";
import { Sidebar } from "./sidebar.tsx";
import { Transcript } from "./transcript.tsx";
import { Welcome } from "./welcome.tsx";

/** As in the style sheet. */
const NARROW = "(max-width: 720px)";

export interface AppProps {
  appName: string;
  store: Store;
  workbench: Workbench;
  memory: Memory;
  links: ConnectLinks | undefined;
}

export function App({ state, ...props }: AppProps & { state: State }) {
  const { appName, store, workbench, memory, links } = props;
  const [isSidebarToggled, setSidebarToggled] = useState(false);
  const toggleSidebar = () => setSidebarToggled((before) => !before);
  useEffect(() => {
    // What is toggled there is hidden where the sidebar has room.
    matchMedia(NARROW).addEventListener("change", () => setSidebarToggled(false));
    window.addEventListener("tidewell:app:toggle-sidebar", toggleSidebar);
  }, []);

  const openConversation = (id: string) => {
    // In a narrow window the sidebar lies over the conversation.
    if (matchMedia(NARROW).matches) setSidebarToggled(false);
    void workbench.openConversation(id);
  };

  const notices = <Notices state={state} store={store} workbench={workbench} links={links} />;
  const { phase, workspaceId, conversationId, conversations, workspaces, busy, sending } = state;
  if (!workspaceId || phase.name === "needs-token") {
    return (
      <div class="alone">
        <Welcome appName={appName} state={state} workbench={workbench} />
        {phase.name === "no-folder" && notices}
      </div>
    );
  }

  const isEmpty = !conversationId && !sending;
  const title = conversations.find(({ id }) => id === conversationId)?.title;
  const workspace = workspaces.find(({ id }) => id === workspaceId);
  const draftName = draftOf(workspaceId, conversationId);
  return (
    <div class={`frame ${isSidebarToggled ? "sidebar-toggled" : ""}`}>
      <Sidebar state={state} workbench={workbench} openConversation={openConversation} />
      <main class={isEmpty ? "main main-empty" : "main"}>
        <header>
          <button type="button" class="plain" aria-label="Show or hide the sidebar" onClick={toggleSidebar}>
            <Icon name="sidebar" />
          </button>
          <h1 dir="auto">{title}</h1>
        </header>
        {isEmpty ? (
          <h2 class="greeting">
            What shall we do in <span>{workspace?.name}</span>?
          </h2>
        ) : (
          <Transcript key={conversationId} state={state} showEarlier={() => workbench.showEarlier()} />
        )}
        <div class="column dock">
          {notices}
          <Requests state={state} workbench={workbench} />
          <Composer
            key={draftName}
            draftName={draftName}
            memory={memory}
            isReady={phase.name === "ready"}
            isWorking={busy.has(conversationId)}
            send={(prompt) => workbench.send(prompt)}
            stop={() => workbench.stop()}
          />
        </div>
      </main>
    </div>
  );
}
