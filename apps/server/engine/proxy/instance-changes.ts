// What clients do to a folder's instance in the engine, past the server. They can have it thrown away: new turns wait for
// the end of that, and what the server had given the instance has to be given to the next one. And they sign in to MCP
// servers there, which then are not as the server has known them.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { readEnginePath } from "../calls/path.ts";
import { duringInstanceDisposal } from "../process/instance-disposal.ts";
import { instanceKeeper } from "./instance-keeper.ts";

interface Write {
  config: ServerConfig;
  workspace: WorkspaceInfo | undefined;
  proxyPath: string;
}

/** A client may wait longer for the engine's answer; new turns don't. */
const DISPOSAL_MS = 30_000;

/** Sends a write. */
export async function sendChanging(write: Write, send: () => Promise<Response>): Promise<Response> {
  const { config, workspace, proxyPath } = write;
  const { plain } = readEnginePath(proxyPath);
  if (!workspace || !isLocal(workspace)) return send();
  const isOfAll = plain === "/global/dispose";
  if (isOfAll || plain === "/instance/dispose") {
    const answer = send();
    for (const one of isOfAll ? config.workspaces.filter(isLocal) : [workspace]) {
      const forget = () => instanceKeeper(config)?.instanceLost(config, one);
      const dispose = () => withDeadline(DISPOSAL_MS, () => answer).finally(forget);
      duringInstanceDisposal(config, resolveOpencodeDirectory(one), dispose).catch(() => {});
    }
    return answer;
  }
  const response = await send();
  if (plain.startsWith("/mcp/")) await instanceKeeper(config)?.serversChanged(config, workspace);
  return response;
}

function isLocal({ workspaceType }: WorkspaceInfo): boolean {
  return workspaceType !== "remote";
}
