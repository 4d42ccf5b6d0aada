// Decides whether a frame of a tab may offer tools, by the responses' headers, the element that holds the frame, and
// its document. Nothing is taken from the site's scripts. Whatever can't be found out counts as a no.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { type Frame, type Partition, type ResponseHeaders, SHELL_WORLD } from "../../shell/index.ts";
import { holderOf } from "../agent/observation.ts";

const VERDICTS = {
  detached_frame: { allowed: false, originKeyed: false },
  opaque_origin: { allowed: false, originKeyed: false },
  opaque_ancestor: { allowed: false, originKeyed: false },
  permissions_policy: { allowed: false, originKeyed: true },
  ancestor_permissions_policy: { allowed: false, originKeyed: true },
  missing_iframe_delegation: { allowed: false, originKeyed: true },
  origin_agent_cluster_opt_out: { allowed: true, originKeyed: false },
  non_origin_keyed: { allowed: true, originKeyed: false },
  allowed: { allowed: true, originKeyed: true },
};

type Reason = keyof typeof VERDICTS;

export interface FramePolicyVerdict {
  allowed: boolean;
  originKeyed: boolean;
  reason: Reason;
}

export interface WebMcpFramePolicy {
  /** Starts to read the responses. Call this before the first page is made, so that none is missed. */
  install(): void;
  /** Checks a frame. Never fails. */
  checkFrame(frame: Frame): Promise<FramePolicyVerdict>;
}

interface FrameResponse {
  permissionsPolicy: string;
  originAgentCluster: string;
}

const PROBE_TIMEOUT_MS = 3_000;

export function createWebMcpFramePolicy(
  browserSession: Pick<Partition, "pages" | "onResponseHeaders">,
): WebMcpFramePolicy {
  return new FramePolicy(browserSession);
}

class FramePolicy implements WebMcpFramePolicy {
  readonly #session: Pick<Partition, "pages" | "onResponseHeaders">;
  /**
   * Responses by document. One may still turn out to be a download, or nothing at all, and then the old document stays.
   */
  readonly #responses = new WeakMap<Frame, Map<string, FrameResponse>>();
  #isInstalled = false;

  constructor(session: Pick<Partition, "pages" | "onResponseHeaders">) {
    this.#session = session;
  }

  install(): void {
    if (this.#isInstalled) return;
    this.#isInstalled = true;
    this.#session.onResponseHeaders((response) => this.#record(response));
  }

  async checkFrame(frame: Frame): Promise<FramePolicyVerdict> {
    const reason = await this.#judge(frame);
    return { ...VERDICTS[reason], reason };
  }

  async #judge(frame: Frame): Promise<Reason> {
    if (frame.detached) return "detached_frame";
    if (!serializedOrigin(frame.origin)) return "opaque_origin";
    const chain = chainTo(frame);
    const documents = chain.map(({ documentId }) => documentId);
    for (const member of chain) {
      const refusal = await this.#refusalOf(member);
      if (refusal) return refusal;
    }
    if (/^\s*\?0\s*$/.test(this.#responseOf(frame).originAgentCluster)) return "origin_agent_cluster_opt_out";
    const facts = await this.#ask(frame, "document-facts");
    const isSame = chain.every((member, at) => !member.detached && member.documentId === documents[at]);
    return isSame && facts.originAgentCluster === true && facts.domainMatchesHost === true
      ? "allowed"
      : "non_origin_keyed";
  }

  async #refusalOf(frame: Frame): Promise<Reason | undefined> {
    const { parent } = frame;
    const origin = serializedOrigin(frame.origin);
    if (!origin) return "opaque_ancestor";
    const own = this.#responseOf(frame).permissionsPolicy;
    if (permissionsPolicyAllows(own, origin, origin) === false) return "permissions_policy";
    if (!parent) return undefined;
    const parentOrigin = serializedOrigin(parent.origin) ?? "";
    const outer = this.#responseOf(parent).permissionsPolicy;
    if (permissionsPolicyAllows(outer, parentOrigin, origin) === false) return "ancestor_permissions_policy";
    const { allow, sourceOrigin } = await this.#ask(parent, "frame-element", frame);
    const source = serializedOrigin(sourceOrigin);
    const isDelegated = typeof allow === "string" && iframeAllowsTools(allow, parentOrigin, origin, source);
    return isDelegated ? undefined : "missing_iframe_delegation";
  }

  /**
   * Asks our own script in the frame, which the site can't reach. With `child`, the question is about the element that
   * holds that frame.
   */
  async #ask(frame: Frame, name: string, child?: Frame): Promise<JsonRecord> {
    const top = chainTo(frame)[0];
    const page = this.#session.pages.find(({ mainFrame }) => mainFrame === top);
    if (!page) return {};
    const answer = withDeadline(PROBE_TIMEOUT_MS, async () => {
      // Name the element by the browser's number: places in a list of frames differ where some stand in shadow trees.
      const element = child && (await holderOf(page, child));
      return page.tell(SHELL_WORLD, name, null, frame, { element });
    });
    return ensurePlainObject(await answer.catch(() => undefined));
  }

  #record({ page, frameId, documentId, headers }: ResponseHeaders): void {
    const frame = page?.frames.find(({ id }) => id === frameId);
    if (!frame) return;
    const responses = this.#responses.get(frame) ?? new Map<string, FrameResponse>();
    for (const id of responses.keys()) if (id !== frame.documentId) responses.delete(id);
    responses.set(documentId, {
      permissionsPolicy: responseHeader(headers, "permissions-policy"),
      originAgentCluster: responseHeader(headers, "origin-agent-cluster"),
    });
    this.#responses.set(frame, responses);
  }

  /**
   * Returns the response of the frame's document. One without a response, such as an empty document, keeps to the last
   * that the frame had.
   */
  #responseOf(frame: Frame): FrameResponse {
    const responses = this.#responses.get(frame);
    return responses?.get(frame.documentId) ?? [...(responses?.values() ?? [])].at(-1) ?? NO_RESPONSE;
  }
}

const NO_RESPONSE: FrameResponse = { permissionsPolicy: "", originAgentCluster: "" };

/** Tells whether the header lets the target's documents offer tools. Undefined if the header says nothing of tools. */
export function permissionsPolicyAllows(
  header: string,
  documentOrigin: string,
  targetOrigin: string,
): boolean | undefined {
  const start = /(?:^|,)\s*tools\s*=\s*\(/i.exec(header);
  const end = start ? header.indexOf(")", start.index) : -1;
  if (!start || end < 0) return undefined;
  const list = header.slice(start.index + start[0].length, end);
  return (list.match(/"[^"]*"|'[^']*'|\S+/g) ?? []).some((token) =>
    names(unquoted(token), targetOrigin, { self: documentOrigin }),
  );
}

/** Tells whether the element that holds a frame passes on the right to offer tools. */
export function iframeAllowsTools(
  allow: string,
  parentOrigin: string,
  childOrigin: string,
  sourceOrigin?: string,
): boolean {
  const directives = allow.split(";").map((directive) => directive.trim().split(/\s+/));
  const words = directives.find(([feature]) => feature?.toLowerCase() === "tools")?.slice(1);
  if (!words) return childOrigin === parentOrigin;
  const keywords = { self: parentOrigin, src: sourceOrigin };
  // "tools" without origins is meant for the address in the element, not for where the frame has gone since.
  if (words.length === 0) return childOrigin === sourceOrigin;
  return words.some((word) => names(unquoted(word), childOrigin, keywords));
}

/** Tells whether a word of the header or of the `allow` attribute stands for the origin. */
function names(word: string, origin: string, keywords: Record<string, string | undefined>): boolean {
  const keyword = word.toLowerCase();
  if (word === "*") return true;
  if (keyword === "none") return false;
  return (Object.hasOwn(keywords, keyword) ? keywords[keyword] : serializedOrigin(word)) === origin;
}

function unquoted(word: string): string {
  return word.replace(/^["']/, "").replace(/["']$/, "");
}

/** Returns undefined for an opaque origin, which equals no other. */
function serializedOrigin(value: unknown): string | undefined {
  const text = String(value);
  const origin = URL.canParse(text) ? new URL(text).origin : "null";
  return origin === "null" ? undefined : origin;
}

/** Returns the frames from the main one down to this one. */
function chainTo(frame: Frame): Frame[] {
  const chain = [frame];
  for (let next = frame.parent; next; next = next.parent) chain.unshift(next);
  return chain;
}

function responseHeader(headers: ResponseHeaders["headers"], wanted: string): string {
  return headers
    .filter(({ name }) => name.toLowerCase() === wanted)
    .map(({ value }) => value)
    .join(",");
}
