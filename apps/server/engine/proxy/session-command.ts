// A session command can take as long as an agent's turn, so its client is only told that it was accepted. What
// becomes of it shows in the events.
import { DirectResponse } from "../../platform/http/direct-response.ts";
import { jsonResponse } from "../../platform/http/http.ts";
import type { EngineHeaders } from "../calls/headers.ts";
import type { EngineRequestFacts } from "../calls/path.ts";
import { type EngineRequest, readText } from "../calls/request.ts";
import { withInertWords } from "../calls/sent-words.ts";
import type { EngineConnection } from "../process/pool/types.ts";
import {
  admitSessionCommand,
  commandAdmissionFromBody,
  withdrawSessionCommand,
} from "./command-admission.ts";
import { type EngineAddressee, sendToEngine } from "./send.ts";

export interface SessionCommand extends EngineAddressee {
  url: string;
  facts: EngineRequestFacts;
  headers: EngineHeaders;
  body: Uint8Array | undefined;
  /** The engine, if the pool has started it. Another one lacks our plugins. */
  target: EngineConnection | undefined;
  beforeSending: EngineRequest["beforeSending"];
  /** Called when the command is over. */
  onAnswered(): void;
}

/** An engine refuses a command within this time, if at all. */
const REFUSAL_MS = 100;

export async function acceptSessionCommand(command: SessionCommand): Promise<Response> {
  const { config } = command;
  const admission = commandAdmissionFromBody(command.body);
  const scope = admissionScope(command);
  const verdict = admission ? admitSessionCommand(config, scope, admission) : "accepted";
  if (verdict !== "accepted") command.onAnswered();
  if (verdict === "duplicate") return acknowledgement();
  if (verdict === "conflict") {
    return jsonResponse(
      {
        code: "command_admission_conflict",
        message: "This command message ID was already admitted with different input",
      },
      409,
    );
  }
  let isTaken = false;
  try {
    const response = await handOver(command);
    isTaken = response.ok;
    return response;
  } finally {
    if (admission && !isTaken) withdrawSessionCommand(config, scope, admission);
  }
}

function acknowledgement(): Response {
  return jsonResponse({ ok: true, accepted: true });
}

/** The scope names the workspace, as the engine's address may change before the client tries again. */
function admissionScope({ workspace, baseUrl, facts }: SessionCommand): string {
  const target = workspace ? ["workspace", workspace.id] : ["engine", baseUrl];
  return [...target, facts.text].join("\0");
}

/** Gives the acknowledgement once the engine has the command, or its refusal; fails when it can't be reached. */
function handOver(command: SessionCommand): Promise<Response> {
  return new Promise((resolve, reject) => {
    const onSent = () => void setTimeout(() => resolve(acknowledgement()), REFUSAL_MS);
    run(command, onSent).then(resolve, reject);
  });
}

async function run(command: SessionCommand, onSent: () => void): Promise<Response> {
  const { url, facts, headers, target, beforeSending } = command;
  const body = target ? withInertWords(command.body) : command.body;
  const request = { url, facts, headers, body, beforeSending, onSent };
  try {
    const response = await sendToEngine(command, request);
    // An engine ends the turn of a client that does not read the whole answer.
    const answer = await readText(response);
    return response.ok ? acknowledgement() : new DirectResponse(answer, response);
  } finally {
    command.onAnswered();
  }
}
