// Signs in to an MCP server. The person does that in their own web browser.
import { useEffect, useRef, useState } from "preact/hooks";
import { Refusal, send } from "../../server/request.ts";
import { record, text } from "../../server/values.ts";
import type { SettingsNeeds } from "../entry.ts";

/** Opens the page to sign in to a managed server. The local server learns by itself when that is done. */
export async function openSignIn({ workbench }: SettingsNeeds, start: unknown): Promise<void> {
  const url = text(record(start).authorizeUrl);
  if (!url) return;
  if (!/^https?:\/\//i.test(url)) throw new Error("The server names no page on which to sign in.");
  await workbench.openLink(url);
}

/** Returns undefined if a managed sign-in is refused for one of these reasons. The engine can then try its own. */
export async function unlessRefused(start: Promise<unknown>, ...codes: string[]): Promise<unknown> {
  return start.catch((error: unknown) => {
    if (!(error instanceof Refusal && codes.includes(error.code))) throw error;
  });
}

export interface EngineSignIn {
  /** Name of the server whose sign-in is under way. */
  name?: string;
  failure?: unknown;
  begin(name: string): void;
}

/**
 * Signs in to a server whose sign-in the engine keeps. The engine itself opens the page in the browser, and answers
 * when all is over. It goes on waiting even if the request is cancelled, so this keeps only the latest one open:
 * browsers have few connections.
 */
export function useEngineSignIn(
  { workbench }: SettingsNeeds,
  base: string,
  done: () => Promise<void>,
): EngineSignIn {
  const [state, setState] = useState<Omit<EngineSignIn, "begin">>({});
  const waiting = useRef<AbortController | undefined>(undefined);
  useEffect(() => () => waiting.current?.abort(), []);
  const authenticate = async (name: string, signal: AbortSignal) => {
    const { address } = workbench.connection;
    if (!address) throw new Error("The local server isn't running.");
    await send(address, "POST", `${base}/opencode/mcp/${encodeURIComponent(name)}/auth/authenticate`, {
      signal,
    });
    await done();
  };
  const begin = (name: string) => {
    waiting.current?.abort();
    waiting.current = new AbortController();
    const { signal } = waiting.current;
    setState({ name });
    authenticate(name, signal).then(
      () => signal.aborted || setState({}),
      (error: unknown) => signal.aborted || setState({ failure: explain(name, error) }),
    );
  };
  return { ...state, begin };
}

/**
 * Explains a failure. The engine doesn't say whether the sign-in was refused, abandoned or cut off, or whether the server
 * has none.
 */
function explain(name: string, error: unknown): unknown {
  if (!(error instanceof Refusal) || error.status < 500) return error;
  return new Error(
    `The sign-in to ${name} wasn't completed. Try again. If the server wants a key instead, write that into the file, as said above. If you have added the server here, remove it first.`,
  );
}
