// A workspace on another computer: what its server says to this one is not always meant for this one's client, and a
// connection that was cut says nothing at all.
import { setMaxListeners } from "node:events";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { parseUrl } from "@tidewell/base/http-url.ts";
import { externalFetch, isWebPage } from "@tidewell/base/transports.ts";
import { isExpectedRequestCancellation } from "../../platform/log/telemetry.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { discardBody, whenRead } from "../calls/request.ts";

/** An answer may take as long as a turn. After so long, and again later, the other server is asked whether it is there. */
const FIRST_DOUBT_MS = 2_000;
/** Event streams are quiet for so long while nothing happens. */
const LONGEST_TRUST_MS = 15_000;
const SIGN_OF_LIFE_MS = 5_000;
/** For so long a server that gave no sign of life counts as gone. */
const LOST_MS = 3_000;

interface Link {
  origin: string;
  /** Ends all that is under way when the other server is lost. */
  lost: AbortController;
  lostAt: number;
  examination?: Promise<void>;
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
  const response = await sendWatched(linkTo(config, url?.origin ?? ""), send).catch((error) => {
    const isAnswer = error instanceof ApiError && error.code !== "opencode_unreachable";
    if (isAnswer || isExpectedRequestCancellation(error, request.signal)) throw error;
    throw unreachable();
  });
  if (isFromProxy(response)) {
    discardBody(response);
    throw unreachable();
  }
  if (response.status !== 401) return response;
  discardBody(response);
  throw new ApiError(
    502,
    "remote_workspace_refused",
    `${computer} refuses the saved access token for "${name}". Add the workspace again with a valid one.`,
  );
}

async function sendWatched(link: Link, send: (signal: AbortSignal) => Promise<Response>): Promise<Response> {
  if (performance.now() - link.lostAt < LOST_MS) throw new Error("The other server was lost a moment ago");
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
      examine(link);
      trust(Math.min(ms * 2, LONGEST_TRUST_MS));
    }, ms).unref();
  };
  trust(firstMs);
  return () => clearTimeout(timer);
}

function examine(link: Link): void {
  link.examination ??= giveSignOfLife(link.origin)
    .catch(() => {
      link.lostAt = performance.now();
      link.lost.abort(new DOMException("The other server gives no sign of life", "AbortError"));
      link.lost = createEnd();
    })
    .finally(() => {
      link.examination = undefined;
    });
}

/** What a proxy says when it finds nobody. */
function isFromProxy(response: Response): boolean {
  return response.status >= 500 && isWebPage(response);
}

/** Any answer of its own is one. */
async function giveSignOfLife(origin: string): Promise<void> {
  const signal = deadlineSignal(SIGN_OF_LIFE_MS);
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
