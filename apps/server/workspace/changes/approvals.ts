// Client writes wait here for the host's decision.
import { MAX_TIMER_MS } from "../../platform/base/deadline.ts";
import { shortId } from "../../platform/base/util.ts";
import type {
  ApprovalMode,
  ApprovalRequest,
  ApprovalResult,
  Approvals,
  PendingApproval,
} from "../../platform/model/types.ts";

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

  requestApproval(request: ApprovalRequest): Promise<ApprovalResult> {
    const id = shortId();
    if (this.#mode === "auto") return Promise.resolve({ id, allowed: true });
    return new Promise((resolve) => {
      const limit = Math.min(Math.max(0, this.#timeoutMs), MAX_TIMER_MS);
      const timer = setTimeout(() => this.#settle(id, { id, allowed: false, reason: "timeout" }), limit);
      timer.unref();
      const settle = (result: ApprovalResult) => {
        clearTimeout(timer);
        resolve(result);
      };
      this.#waiting.set(id, { request: { id, createdAt: Date.now(), ...request }, settle });
    });
  }

  pending(): PendingApproval[] {
    return [...this.#waiting.values()].map(({ request }) => request);
  }

  /** The host's answer; nothing when no such request waits any more. */
  respond(id: string, reply: "allow" | "deny"): ApprovalResult | undefined {
    return this.#settle(
      id,
      reply === "allow" ? { id, allowed: true } : { id, allowed: false, reason: "denied" },
    );
  }

  #settle(id: string, result: ApprovalResult): ApprovalResult | undefined {
    const waiting = this.#waiting.get(id);
    if (!waiting) return undefined;
    this.#waiting.delete(id);
    waiting.settle(result);
    return result;
  }
}
