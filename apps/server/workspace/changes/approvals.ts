// Keeps clients' writes waiting for the host's decision.
import { MAX_TIMER_MS } from "@tidewell/base/deadline.ts";
import { shortId } from "@tidewell/base/digests.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import type {
  ApprovalMode,
  ApprovalRequest,
  ApprovalResult,
  Approvals,
  PendingApproval,
} from "../../platform/model/types.ts";

const CLIENT_LEFT = "client_left";
/** How many requests of one client may wait. Each is kept with its content, and the host has to read them all. */
const MAX_WAITING = 20;

interface Waiting {
  request: PendingApproval;
  settle: (result: ApprovalResult) => void;
}

export class ApprovalService implements Approvals {
  readonly #mode: ApprovalMode;
  readonly #timeoutMs: number;
  readonly #waiting = new Map<string, Waiting>();

  constructor({ mode, timeoutMs }: { mode: ApprovalMode; timeoutMs: number }) {
    this.#mode = mode;
    this.#timeoutMs = timeoutMs;
  }

  requestApproval(request: ApprovalRequest, signal?: AbortSignal): Promise<ApprovalResult> {
    const id = shortId();
    if (this.#mode === "auto") return Promise.resolve({ id, allowed: true });
    if (signal?.aborted) return Promise.resolve({ id, allowed: false, reason: CLIENT_LEFT });
    const { tokenHash } = request.actor;
    const waiting = this.pending().filter(({ actor }) => actor.tokenHash === tokenHash);
    if (tokenHash && waiting.length >= MAX_WAITING) {
      const message = "Too many changes of yours wait for the host. Try again when some are decided.";
      return Promise.reject(new ApiError(429, "too_many_waiting", message));
    }
    return new Promise((resolve) => {
      const onClientLeft = () => this.#settle(id, { id, allowed: false, reason: CLIENT_LEFT });
      const limit = Math.min(Math.max(0, this.#timeoutMs), MAX_TIMER_MS);
      const timer = setTimeout(() => this.#settle(id, { id, allowed: false, reason: "timeout" }), limit);
      timer.unref();
      signal?.addEventListener("abort", onClientLeft, { once: true });
      const settle = (result: ApprovalResult) => {
        clearTimeout(timer);
        signal?.removeEventListener("abort", onClientLeft);
        resolve(result);
      };
      this.#waiting.set(id, { request: { id, createdAt: Date.now(), ...request }, settle });
    });
  }

  pending(): PendingApproval[] {
    return [...this.#waiting.values()].map(({ request }) => request);
  }

  /** Hands in the host's answer. Returns undefined if no request with this id waits any more. */
  respond(id: string, reply: "allow" | "deny"): ApprovalResult | undefined {
    return this.#settle(
      id,
      reply === "allow" ? { id, allowed: true } : { id, allowed: false, reason: "denied" },
    );
  }

  withdrawWorkspace(workspaceId: string): void {
    for (const { id, workspaceId: waitingFor } of this.pending()) {
      if (waitingFor === workspaceId) this.#settle(id, { id, allowed: false, reason: "workspace_removed" });
    }
  }

  #settle(id: string, result: ApprovalResult): ApprovalResult | undefined {
    const waiting = this.#waiting.get(id);
    if (!waiting) return undefined;
    this.#waiting.delete(id);
    waiting.settle(result);
    return result;
  }
}
