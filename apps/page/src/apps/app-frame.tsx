// Shows an App. It runs isolated, on a page of the local server, and all its requests come here first.
import { useEffect, useMemo, useRef, useState } from "preact/hooks";
import { Card } from "../cards/card.tsx";
import { isRecord, number, reason, record } from "../server/values.ts";
import { Consent, type Question } from "./consent.ts";
import {
  type AppHost,
  type AppPlace,
  answerApp,
  darkScheme,
  isStale,
  type McpApp,
  sandboxUrl,
  theme,
} from "./mcp-app.ts";

const MIN_HEIGHT = 40;
const MAX_HEIGHT = 640;
const FIRST_HEIGHT = 160;
/** JSON-RPC code for failures that the host itself reports. */
const FAILED = -32000;
const LASTING =
  "It asks by itself. After a yes it may use this tool again, with other details too, until it is closed.";

/** Input and result of the tool that shows the App. */
export interface ToolRun {
  input: unknown;
  result: unknown;
}

interface FrameProps {
  app: McpApp;
  /** Name of the server for people. */
  owner: string;
  /** When this changes, the App is sent the new run. */
  run: ToolRun;
  place: AppPlace;
  openLink: (url: string) => Promise<void>;
  reopen: () => void;
}

interface OpenQuestion extends Question {
  answer(isAllowed: boolean): void;
}

export function AppFrame({ app, owner, run, place, openLink, reopen }: FrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const isListening = useRef(false);
  const latestRun = useRef(run);
  latestRun.current = run;
  const [height, setHeight] = useState(FIRST_HEIGHT);
  const [question, setQuestion] = useState<OpenQuestion>();
  const [isOver, setOver] = useState(false);
  // Stay with the first address: after a restart the server has another one, and a new document would be empty.
  const sandbox = useMemo(() => sandboxUrl(place, app), [app]);
  const send = (message: object) => frame.current?.contentWindow?.postMessage(message, sandbox.origin);
  const tellRun = () => {
    const { input, result } = latestRun.current;
    send(notification("tool-input", { arguments: input }));
    send(notification("tool-result", result));
  };
  useEffect(() => {
    const consent = new Consent(async (asked) => {
      const isAllowed = await new Promise<boolean>((answer) => setQuestion({ ...asked, answer }));
      setQuestion(undefined);
      return isAllowed;
    });
    const conversation: Conversation = {
      app,
      place,
      host: { openLink, consent },
      send,
      begin() {
        isListening.current = true;
        tellRun();
      },
      resize: (wanted) => setHeight(Math.min(Math.max(wanted, MIN_HEIGHT), MAX_HEIGHT)),
      end: () => setOver(true),
    };
    const onMessage = ({ source, data }: MessageEvent) => {
      const target = frame.current?.contentWindow;
      if (target && source === target && isRecord(data)) void receive(data, conversation);
    };
    window.addEventListener("message", onMessage);
    return () => window.removeEventListener("message", onMessage);
  }, [app, place]);
  useEffect(() => {
    if (isListening.current) tellRun();
  }, [run]);
  useEffect(() => {
    // Scroll to the question only if the person is using the App: otherwise they are reading or writing elsewhere.
    if (question && document.activeElement === frame.current)
      frame.current?.nextElementSibling?.scrollIntoView({ block: "nearest" });
  }, [question]);
  useEffect(() => {
    const scheme = darkScheme();
    const tell = () => send(notification("host-context-changed", { theme: theme() }));
    scheme.addEventListener("change", tell);
    return () => scheme.removeEventListener("change", tell);
  }, [app]);
  return (
    <div class="app">
      <iframe ref={frame} src={sandbox.href} title={`App of ${owner}`} style={{ height: `${height}px` }} />
      {question && (
        <Card
          key={question.wish}
          text={question.isLasting && LASTING}
          title={`The App of ${owner} wants to ${question.wish}`}
          details={[question.details]}
        >
          <button type="button" class="primary" onClick={() => question.answer(true)}>
            {question.isLasting ? "Allow while it is open" : "Allow once"}
          </button>
          <button type="button" onClick={() => question.answer(false)}>
            Don't
          </button>
        </Card>
      )}
      {isOver && (
        <p class="stopped" role="status">
          This App has been open for too long, or its server has changed.{" "}
          <button type="button" onClick={reopen}>
            Open it again
          </button>
        </p>
      )}
    </div>
  );
}

interface Conversation {
  app: McpApp;
  place: AppPlace;
  host: AppHost;
  send: (message: object) => void;
  /** Lets the App receive messages from now on. */
  begin: () => void;
  resize: (height: number) => void;
  /** Makes the server refuse further calls from this App. */
  end: () => void;
}

async function receive(message: Record<string, unknown>, conversation: Conversation) {
  const { id, method } = message;
  const { app, send, begin, resize, end } = conversation;
  const params = record(message.params);
  if (method === "ui/notifications/sandbox-proxy-ready") {
    send({ method: "ui/notifications/sandbox-resource-ready", params: { html: app.html } });
  } else if (method === "ui/notifications/initialized") {
    begin();
  } else if (method === "ui/notifications/size-changed") {
    resize(number(params.height));
  } else if (typeof method === "string" && id !== undefined) {
    const answer = await answerApp({ method, params }, conversation).then(
      (result) => ({ result }),
      (error: unknown) => {
        if (isStale(error)) end();
        return { error: { code: FAILED, message: reason(error) } };
      },
    );
    send({ jsonrpc: "2.0", id, ...answer });
  }
}

function notification(name: string, params: unknown): object {
  return { jsonrpc: "2.0", method: `ui/notifications/${name}`, params };
}
