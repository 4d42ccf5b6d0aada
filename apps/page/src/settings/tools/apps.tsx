// Opens Apps of the workspace's servers without the agent.
import { useEffect, useRef, useState } from "preact/hooks";
import { AppFrame, type ToolRun } from "../../apps/app-frame.tsx";
import {
  type AppPlace,
  type AppReference,
  callTool,
  type McpApp,
  openApp,
  releaseApp,
} from "../../apps/mcp-app.ts";
import type { SettingsClient } from "../../server/settings-client.ts";
import { list, record, text } from "../../server/values.ts";
import type { Entry, EntryProps } from "../entry.ts";
import { Confirm, Group, Item, Items, Problem, Read } from "../parts.tsx";
import { useAnswer, useTask, useWatch } from "../tasks.ts";
import { explainAppsFailure } from "./app-words.ts";
import { isOrganisationEntry } from "./organisation-entries.ts";

interface AppServer {
  name: string;
  /** Why the server can't be asked for its Apps, or empty. The agent may still have its tools. */
  error: string;
  apps: ListedApp[];
}

interface ListedApp {
  id: string;
  /** Name of the server for people. */
  owner: string;
  title: string;
  description: string;
  reference: AppReference;
  /** Whether the App's tool needs details, which only the agent gives. */
  requiresInput: boolean;
  requiresApproval: boolean;
}

interface OpenedApp {
  app: McpApp;
  place: AppPlace;
  run: ToolRun;
  listed: ListedApp;
}

async function readServers(server: SettingsClient, base: string): Promise<AppServer[]> {
  return (
    list(record(await server.read(`${base}/mcp-apps/list`)).servers)
      .map(record)
      // Leave out the organisation's entry, as its connections are listed under their own names.
      .filter(({ serverName }) => !isOrganisationEntry(text(serverName)))
      .map(({ serverName, displayName, error, apps }) => {
        const name = text(displayName) || text(serverName);
        return {
          name,
          error: explainAppsFailure(text(error)),
          apps: list(apps).map((app) => readApp(record(app), name)),
        };
      })
  );
}

function readApp(app: Record<string, unknown>, owner: string): ListedApp {
  const toolName = text(app.toolName);
  const projectedToolName = text(app.projectedToolName);
  const connectionId = text(app.connectionId);
  return {
    id: projectedToolName,
    owner,
    title: text(app.title) || toolName,
    description: text(app.description),
    reference: connectionId
      ? { launch: { connectionId, toolName, resourceUri: text(app.resourceUri) } }
      : { projectedToolName },
    requiresInput: app.requiresInput === true,
    requiresApproval: app.requiresApproval !== false,
  };
}

function Apps({ needs, base, workspace }: EntryProps) {
  const { server, workbench } = needs;
  const servers = useAnswer(() => readServers(server, base));
  // Look again only after a failure, as each look asks all MCP servers.
  useWatch(async () => void (servers.failure && (await servers.reload())), false);
  const task = useTask();
  const [opened, setOpened] = useState<OpenedApp>();
  useEffect(() => {
    if (!opened) return;
    const { app } = opened;
    return () => void releaseApp(app).catch(() => {});
  }, [opened?.app]);
  // Scroll to the top, where the App or the failure appears: the list may be longer than the window.
  const top = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (opened || task.failure) top.current?.scrollIntoView();
  }, [opened?.app, task.failure]);
  const open = (listed: ListedApp) =>
    task.run(async () => {
      const { address } = workbench.connection;
      if (!address) throw new Error("The local server isn't running.");
      const place = { address, workspaceId: workspace.id, conversationId: null };
      const app = await openApp(place, listed.reference);
      if (!app) throw new Error("The server doesn't offer this App any more.");
      // If the tool may change something, the person has agreed to that by opening the App.
      const call = { name: app.toolName, approved: listed.requiresApproval };
      const result = await callTool(place, app, call).catch((error) => {
        void releaseApp(app).catch(() => {});
        throw error;
      });
      setOpened({ app, place, listed, run: { input: {}, result } });
    });
  const refresh = ({ app, place }: OpenedApp) =>
    task.run(async () => {
      const call = { name: app.toolName, expectedResourceDigest: app.resourceDigest };
      const result = await callTool(place, app, call);
      // The App may have been closed meanwhile.
      setOpened((now) => now && (now.app === app ? { ...now, run: { input: {}, result } } : now));
    });
  // Close an App whose tool may change something: it can be opened again only from the list, which asks first.
  const reopen = ({ listed }: OpenedApp) =>
    listed.requiresApproval ? setOpened(undefined) : void open(listed);
  return (
    <>
      <div ref={top} />
      <Group hint="Some MCP servers show pages of their own. Those that need no details can be opened here.">
        <Problem of={task} server={server} />
        {opened && (
          <>
            <AppFrame
              key={opened.app.launchId}
              {...opened}
              owner={opened.listed.owner}
              openLink={(url) => workbench.openLink(url)}
              reopen={() => reopen(opened)}
            />
            <div class="buttons">
              {opened.app.resourceDigest && (
                <button type="button" disabled={task.isBusy} onClick={() => void refresh(opened)}>
                  Refresh
                </button>
              )}
              <button type="button" onClick={() => setOpened(undefined)}>
                Close
              </button>
            </div>
          </>
        )}
      </Group>
      <Read answer={servers} server={server}>
        {(all) => (
          <Items empty="No server here has Apps.">
            {all.flatMap(({ name, error, apps }) =>
              error
                ? [<Item key={name} name={name} detail={error} state="Shows no Apps" isBad />]
                : apps.map((listed) => (
                    <Item
                      key={listed.id}
                      name={listed.title}
                      detail={[name, listed.description].filter(Boolean).join(": ")}
                    >
                      <OpenButton listed={listed} isBusy={task.isBusy} open={() => void open(listed)} />
                    </Item>
                  )),
            )}
          </Items>
        )}
      </Read>
    </>
  );
}

function OpenButton({ listed, isBusy, open }: { listed: ListedApp; isBusy: boolean; open: () => void }) {
  if (listed.requiresInput) return <span class="quiet-text">Ask the agent for it</span>;
  if (listed.requiresApproval) {
    return <Confirm label="Open" sure="It may change something. Open" isDisabled={isBusy} act={open} />;
  }
  return (
    <button type="button" disabled={isBusy} onClick={open}>
      Open
    </button>
  );
}

export const appsEntry: Entry = { id: "apps", title: "Apps", View: Apps };
