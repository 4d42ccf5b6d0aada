// Requests by which clients change a folder's instance in the engine. When an instance is disposed of, new turns wait
// until it is gone, and the next instance has to get anew what this server had given the old one. After a sign-in to an
// MCP server, what this server knows of that MCP server is out of date.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import type { EngineRequestFacts } from "../calls/path.ts";
import { duringInstanceDisposal } from "../process/instance-disposal.ts";
import { instanceKeeper } from "./instance-keeper.ts";

interface Write {
  config: ServerConfig;
  workspace: WorkspaceInfo | undefined;
  facts: EngineRequestFacts;
}

/** The longest that new turns wait for the end of an instance. */
const DISPOSAL_MS = 30_000;

/** Sends the request, and does what its change to the instance calls for. */
export async function sendWithInstanceChange(write: Write, send: () => Promise<Response>): Promise<Response> {
  const { config, workspace } = write;
  const { plain, rest, method } = write.facts;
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
  const [area, name = "", verb] = rest;
  if (method === "POST" && area === "mcp" && verb === "auth") {
    await instanceKeeper(config)?.signsIn(config, workspace, name);
  }
  const response = await send();
  if (plain.startsWith("/mcp/")) await instanceKeeper(config)?.serversChanged(config, workspace);
  return response;
}

function isLocal({ workspaceType }: WorkspaceInfo): boolean {
  return workspaceType !== "remote";
}
