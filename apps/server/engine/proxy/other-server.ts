// A workspace on another computer: what its server says to this one is not always meant for this one's client, and a
// connection that was cut says nothing at all.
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
import { chunksOf, discardBody, whenRead } from "../calls/request.ts";
import { isEngineRead } from "./gate.ts";

/** An answer may take as long as a turn. After so long, and again later, the other server is asked whether it is there. */
const FIRST_DOUBT_MS = 2_000;
/** Event streams are quiet for so long while nothing happens. */
const LONGEST_TRUST_MS = 15_000;
const SIGN_OF_LIFE_MS = 5_000;
/** For so long a server that gave no sign of life counts as gone. */
const LOST_MS = 3_000;
const MAX_REFUSAL_BYTES = 64 * 1024;

interface Link {
  origin: string;
  /** Ends all that is under way when the other server is lost. */
  lost: AbortController;
  lostAt: number;
  examination?: Promise<boolean>;
}

/** By the other server's origin. */
const links = perConfigState(() => new Map<string, Link>());

/** A client that were told 401 would take its own login for refused, and ask the person for another one. */
export async function askOtherServer(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  request: Request,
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
  const response = await sendWatched(link, isEngineRead(request.method), send).catch((error) => {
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
  // Here it is in the list.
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
  // The system goes on sending also what was given up: a refused prompt would run once the connection is back.
  if (!isRead && !(await isThere(link))) throw new Error("The other server gives no sign of life");
  const { signal } = link.lost;
  const response = await send(signal).finally(keepExamining(link, FIRST_DOUBT_MS));
  whenRead(response, keepExamining(link, LONGEST_TRUST_MS));
  return response;
}

/** Until the returned function is called. */
function keepExamining(link: Link, firstMs: number): () => void {
  let timer: NodeJS.Timeout;
  const trust = (ms: number) => {
    timer = setTimeout(() => {
      void isThere(link);
      trust(Math.min(ms * 2, LONGEST_TRUST_MS));
    }, ms).unref();
  };
  trust(firstMs);
  return () => clearTimeout(timer);
}

/** Never fails. Where it is not, all that is under way there ends. */
function isThere(link: Link): Promise<boolean> {
  if (link.examination) return link.examination;
  const signal = deadlineSignal(SIGN_OF_LIFE_MS);
  link.examination = giveSignOfLife(link.origin, signal)
    .then(
      () => true,
      () => {
        // Who is refused hears it at once, and may ask again at once.
        if (signal.aborted) link.lostAt = performance.now();
        link.lost.abort(new DOMException("The other server gives no sign of life", "AbortError"));
        link.lost = createEnd();
        return false;
      },
    )
    .finally(() => {
      link.examination = undefined;
    });
  return link.examination;
}

/** What a proxy says when it finds nobody. */
function isFromProxy(response: Response): boolean {
  return response.status >= 500 && isWebPage(response);
}

/** Any answer of its own is one. */
async function giveSignOfLife(origin: string, signal: AbortSignal): Promise<void> {
  const response = await externalFetch(`${origin}/health`, { signal, redirect: "manual" });
  await response.body?.cancel();
  if (isFromProxy(response)) throw new Error("A proxy answers in its place");
}

function linkTo(config: ServerConfig, origin: string): Link {
  const known = links(config);
  const link = known.get(origin) ?? { origin, lost: createEnd(), lostAt: Number.NEGATIVE_INFINITY };
  known.set(origin, link);
  return link;
}

function createEnd(): AbortController {
  const end = new AbortController();
  setMaxListeners(Number.POSITIVE_INFINITY, end.signal);
  return end;
}
