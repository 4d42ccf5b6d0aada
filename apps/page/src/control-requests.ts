// Takes commands of other programs from the server and answers them. The desktop app has a way of its own for these.
import type { ControlSurface } from "./control.ts";
import { untilShown } from "./model/workspaces.ts";
import { ask, Refusal, readJson, type ServerAddress, send } from "./server/request.ts";
import { list, record, text } from "./server/values.ts";

const RETRY_MS = 3_000;
/** Undefined if the page came over plain HTTP from another computer. Then nobody sends commands. */
const locks: LockManager | undefined = navigator.locks;
/** Longer pause for a person who may only read: no command comes to them. */
const REFUSED_RETRY_MS = 60_000;

/**
 * Waits for commands as long as the page lives. A browser makes only six connections to a server, for all pages
 * together. So a hidden page doesn't ask, and of several visible ones only one waits.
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

/** Asks for the next command, unless the page was hidden while it waited for its turn. */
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
  // Don't wait for these answers: a command may wait for the person, and the next one must not wait with it.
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
