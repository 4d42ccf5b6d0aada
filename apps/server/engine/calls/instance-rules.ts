// Has an engine load a folder with our rules of permission. While the MCP servers of the folder's last instance are
// still ending, the engine builds the next instance without what our plugins add to the settings, and would keep it.
import { MAX_TIMER_MS, withDeadline } from "@tidewell/base/deadline.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { instanceDisposal } from "../process/instance-disposal.ts";
import { scopeWorkspaceOpencodeRequest } from "./headers.ts";
import { readEngineRequest } from "./path.ts";
import type { EngineRequest } from "./request.ts";
import type { SendToEngine } from "./session-folder.ts";

/** What is known of the folders in an engine. */
export interface EngineFolders {
  config: ServerConfig;
  /** Folders that the engine has loaded. By itself, it doesn't read them again. */
  loaded: Set<string>;
  /** The first loading of folders, with our rules. Only of the server's own engines of the first generation. */
  loading: Map<string, Promise<boolean>>;
  /** Folders that the engine keeps loading without our rules. No turn begins there. */
  withoutRules: Set<string>;
  /** Counts the requests by which the engine may have dropped a folder. */
  drops: number;
}

/** How often an engine may build an instance without our rules. It has never needed more than two. */
const BUILDS = 5;

/**
 * Resolves once the engine has loaded the folder. Returns false if our rules don't hold there: the engine's answers
 * then lack `rulesMark`. Requests that come at the same time share the loading, so only their own limits end their
 * wait: a folder's programs may take minutes to start.
 */
export function loadedWithRules(
  engine: EngineFolders,
  rulesMark: string,
  folder: string,
  request: Omit<EngineRequest, "facts">,
  send: SendToEngine,
): Promise<boolean> {
  const { signal, timeoutMs = MAX_TIMER_MS } = request;
  const loading =
    engine.loading.get(folder) ??
    load(engine, rulesMark, folder, request, send).finally(() => engine.loading.delete(folder));
  engine.loading.set(folder, loading);
  // Nobody hears of a failure if the signal has fired already.
  loading.catch(() => {});
  return withDeadline(timeoutMs, () => loading, { signal });
}

/** Has the engine build the folder's instance, and build it anew as long as our rules are missing. */
async function load(
  engine: EngineFolders,
  rulesMark: string,
  folder: string,
  { url, headers }: Omit<EngineRequest, "facts">,
  send: SendToEngine,
): Promise<boolean> {
  const ask = (method: string, path: string) => {
    const login = new Map([...headers].filter(([name]) => name === "authorization"));
    const scoped = scopeWorkspaceOpencodeRequest(login, "", folder);
    const target = new URL(`${path}${scoped.search}`, url).href;
    return send({ url: target, facts: readEngineRequest(method, path), headers: scoped.headers });
  };
  for (let builds = 0; builds < BUILDS; ) {
    await instanceDisposal(engine.config, folder);
    const { drops } = engine;
    const agents = await ask("GET", "/agent");
    const text = await agents.text();
    if (engine.drops !== drops) continue;
    // The request itself will get the reason.
    if (!agents.ok) return true;
    if (text.includes(rulesMark)) {
      engine.loaded.add(folder);
      return true;
    }
    builds += 1;
    await (await ask("POST", "/instance/dispose")).text();
  }
  engine.withoutRules.add(folder);
  return false;
}
