// Asks whether the organisation lets the built-in browser go to an address. Whatever goes wrong counts as a refusal.

import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { DESKTOP_POLICY_ENFORCEMENT_ENABLED, type DesktopServerInfo } from "@tidewell/types";

export interface BrowserPolicyRequest {
  url: string;
  /** The method of a request that a page makes. */
  method?: string;
  hasUpload?: boolean;
  /** True for a link that opens outside the built-in browser. */
  external?: boolean;
}

/** Completes when the request is allowed, and fails with a `PolicyRefusal` otherwise. */
export type CheckPolicy = (request: BrowserPolicyRequest) => Promise<void>;

const TIMEOUT_MS = 15_000;
const MESSAGES = {
  organization_policy_denied: "Your organization's policy blocked this browser request.",
  policy_unavailable: "Your organization's policy could not be verified.",
};

export class PolicyRefusal extends Error {
  readonly code: keyof typeof MESSAGES;

  constructor(code: keyof typeof MESSAGES) {
    super(MESSAGES[code]);
    this.code = code;
  }
}

type ServerInfo = Pick<DesktopServerInfo, "baseUrl" | "clientToken" | "ownerToken">;

export function createPolicyCheck(
  serverInfo: () => Promise<ServerInfo>,
  isEnforced: boolean = DESKTOP_POLICY_ENFORCEMENT_ENABLED,
): CheckPolicy {
  return async function checkPolicy(input) {
    if (!isEnforced) return;
    const refusal = await evaluate(serverInfo, input).catch(() => "policy_unavailable" as const);
    if (refusal) throw new PolicyRefusal(refusal);
  };
}

/** Returns the code of the refusal, or undefined if the request is allowed. */
async function evaluate(
  serverInfo: () => Promise<ServerInfo>,
  input: BrowserPolicyRequest,
): Promise<keyof typeof MESSAGES | undefined> {
  const { baseUrl, clientToken, ownerToken } = await serverInfo();
  const token = clientToken ?? ownerToken;
  if (!baseUrl || !token) return "policy_unavailable";
  const response = await fetch(`${baseUrl}/managed-policy/evaluate`, {
    method: "POST",
    headers: { Authorization: `Bearer ${token}`, "Content-Type": "application/json" },
    body: JSON.stringify({ action: input.external === true ? "browser_external" : "browser", input }),
    signal: deadlineSignal(TIMEOUT_MS),
  });
  if (response.ok) return undefined;
  const { code } = ensurePlainObject(await response.json());
  return code === "organization_policy_denied" ? code : "policy_unavailable";
}
