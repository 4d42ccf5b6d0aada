// Which of the agent's tools belong to Apps. The engine knows nothing of Apps, so its plugin asks at each message and
// after each tool of a server. No launch or call is ever decided by this: an answer that is a minute old will do.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { McpListItem } from "../entries/listing.ts";
import { projectedMcpToolName } from "../entries/tool-names.ts";
import { isManagedGatewayRuntimeEntry } from "../managed/gateway-entry.ts";
import { withCatalogProbeTimeout } from "./catalog.ts";
import { remoteUrl, withRemoteClient } from "./connection.ts";
import type { AppHostInput } from "./host.ts";
import { configuredServers } from "./servers.ts";
import { isOfferedToModel, listTools, type McpTool, soundResourceUri } from "./tools.ts";

/** By the engine's ids. */
export interface AppTools {
  /** Their results go to an App. */
  showing: string[];
  /** Not for the model. */
  hidden: string[];
}

const NONE: AppTools = { showing: [], hidden: [] };
const FRESH_MS = 60_000;
const AFTER_FAILURE_MS = 10_000;
/** A person's message waits this long, and only for a server that has never been asked. */
const FIRST_WAIT_MS = 2000;

/** By workspace, then by entry: a changed entry is another server. */
const serversOf = perConfigState(() => new Map<string, Map<string, ServerTools>>());

export async function listAppTools(input: AppHostInput): Promise<AppTools> {
  const workspaces = serversOf(input.serverConfig);
  const entries = (await configuredServers(input)).filter(
    ({ config }) => remoteUrl(config) && !isManagedGatewayRuntimeEntry(config),
  );
  const before = workspaces.get(input.workspaceId);
  const servers = new Map<string, ServerTools>();
  for (const entry of entries) {
    const key = JSON.stringify([entry.name, entry.config]);
    servers.set(key, before?.get(key) ?? new ServerTools(entry));
  }
  workspaces.set(input.workspaceId, servers);
  const all = await Promise.all([...servers.values()].map((server) => server.read()));
  return { showing: all.flatMap(({ showing }) => showing), hidden: all.flatMap(({ hidden }) => hidden) };
}

class ServerTools {
  readonly #entry: McpListItem;
  #known: AppTools | undefined;
  #asking: Promise<void> | undefined;
  #freshUntil = 0;

  constructor(entry: McpListItem) {
    this.#entry = entry;
  }

  async read(): Promise<AppTools> {
    if (this.#freshUntil <= performance.now()) {
      this.#asking ??= this.#ask().finally(() => {
        this.#asking = undefined;
      });
    }
    if (!this.#known) await withDeadline(FIRST_WAIT_MS, async () => this.#asking).catch(() => {});
    return this.#known ?? NONE;
  }

  /** Of a server that fails, what it said last still holds. */
  async #ask(): Promise<void> {
    const { name, config } = this.#entry;
    const tools = await withCatalogProbeTimeout(() => withRemoteClient(config, listTools)).catch(
      () => undefined,
    );
    this.#known = tools ? sortOut(name, tools) : (this.#known ?? NONE);
    this.#freshUntil = performance.now() + (tools ? FRESH_MS : AFTER_FAILURE_MS);
  }
}

function sortOut(serverName: string, tools: McpTool[]): AppTools {
  const ids = (some: McpTool[]) => some.map(({ name }) => projectedMcpToolName(serverName, name));
  return {
    showing: ids(tools.filter(soundResourceUri)),
    hidden: ids(tools.filter((tool) => !isOfferedToModel(tool))),
  };
}
