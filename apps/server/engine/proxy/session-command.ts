// A session command can take as long as an agent's turn, so its client is only told that it was accepted. What
// becomes of it shows in the events.
import { jsonResponse } from "../../platform/http/http.ts";
import type { EngineHeaders } from "../calls/headers.ts";
import { readEnginePath } from "../calls/path.ts";
import { admitSessionCommand, commandAdmissionFromBody } from "./command-admission.ts";
import { type EngineAddressee, sendToEngine } from "./send.ts";

export interface SessionCommand extends EngineAddressee {
  url: string;
  headers: EngineHeaders;
  body: Uint8Array | undefined;
  /** Called when nothing of it is under way any more. */
  onAnswered(): void;
}

export function acceptSessionCommand(command: SessionCommand): Response {
  const admission = commandAdmissionFromBody(command.body);
  const verdict = admission
    ? admitSessionCommand(command.config, admissionScope(command), admission)
    : "accepted";
  if (verdict !== "accepted") command.onAnswered();
  if (verdict === "conflict") {
    return jsonResponse(
      {
        code: "command_admission_conflict",
        message: "This command message ID was already admitted with different input",
      },
      409,
    );
  }
  if (verdict === "accepted") void run(command);
  return jsonResponse({ ok: true, accepted: true });
}

/** Names the workspace, not the engine: the engine's address changes under a client that tries again. */
function admissionScope({ workspace, baseUrl, proxyPath }: SessionCommand): string {
  const target = workspace ? ["workspace", workspace.id] : ["engine", baseUrl];
  return [...target, readEnginePath(proxyPath).text].join("\0");
}

async function run(command: SessionCommand): Promise<void> {
  const { url, headers, body } = command;
  try {
    const response = await sendToEngine(command, { url, method: "POST", headers, body });
    // An engine ends the turn of a client that does not read the whole answer.
    await response.arrayBuffer();
  } catch {
    // The pool has been told, and the client has its answer already.
  } finally {
    command.onAnswered();
  }
}
