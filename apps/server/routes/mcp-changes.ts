// The common part of all changes of a workspace's MCP servers: the question to the host, and the answer.
import type { JsonRecord } from "@tidewell/base/values.ts";
import { runtimeMcpEntries } from "../engine/sync/mcp/mcp-registration.ts";
import { listMcp, shownMcpItems } from "../mcp/entries/listing.ts";
import { listLocalManagedMcpConnectionsSafe } from "../mcp/managed/vault.ts";
import { isCloudName } from "../platform/model/cloud-names.ts";
import type { ReloadTrigger } from "../platform/model/types.ts";
import { tidewellConfigPath } from "../workspace/records/files.ts";
import { clientWrite, type Outcome, type WriteContext } from "./client-write.ts";

interface ServerChange {
  action: string;
  summary: string;
  /** The servers by name, as shown to the host. */
  server: JsonRecord;
  /** Makes the change, and sends it to the engine, as the answer contains the servers' state there. */
  act: () => Promise<Pick<Outcome, "summary"> & Partial<Outcome> & { trigger?: ReloadTrigger }>;
}

/** Changes a workspace's servers once the host has agreed, and answers with the list as it is then. */
export function changeServers(context: WriteContext, { action, summary, server, act }: ServerChange) {
  const { config, workspace } = context;
  return clientWrite(context, {
    action,
    target: tidewellConfigPath(workspace.path),
    ask: { summary, details: { mcp: server } },
    async act() {
      const { trigger, ...outcome } = await act();
      const reload = trigger && { reason: "mcp" as const, trigger };
      const list = async () => ({
        items: shownMcpItems(await listMcp(config, workspace.id, workspace.path)),
      });
      return { reload, answer: list, ...outcome };
    },
  });
}

/** Returns the server with this name, so that the host sees its program or address. */
export async function knownServer({ config, workspace }: WriteContext, name: string): Promise<JsonRecord> {
  const { connections } = await listLocalManagedMcpConnectionsSafe(config, workspace.id);
  const managed = connections.find((one) => one.name === name);
  if (managed) return { [name]: { url: managed.serverUrl } };
  const items = await listMcp(config, workspace.id, workspace.path);
  const listed = items.find((item) => item.name === name);
  if (listed || isCloudName(name)) return { [name]: listed?.config ?? null };
  // Look among the servers of the engine's further files as well.
  const [[, entry] = []] = await runtimeMcpEntries(config, workspace, [name]);
  return { [name]: entry ?? null };
}

export function trigger(name: string, action: ReloadTrigger["action"]): ReloadTrigger {
  return { type: "mcp", name, action };
}
