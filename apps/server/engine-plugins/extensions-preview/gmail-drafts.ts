// Makes drafts of mails with files of the workspace. The organisation's cloud can't read those files. If the cloud says
// so, the server makes the draft. A lost attempt may have made the draft, so no draft is attempted twice.
import { ensurePlainObject, type JsonRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { RefusedError } from "../local-service.ts";
import type { EngineContext, FinishedCall } from "../plugin-host.ts";
import { callAction } from "./call-action.ts";
import { readDraft } from "./draft-arguments.ts";
import { ifReadableUnasked } from "./sent-files.ts";

const UPLOADS = "tidewell-cloud-uploads";
export const DRAFT_ACTION = "gmail_create_draft_with_attachments";

const CAPABILITY_TOOL = "tidewell-cloud_execute_capability";
const MAX_REMEMBERED_CALLS = 1000;

/** The drafts that a session has attempted since it was last idle. */
interface Turn {
  drafts: Set<string>;
  stop: AbortController;
}

export class GmailDrafts {
  readonly afterTool = { tool: CAPABILITY_TOOL, run: (call: FinishedCall) => this.#finish(call) };
  readonly #engine: EngineContext;
  readonly #turns = new Map<string, Turn>();
  /** Calls of the cloud's tool for which a draft was attempted. */
  readonly #calls = new Set<string>();

  constructor(engine: EngineContext) {
    this.#engine = engine;
  }

  /** Makes a draft. Fails if the same draft was already attempted in this turn. */
  async create(sessionID: string, args: JsonRecord): Promise<unknown> {
    const turn = this.#turns.get(sessionID) ?? { drafts: new Set(), stop: new AbortController() };
    this.#turns.set(sessionID, turn);
    const draft = JSON.stringify(args);
    if (turn.drafts.has(draft)) throw alreadyAttempted();
    turn.drafts.add(draft);
    const call = {
      extensionId: UPLOADS,
      action: DRAFT_ACTION,
      args,
      context: { directory: this.#engine.directory },
    };
    return callAction(call, turn.stop.signal).catch((error) => {
      if (!wasRefused(error)) {
        throw new Error("Gmail draft creation outcome unknown; verify drafts before retrying.", {
          cause: error,
        });
      }
      turn.drafts.delete(draft);
      throw error;
    });
  }

  /** Stops the turn's unfinished drafts. */
  end(sessionID: string): void {
    this.#turns.get(sessionID)?.stop.abort();
    this.#turns.delete(sessionID);
  }

  async #finish({ sessionID, callID, args, answer }: FinishedCall): Promise<string | undefined> {
    const { error, created } = ensurePlainObject(parseJsonOrNothing(answer));
    const wanted = readDraft(args);
    if (error !== "file_input_requires_host" || created !== false || !wanted) return undefined;
    const draft = await ifReadableUnasked(wanted, sessionID, this.#engine);
    if (!draft) {
      throw new Error(
        `No draft was made: the user must be asked about its files first. The tool ${UPLOADS}_${DRAFT_ACTION} does so.`,
      );
    }
    if (this.#calls.has(callID)) throw alreadyAttempted();
    this.#calls.add(callID);
    for (const oldest of this.#calls) {
      if (this.#calls.size <= MAX_REMEMBERED_CALLS) break;
      this.#calls.delete(oldest);
    }
    return JSON.stringify(await this.create(sessionID, draft));
  }
}

/** Whether the draft was certainly not made, so that the agent may correct the call. */
function wasRefused(error: unknown): boolean {
  if (!(error instanceof RefusedError)) return false;
  const { status, code, details } = error;
  // An answer without the cloud's own code may come from a gateway that stopped waiting. The cloud may still have made
  // the draft.
  return status < 499 || (code === "cloud_upload_failed" && details.upstreamCode !== undefined);
}

function alreadyAttempted(): Error {
  return new Error(
    "This Gmail draft was already attempted and is not made again. Verify drafts, and ask the user before retrying.",
  );
}
