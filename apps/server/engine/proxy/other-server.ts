// Sends requests for a workspace on another computer. Some refusals of the other server concern this server, not its
// client, and get other words here. A cut connection gives no sign, so the other server is asked now and then if it is
// there.
import { setMaxListeners } from "node:events";
import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { parseUrl } from "@tidewell/base/http-url.ts";
import { externalFetch, isWebPage } from "@tidewell/base/transports.ts";
import { ensurePlainObject, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { DirectResponse } from "../../platform/http/direct-response.ts";
import { isExpectedRequestCancellation } from "../../platform/log/telemetry.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import type { EngineRequestFacts } from "../calls/path.ts";
import { chunksOf, discardBody, whenRead } from "../calls/request.ts";

/** The other server is first asked after this time, as an answer may take as long as a turn. */
const FIRST_DOUBT_MS = 2_000;
/** The longest time between two such questions. Healthy event streams can be quiet for so long. */
const LONGEST_TRUST_MS = 15_000;
const SIGN_OF_LIFE_MS = 5_000;
/** A lost server is not asked again for this time. */
const LOST_MS = 3_000;
const MAX_REFUSAL_BYTES = 64 * 1024;

interface Link {
  origin: string;
  /** Ends all that is under way when the other server is lost. */
  lost: AbortController;
  lostAt: number;
  examination?: Promise<boolean>;
}

/** The keys are the origins of the other servers. */
const links = perConfigState(() => new Map<string, Link>());

/** Never answers 401: the client would take its own login for refused, and ask the person for another one. */
export async function askOtherServer(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  request: Request,
  { isRead }: EngineRequestFacts,
  send: (signal: AbortSignal) => Promise<Response>,
): Promise<Response> {
  const { name } = workspace;
  const url = parseUrl(workspace.tidewellHostUrl || workspace.baseUrl);
  const computer = `The other computer (${url?.host ?? "without an address"})`;
  const unreachable = () => {
    const message = `${computer}, where "${name}" is, can't be reached. Look whether it is on and connected.`;
    return new ApiError(502, "remote_workspace_unreachable", message);
  };
  const link = linkTo(config, url?.origin ?? "");
  const response = await sendWatched(link, isRead, send).catch((error) => {
    const isAnswer = error instanceof ApiError && error.code !== "opencode_unreachable";
    if (isAnswer || isExpectedRequestCancellation(error, request.signal)) throw error;
    throw unreachable();
  });
  if (isFromProxy(response)) {
    discardBody(response);
    throw unreachable();
  }
  const refused = (message: string) =>
    new ApiError(502, "remote_workspace_refused", `${computer} ${message}`);
  if (response.status === 401) {
    discardBody(response);
    throw refused(`refuses the saved access token for "${name}". Add the workspace again with a valid one.`);
  }
  if (response.status !== 404) return response;
  const body = await readBoundedBody(chunksOf(response), MAX_REFUSAL_BYTES).catch(() => undefined);
  const answer = body ?? Buffer.alloc(0);
  // Don't pass on the other server's "not found": the client would take it for this server's list of workspaces.
  if (ensurePlainObject(parseJsonOrNothing(answer.toString())).code === "workspace_not_found")
    throw refused(`doesn't have "${name}" in its list any more. Add it there again, or remove it here.`);
  return new DirectResponse(answer, response);
}

async function sendWatched(
  link: Link,
  isRead: boolean,
  send: (signal: AbortSignal) => Promise<Response>,
): Promise<Response> {
  if (performance.now() - link.lostAt < LOST_MS) throw new Error("The other server was lost a moment ago");
  // Check the connection before a write. The system goes on sending over a cut one, so a prompt that was reported as
  // failed would run later.
  if (!isRead && !(await isThere(link))) throw new Error("The other server gives no sign of life");
  const { signal } = link.lost;
  const response = await send(signal).finally(keepExamining(link, FIRST_DOUBT_MS));
  whenRead(response, keepExamining(link, LONGEST_TRUST_MS));
  return response;
}

/** Asks now and then whether the other server is there, until the returned function is called. */
function keepExamining(link: Link, firstMs: number): () => void {
  let timer: NodeJS.Timeout;
  const examineAfter = (ms: number) => {
    timer = setTimeout(() => {
      void isThere(link);
      examineAfter(Math.min(ms * 2, LONGEST_TRUST_MS));
    }, ms).unref();
  };
  examineAfter(firstMs);
  return () => clearTimeout(timer);
}

/** Never fails. If the other server is gone, all requests to it end. */
function isThere(link: Link): Promise<boolean> {
  if (link.examination) return link.examination;
  const signal = deadlineSignal(SIGN_OF_LIFE_MS);
  link.examination = giveSignOfLife(link.origin, signal)
    .then(
      () => true,
      () => {
        // A refused connection is known at once, so the next request may try again at once.
        if (signal.aborted) link.lostAt = performance.now();
        link.lost.abort(new DOMException("The other server gives no sign of life", "AbortError"));
        link.lost = newController();
        return false;
      },
    )
    .finally(() => {
      link.examination = undefined;
    });
  return link.examination;
}

/** Whether a proxy answers because it found nobody. */
function isFromProxy(response: Response): boolean {
  return response.status >= 500 && isWebPage(response);
}

/** Any answer of the other server itself is a sign of life. */
async function giveSignOfLife(origin: string, signal: AbortSignal): Promise<void> {
  const response = await externalFetch(`${origin}/health`, { signal, redirect: "manual" });
  await response.body?.cancel();
  if (isFromProxy(response)) throw new Error("A proxy answers in its place");
}

function linkTo(config: ServerConfig, origin: string): Link {
  const known = links(config);
  const link = known.get(origin) ?? { origin, lost: newController(), lostAt: Number.NEGATIVE_INFINITY };
  known.set(origin, link);
  return link;
}

function newController(): AbortController {
  const controller = new AbortController();
  // Allow any number of listeners, as every request to the other server adds one.
  setMaxListeners(Number.POSITIVE_INFINITY, controller.signal);
  return controller;
}
