// Takes what programs ask of the page by way of the server. In the desktop app they have a way of their own.
import type { ControlSurface } from "./control.ts";
import { untilShown } from "./model/workspaces.ts";
import { ask, Refusal, readJson, type ServerAddress, send } from "./server/request.ts";
import { list, record, text } from "./server/values.ts";

const RETRY_MS = 3_000;
/** Missing where the page came over plain HTTP from another computer. There nobody waits. */
const locks: LockManager | undefined = navigator.locks;
/** Whoever may only read is not asked for anything. */
const REFUSED_RETRY_MS = 60_000;

/**
 * For as long as the page lives. Browsers make six connections to a server for all of its pages together, so a page that
 * nobody sees asks for nothing, and of several that are seen only one waits for requests.
 */
export async function answerControlRequests(
  surface: ControlSurface,
  address: () => ServerAddress | undefined,
): Promise<never> {
  for (;;) {
    await untilShown();
    let pauseMs = 0;
    try {
      const server = address();
      if (!server) pauseMs = RETRY_MS;
      else if (locks) await locks.request("control-requests", () => waitForNext(surface, server));
      else {
        await answerNext(surface, server);
        pauseMs = RETRY_MS;
      }
    } catch (error) {
      pauseMs = error instanceof Refusal ? REFUSED_RETRY_MS : RETRY_MS;
    }
    await new Promise((resolve) => setTimeout(resolve, pauseMs));
  }
}

/** Another page may have had its turn until now, and this one been hidden meanwhile. */
async function waitForNext(surface: ControlSurface, server: ServerAddress): Promise<void> {
  if (!document.hidden) await answerNext(surface, server, "?wait=1");
}

async function answerNext(surface: ControlSurface, server: ServerAddress, query = ""): Promise<void> {
  const hidden = new AbortController();
  const onChange = () => document.hidden && hidden.abort();
  document.addEventListener("visibilitychange", onChange);
  const { signal } = hidden;
  const items = await send(server, "GET", `/ui-control/pending${query}`, { signal })
    .then(readJson)
    .finally(() => document.removeEventListener("visibilitychange", onChange));
  const answers = list(record(items).items).map(async (item) => {
    const { id, kind, input } = record(item);
    const result = await act(surface, text(kind), input).catch((error) => ({ ok: false, error: `${error}` }));
    await ask(server, "POST", `/ui-control/requests/${encodeURIComponent(text(id))}/reply`, {
      body: { result },
    });
  });
  // A command may wait for the person; the next request doesn't wait for it.
  for (const answer of answers) answer.catch(() => {});
}

async function act(surface: ControlSurface, kind: string, input: unknown): Promise<unknown> {
  switch (kind) {
    case "snapshot":
      return { ok: true, ...surface.snapshot() };
    case "actions":
      return { ok: true, actions: surface.listActions() };
    case "context":
      return { ok: true, context: surface.context() };
    case "query":
      return surface.query(input);
    case "command":
      return surface.command(input);
    case "execute":
      return surface.execute(text(record(input).actionId), record(input).args);
    default:
      return { ok: false, error: `Unknown Velmora control command: ${kind}` };
  }
}
