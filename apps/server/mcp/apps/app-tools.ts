// Finds the agent's tools that belong to Apps. The engine doesn't know Apps, so its plugin asks for them at each
// message and after each tool of a server. A result may be a minute old, as no launch or call depends on it.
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

/** The tools, by the engine's ids. */
export interface AppTools {
  /** Tools whose results go to an App. */
  showing: string[];
  /** Tools that the model must not get. */
  hidden: string[];
}

const NONE: AppTools = { showing: [], hidden: [] };
const FRESH_MS = 60_000;
const AFTER_FAILURE_MS = 10_000;
/** How long a person's message waits while a server is asked for the first time. Later messages don't wait. */
const FIRST_WAIT_MS = 2000;

/** The servers by workspace, then by entry. A changed entry counts as another server. */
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

  /** Asks the server. If that fails, its last answer still holds. */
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
