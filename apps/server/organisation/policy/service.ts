// Holds the organisation's desktop policy for one server. The policy is fetched with the member's session, and checked
// before each action. If the build does not enforce policies, nothing is fetched and everything is allowed.

import { randomBytes } from "node:crypto";
import { equalSecrets } from "@tidewell/base/digests.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { ensurePlainObject, type JsonRecord, ownEntry } from "@tidewell/base/values.ts";
import { DESKTOP_POLICY_ENFORCEMENT_ENABLED, type DesktopConfig, desktopConfigSchema } from "@tidewell/types";
import type { EngineRequestFacts } from "../../engine/calls/path.ts";
import { bearerToken } from "../../platform/http/http.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import {
  readGlobalRuntimeOpencodeConfig,
  writeManagedDesktopPolicy,
} from "../../platform/store/engine-config.ts";
import { runtimeProviderMap } from "../../platform/store/engine-config-merge.ts";
import { isSameSession, type OrvikSession } from "../providers/session.ts";
import type { PolicyAction } from "./actions.ts";
import { isAssignedModel } from "./assigned-models.ts";
import { readOrvikJson } from "./control-plane-read.ts";
import { findForbiddenGrant } from "./engine-grants.ts";
import { engineRequestChecks, requestedFolders, serverRequestChecks } from "./request-checks.ts";
import { ENGINE_PROVIDER, policyDenial } from "./rules.ts";

export class ManagedDesktopPolicy {
  /** A token that only allows questions about decisions. The server itself never sends it to anybody. */
  readonly evaluationToken = randomBytes(32).toString("base64url");
  /** Called when a fetched policy differs from the stored one. */
  onChange: (() => void) | undefined;
  readonly #config: ServerConfig;
  #session: OrvikSession | null = null;
  /** Increased whenever another person signs in, or the person signs out. Earlier results are then invalid. */
  #epoch = 0;
  #installed: { epoch: number; policy: DesktopConfig } | undefined;
  #fetching: { epoch: number; policy: Promise<DesktopConfig | null> } | undefined;

  constructor(config: ServerConfig) {
    this.#config = config;
  }

  authenticatesEvaluation(request: Request): boolean {
    const token = bearerToken(request);
    return token !== undefined && equalSecrets(token, this.evaluationToken);
  }

  /** Sets the session, and fetches the policy. Rejects if that fails; the session is set all the same. */
  async setSession(session: OrvikSession): Promise<void> {
    // Ignore the same session, which the desktop sends again whenever it resumes. Running checks then stay valid.
    if (!isSameSession(this.#session, session)) this.#changeIdentity();
    this.#session = session;
    await this.current();
  }

  /** Ends the session. The stored policy stays in force, as a sign-out must not lift it. */
  clearSession(): void {
    this.#session = null;
    this.#changeIdentity();
  }

  /** Fetches the policy again. Calls at the same time share one request. */
  async current(): Promise<DesktopConfig | null> {
    if (!DESKTOP_POLICY_ENFORCEMENT_ENABLED) return null;
    const epoch = this.#epoch;
    if (this.#fetching?.epoch === epoch) return this.#fetching.policy;
    const fetching = { epoch, policy: this.#fetch(epoch) };
    this.#fetching = fetching;
    try {
      return await fetching.policy;
    } finally {
      if (this.#fetching === fetching) this.#fetching = undefined;
    }
  }

  /** Throws if the policy refuses the request. `asked` is the path for one of this server's own routes. */
  async assertRequest(request: Request, asked: string | EngineRequestFacts): Promise<void> {
    if (!DESKTOP_POLICY_ENFORCEMENT_ENABLED) return;
    const epoch = this.#epoch;
    try {
      const checks = await (typeof asked === "string"
        ? serverRequestChecks(request, asked, this.#config)
        : engineRequestChecks(request, asked, this.#config));
      for (const { action, input } of checks) {
        this.#assertIdentity(epoch);
        await this.assert(action, input);
      }
      if (typeof asked !== "string" && asked.turn) await this.#assertNoGrants(request, epoch);
    } finally {
      this.#assertIdentity(epoch);
    }
  }

  async assert(action: PolicyAction, input: JsonRecord = {}): Promise<void> {
    if (!DESKTOP_POLICY_ENFORCEMENT_ENABLED) return;
    const epoch = this.#epoch;
    const policy = await this.#policyInForce(epoch);
    this.#assertIdentity(epoch);
    if (!policy) return;
    const denial = policyDenial(policy, action, input);
    if (denial !== null) throw new ApiError(403, "organization_policy_denied", denial);
    const isRestricted = action === "model" && policy.allowCustomProviders === false;
    if (isRestricted && input.providerID !== ENGINE_PROVIDER) await this.#assertAssigned(input, epoch);
  }

  #changeIdentity(): void {
    this.#epoch += 1;
    this.#installed = undefined;
  }

  #assertIdentity(epoch: number): void {
    if (epoch === this.#epoch) return;
    throw new ApiError(409, "policy_identity_changed", "The signed-in account changed. Retry the action.");
  }

  async #fetch(epoch: number): Promise<DesktopConfig | null> {
    const session = this.#session;
    if (!session) return null;
    const policy = await this.#readPolicy(session, epoch);
    const { changed } = await writeManagedDesktopPolicy(this.#config, policy);
    this.#assertIdentity(epoch);
    this.#installed = { epoch, policy };
    if (changed) this.onChange?.();
    return policy;
  }

  async #readPolicy(session: OrvikSession, epoch: number): Promise<DesktopConfig> {
    const checkIdentity = () => this.#assertIdentity(epoch);
    try {
      const answer = await readOrvikJson({ session, path: "/v1/me/desktop-config", checkIdentity });
      return desktopConfigSchema.parse(answer);
    } catch (failure) {
      throw failure instanceof ApiError ? failure : unverified();
    }
  }

  /**
   * Returns the valid policy, or null if none was ever received. Throws if there is one that can't be verified, so that
   * nothing is allowed.
   */
  async #policyInForce(epoch: number): Promise<DesktopConfig | null> {
    if (this.#installed?.epoch === epoch) return this.#installed.policy;
    if (this.#session) throw unverified();
    const { managedPolicy } = await readGlobalRuntimeOpencodeConfig(this.#config);
    this.#assertIdentity(epoch);
    if (!managedPolicy) return null;
    throw unavailable("Sign in to verify your organization's policy before continuing.");
  }

  async #assertNoGrants(request: Request, epoch: number): Promise<void> {
    const policy = await this.#policyInForce(epoch);
    for (const folder of requestedFolders(this.#config, new URL(request.url).pathname)) {
      const grant = await findForbiddenGrant(folder, policy?.execution);
      if (!grant) continue;
      const { path, tool } = grant;
      const message = tool
        ? `${path} allows "${tool}", which your organization limits. Remove that permission, or choose the default run mode.`
        : `${path} can't be read, and could allow what your organization limits. Mend it, or take it away.`;
      throw new ApiError(403, "organization_policy_denied", message);
    }
  }

  /** Throws unless the organisation has assigned the model. A person's own provider of the same name doesn't count. */
  async #assertAssigned(input: JsonRecord, epoch: number): Promise<void> {
    const checkIdentity = () => this.#assertIdentity(epoch);
    const providers = runtimeProviderMap(await readGlobalRuntimeOpencodeConfig(this.#config));
    checkIdentity();
    const session = this.#session;
    if (!session) throw unavailable("Sign in to verify assigned models.");
    const providerId = textOf(input.providerID) ?? "";
    const modelId = textOf(input.id) ?? textOf(input.modelID) ?? "";
    const read = (path: string, allowNotFound: boolean) =>
      readOrvikJson({ session, path, allowNotFound, checkIdentity });
    const isAssigned = await isAssignedModel({ providerId, modelId }, session.orgId, read).catch(
      (failure) => {
        if (failure instanceof ApiError) throw failure;
        throw unavailable("Your organization's assigned models could not be verified.");
      },
    );
    checkIdentity();
    const entry = ownEntry(providers, providerId);
    if (isAssigned && Object.hasOwn(ensurePlainObject(entry?.models), modelId)) return;
    const message = "Choose an AI model assigned by your organization.";
    throw new ApiError(403, "organization_model_denied", message);
  }
}

/** Returns the policy of a server, one instance for each. */
export const managedDesktopPolicy = perConfigState((config) => new ManagedDesktopPolicy(config));

function unverified(): ApiError {
  return unavailable("Your organization's policy could not be verified. Try again when connected.");
}

function unavailable(message: string): ApiError {
  return new ApiError(403, "policy_unavailable", message);
}

function textOf(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}
