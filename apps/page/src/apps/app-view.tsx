// Shows an App within the agent's answer. It runs shut in, on a page of the local server; all that it asks for comes
// here first.
import { createContext } from "preact";
import { useContext, useEffect, useRef, useState } from "preact/hooks";
import type { ToolPart } from "../server/shapes.ts";
import { isRecord, number, reason, record } from "../server/values.ts";
import { Card } from "../view/card.tsx";
import {
  type AppHost,
  type AppPlace,
  answerApp,
  type McpApp,
  openApp,
  releaseApp,
  sandboxUrl,
} from "./mcp-app.ts";

const MIN_HEIGHT = 40;
const MAX_HEIGHT = 640;
const FIRST_HEIGHT = 160;
/** Of JSON-RPC, for whatever the host has to say itself. */
const FAILED = -32000;

/** Where Apps of the shown conversation live; nothing where none can be shown. */
export const AppsPlace = createContext<{ place: AppPlace; openLink(url: string): Promise<void> } | undefined>(
  undefined,
);

/** Tools that showed no App the last time; most never do. */
const withoutApp = new Set<string>();

export function AppOfTool({ part }: { part: ToolPart }) {
  const shown = useContext(AppsPlace);
  const place = useRef<HTMLDivElement>(null);
  const [isInSight, setInSight] = useState(false);
  const [app, setApp] = useState<McpApp>();
  const name = `${shown?.place.workspaceId} ${part.tool}`;
  // Tools of servers are named after them.
  const mayHaveApp = part.status === "completed" && part.tool.includes("_") && !withoutApp.has(name);
  useEffect(() => {
    if (!place.current) return;
    const watcher = new IntersectionObserver((entries) => {
      if (entries.some(({ isIntersecting }) => isIntersecting)) setInSight(true);
    });
    watcher.observe(place.current);
    return () => watcher.disconnect();
  }, [mayHaveApp]);
  useEffect(() => {
    if (!shown || !isInSight) return;
    const opening = openApp(shown.place, part.tool);
    let isGone = false;
    opening.then(
      (found) => {
        if (!found) withoutApp.add(name);
        if (!isGone) setApp(found);
      },
      // A server that can't be reached shows in its step.
      () => {},
    );
    return () => {
      isGone = true;
      void opening.then((found) => found && releaseApp(shown.place, found)).catch(() => {});
    };
  }, [isInSight]);
  if (!shown || !mayHaveApp) return null;
  return <div ref={place}>{app && <AppFrame app={app} part={part} {...shown} />}</div>;
}

interface FrameProps {
  app: McpApp;
  part: ToolPart;
  place: AppPlace;
  openLink: (url: string) => Promise<void>;
}

interface Question {
  wish: string;
  details: string;
  answer(isAllowed: boolean): void;
}

function AppFrame({ app, part, place, openLink }: FrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const [height, setHeight] = useState(FIRST_HEIGHT);
  const [question, setQuestion] = useState<Question>();
  useEffect(() => {
    const mayDo = (wish: string, details: string) =>
      new Promise<boolean>((resolve) => {
        const answer = (isAllowed: boolean) => {
          setQuestion(undefined);
          resolve(isAllowed);
        };
        setQuestion({ wish, details, answer });
      });
    const host: AppHost = { openLink, mayDo };
    const resize = (wanted: number) => setHeight(Math.min(Math.max(wanted, MIN_HEIGHT), MAX_HEIGHT));
    const onMessage = ({ source, data }: MessageEvent) => {
      const target = frame.current?.contentWindow;
      if (!target || source !== target || !isRecord(data)) return;
      const send = (message: object) => target.postMessage(message, new URL(place.address.baseUrl).origin);
      void receive(data, { app, part, place, host, resize, send });
    };
    window.addEventListener("message", onMessage);
    return () => window.removeEventListener("message", onMessage);
  }, [app]);
  return (
    <div class="app">
      <iframe
        ref={frame}
        src={sandboxUrl(place, app)}
        title={`App of ${app.serverName}`}
        style={{ height: `${height}px` }}
      />
      {question && (
        <Card title={`The App of ${app.serverName} wants to ${question.wish}`} details={[question.details]}>
          <button type="button" class="primary" onClick={() => question.answer(true)}>
            Allow once
          </button>
          <button type="button" onClick={() => question.answer(false)}>
            Don't
          </button>
        </Card>
      )}
    </div>
  );
}

interface Conversation {
  app: McpApp;
  part: ToolPart;
  place: AppPlace;
  host: AppHost;
  resize: (height: number) => void;
  send: (message: object) => void;
}

async function receive(
  message: Record<string, unknown>,
  { app, part, place, host, resize, send }: Conversation,
) {
  const { id, method } = message;
  const params = record(message.params);
  const notify = (name: string, details: object) =>
    send({ jsonrpc: "2.0", method: `ui/notifications/${name}`, params: details });
  if (method === "ui/notifications/sandbox-proxy-ready") {
    send({ method: "ui/notifications/sandbox-resource-ready", params: { html: app.html } });
  } else if (method === "ui/notifications/initialized") {
    notify("tool-input", { arguments: parse(part.input) });
    notify("tool-result", { content: [{ type: "text", text: part.output }] });
  } else if (method === "ui/notifications/size-changed") {
    resize(number(params.height));
  } else if (typeof method === "string" && id !== undefined) {
    const answer = await answerApp({ method, params }, { place, app, host }).then(
      (result) => ({ result }),
      (error: unknown) => ({ error: { code: FAILED, message: reason(error) } }),
    );
    send({ jsonrpc: "2.0", id, ...answer });
  }
}

function parse(printed: string): unknown {
  try {
    return JSON.parse(printed);
  } catch {
    return {};
  }
}
