// Shows the App of a tool that the agent has used, within the agent's answer.
import { createContext } from "preact";
import { useContext, useEffect, useMemo, useRef, useState } from "preact/hooks";
import { Refusal } from "../server/request.ts";
import type { ToolPart } from "../server/shapes.ts";
import { AppFrame } from "./app-frame.tsx";
import { type AppPlace, type McpApp, openApp, releaseApp } from "./mcp-app.ts";
import { runOf } from "./tool-run.ts";

/** What Apps in the shown conversation need of the page. Undefined if none can be shown. */
export const ConversationApps = createContext<
  { place: AppPlace; openLink(url: string): Promise<void> } | undefined
>(undefined);

/**
 * Matches the app's own tools, which never have an App. A server with such a name would otherwise get their results,
 * such as a page of the built-in browser.
 */
const OWN_TOOL = /^tidewell(-cloud-uploads)?_/;

/** Refusals that can only come for a tool with an App, by the start of their code. */
const REFUSALS = Object.entries({
  resource_too_large: "It is too large.",
  unsupported_resource_permissions: "It asks for more than Apps get here, such as camera or clipboard.",
  resource_read_failed: "Its server doesn't hand it out.",
  invalid_resource: "Its server sends it in a form that isn't accepted here.",
  ambiguous_tool: "Two servers have a tool of this name.",
});

/** Whether each tool shows an App. Most never do, and an agent uses the same tool over and over. */
const showsApp = new Map<string, false | Promise<boolean>>();
/** How long "no App" holds. The server may only have been away, or may have got an App since. */
const NONE_HOLDS_MS = 60_000;

export function AppOfTool({ part }: { part: ToolPart }) {
  const shown = useContext(ConversationApps);
  const place = useRef<HTMLDivElement>(null);
  const [isInSight, setInSight] = useState(false);
  const [openings, setOpenings] = useState(0);
  /** Null once it is known that the tool has no App. */
  const [app, setApp] = useState<McpApp | null>();
  const [refusal, setRefusal] = useState("");
  const run = useMemo(() => runOf(part), [part.status, part.input, part.output]);
  const problem = run.result === undefined ? "The tool's answer is too large." : refusal;
  const name = `${shown?.place.workspaceId} ${part.tool}`;
  // Only tools of MCP servers have Apps. Their names begin with the server's name and "_".
  const isOfServer = part.tool.includes("_") && !OWN_TOOL.test(part.tool);
  const mayHaveApp = part.status === "completed" && isOfServer && showsApp.get(name) !== false;
  useEffect(() => {
    if (!place.current) return;
    const watcher = new IntersectionObserver((entries) => {
      if (entries.some(({ isIntersecting }) => isIntersecting)) setInSight(true);
    });
    watcher.observe(place.current);
    return () => watcher.disconnect();
  }, [mayHaveApp, shown === undefined]);
  useEffect(() => {
    if (!shown || !isInSight || problem) return;
    const opening = openIfAny(name, () => openApp(shown.place, { projectedToolName: part.tool }));
    let isGone = false;
    opening.then(
      (found) => {
        if (!isGone) setApp(found ?? null);
      },
      (error: unknown) => {
        // Stay silent about any other failure: the tool may have no App, as most have none.
        const known = error instanceof Refusal && REFUSALS.find(([code]) => error.code.startsWith(code));
        if (!isGone && known) setRefusal(known[1]);
      },
    );
    return () => {
      isGone = true;
      void opening.then((found) => found && releaseApp(found)).catch(() => {});
    };
  }, [isInSight, openings]);
  if (!shown || !mayHaveApp || app === null) return null;
  if (problem) return <p class="stopped">This step's App can't be shown. {problem}</p>;
  return (
    <div ref={place}>
      {app && (
        <AppFrame
          key={app.launchId}
          app={app}
          owner={app.serverName}
          run={run}
          reopen={() => setOpenings(openings + 1)}
          {...shown}
        />
      )}
    </div>
  );
}

/** Asks the tool's server once whether the tool has an App. After that, every step opens its own. */
async function openIfAny(name: string, open: () => Promise<McpApp | undefined>): Promise<McpApp | undefined> {
  const known = showsApp.get(name);
  if (known !== undefined) return (await known) ? open() : undefined;
  const opening = open();
  const answer = opening.then(Boolean);
  showsApp.set(name, answer);
  const forget = () => void showsApp.delete(name);
  answer.then((isThere) => {
    if (isThere) return;
    showsApp.set(name, false);
    setTimeout(forget, NONE_HOLDS_MS);
  }, forget);
  return opening;
}
