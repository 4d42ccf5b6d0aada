// Serves the mount of the second-generation engine, "/workspace/<id>/opencode2/…".
import { jsonResponse } from "../../../platform/http/http.ts";
import { resolveWorkspaceWithoutBootstrap } from "../../../platform/model/workspace-lookup.ts";
import type { EngineRequestFacts } from "../../calls/path.ts";
import { admitEngineRequest, answerMount, type WorkspaceMountContext } from "../../proxy/mounts.ts";
import { sendWithRemoval } from "../../proxy/session-removal.ts";
import { parseSessionWrite } from "../../recovery/session-write.ts";
import type { EngineV2Preview } from "../controller.ts";
import { proxyOpencodeV2Request } from "./forward.ts";

export interface WorkspaceV2MountContext extends WorkspaceMountContext {
  engineV2Preview: Pick<
    EngineV2Preview,
    | "connection"
    | "noteRequest"
    | "noteAnswer"
    | "ensureWorkspaceReady"
    | "beginWorkspaceMcp"
    | "syncWorkspaceMcp"
    | "syncCloudSkills"
  >;
}

/**
 * Matches the reads by which the app's page shows conversations: the session list, a session, its messages, one
 * message.
 */
const BROWSE_READ = /^\/opencode2\/api\/session(?:\/ses_[\w-]+(?:\/message(?:\/msg_[\w-]+)?)?)?$/;

export function proxyWorkspaceOpencodeV2Mount(context: WorkspaceV2MountContext): Promise<Response> {
  const { config, scope, engineV2Preview, workspaceId, proxyPath, taskRecovery } = context;
  return answerMount(scope, "/workspace/:id/opencode2/*", async () => {
    const { request, url } = scope;
    const { actor, facts } = await admitEngineRequest(context, proxyPath);
    const workspace = await resolveWorkspaceWithoutBootstrap(config, workspaceId);
    const connection = engineV2Preview.connection();
    if (!connection) return jsonResponse({ error: "engine_v2_preview_not_running" }, 503);
    scope.proxyService = "opencode";
    scope.proxyBaseUrl = connection.url;
    engineV2Preview.noteRequest();

    // Don't wait here for reads of stored conversations. Preparing the workspace may take long.
    if (request.method !== "GET" || !BROWSE_READ.test(proxyPath)) {
      await engineV2Preview.ensureWorkspaceReady(workspace.path);
      engineV2Preview.beginWorkspaceMcp(workspace.id, workspace.path);
    }
    const recoverySignal = taskRecovery?.owns(request) ? request.signal : undefined;
    const send = async () => {
      // Wait for the connections here, where recovery notices an abort that overtakes the prompt.
      if (mayRunTools(facts)) {
        await engineV2Preview.syncWorkspaceMcp(workspace.id, workspace.path);
      }
      const response = await proxyOpencodeV2Request({
        config,
        request,
        facts,
        url,
        workspace,
        connection,
        syncCloudSkills: () => engineV2Preview.syncCloudSkills(),
        actor,
        recoverySignal,
      });
      engineV2Preview.noteAnswer();
      return response;
    };
    const forward = () =>
      taskRecovery ? taskRecovery.forward(workspace, "v2", facts, request, send) : send();
    return sendWithRemoval(context.onSessionRemoval, { workspace, engine: "v2", facts }, forward);
  });
}

/**
 * Whether a request may run tools, and so has to wait for MCP connections. Stops and answers must not wait, as a
 * connection may hang.
 */
function mayRunTools(facts: EngineRequestFacts): boolean {
  if (facts.isRead || /^\/api\/session(?:\/[^/]+)?$/.test(facts.plain)) return false;
  const kind = parseSessionWrite("v2", facts)?.kind;
  return kind !== "abort" && kind !== "answer";
}
