// The organisation's desktop policy for one server: fetched with the member's session, and asked before an action.
// While the build does not enforce policies, it fetches nothing and allows everything.

import { randomBytes } from "node:crypto";
import { equalSecrets } from "@tidewell/base/digests.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { DESKTOP_POLICY_ENFORCEMENT_ENABLED, type DesktopConfig, desktopConfigSchema } from "@tidewell/types";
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
import { beginsTurn, engineRequestChecks, requestedFolders, serverRequestChecks } from "./request-checks.ts";
import { ENGINE_PROVIDER, policyDenial } from "./rules.ts";

export class ManagedDesktopPolicy {
  /** Lets its bearer ask for verdicts and nothing else. It never leaves the process by itself. */
  readonly evaluationToken = randomBytes(32).toString("base64url");
  /** Called when a fetched policy differs from the stored one. */
  onChange: (() => void) | undefined;
  readonly #config: ServerConfig;
  #session: OrvikSession | null = null;
  /** Rises whenever somebody else is signed in, or nobody: what was found out before no longer holds. */
  #generation = 0;
  #installed: { generation: number; policy: DesktopConfig } | undefined;
  #fetching: { generation: number; policy: Promise<DesktopConfig | null> } | undefined;

  constructor(config: ServerConfig) {
    this.#config = config;
  }

  authenticatesEvaluation(request: Request): boolean {
    const token = bearerToken(request);
    return token !== undefined && equalSecrets(token, this.evaluationToken);
  }

  /** Fails when the policy can't be fetched; the session is held all the same. */
  async setSession(session: OrvikSession): Promise<void> {
    // The desktop hands the same session over again at every resume; checks under way stay valid.
    if (!isSameSession(this.#session, session)) this.#changeIdentity();
    this.#session = session;
    await this.current();
  }

  /** The stored policy stays: signing out does not lift it. */
  clearSession(): void {
    this.#session = null;
    this.#changeIdentity();
  }

  /** Fetches it again, unless that is under way. */
  async current(): Promise<DesktopConfig | null> {
    if (!DESKTOP_POLICY_ENFORCEMENT_ENABLED) return null;
    const generation = this.#generation;
    if (this.#fetching?.generation === generation) return this.#fetching.policy;
    const fetching = { generation, policy: this.#fetch(generation) };
    this.#fetching = fetching;
    try {
      return await fetching.policy;
    } finally {
      if (this.#fetching === fetching) this.#fetching = undefined;
    }
  }

  /** Throws the refusal. `engine` tells a request to an engine from one to this server's own routes. */
  async assertRequest(request: Request, path: string, engine = false): Promise<void> {
    if (!DESKTOP_POLICY_ENFORCEMENT_ENABLED) return;
    const generation = this.#generation;
    try {
      const checks = await (engine
        ? engineRequestChecks(request, path)
        : serverRequestChecks(request, path, this.#config));
      for (const { action, input } of checks) {
        this.#assertIdentity(generation);
        await this.assert(action, input);
      }
      if (engine && beginsTurn(request.method, path)) await this.#assertNoGrants(request, generation);
    } finally {
      this.#assertIdentity(generation);
    }
  }

  async assert(action: PolicyAction, input: JsonRecord = {}): Promise<void> {
    if (!DESKTOP_POLICY_ENFORCEMENT_ENABLED) return;
    const generation = this.#generation;
    const policy = await this.#policyInForce(generation);
    this.#assertIdentity(generation);
    if (!policy) return;
    const denial = policyDenial(policy, action, input);
    if (denial !== null) throw new ApiError(403, "organization_policy_denied", denial);
    const isRestricted = action === "model" && policy.allowCustomProviders === false;
    if (isRestricted && input.providerID !== ENGINE_PROVIDER) await this.#assertAssigned(input, generation);
  }

  #changeIdentity(): void {
    this.#generation += 1;
    this.#installed = undefined;
  }

  #assertIdentity(generation: number): void {
    if (generation === this.#generation) return;
    throw new ApiError(409, "policy_identity_changed", "The signed-in account changed. Retry the action.");
  }

  async #fetch(generation: number): Promise<DesktopConfig | null> {
    const session = this.#session;
    if (!session) return null;
    const policy = await this.#readPolicy(session, generation);
    const { changed } = await writeManagedDesktopPolicy(this.#config, policy);
    this.#assertIdentity(generation);
    this.#installed = { generation, policy };
    if (changed) this.onChange?.();
    return policy;
  }

  async #readPolicy(session: OrvikSession, generation: number): Promise<DesktopConfig> {
    const checkIdentity = () => this.#assertIdentity(generation);
    try {
      const answer = await readOrvikJson({ session, path: "/v1/me/desktop-config", checkIdentity });
      return desktopConfigSchema.parse(answer);
    } catch (failure) {
      throw failure instanceof ApiError ? failure : unverified();
    }
  }

  /** Null where no policy was ever received. Without a verified one nothing is allowed. */
  async #policyInForce(generation: number): Promise<DesktopConfig | null> {
    if (this.#installed?.generation === generation) return this.#installed.policy;
    if (this.#session) throw unverified();
    const { managedPolicy } = await readGlobalRuntimeOpencodeConfig(this.#config);
    this.#assertIdentity(generation);
    if (!managedPolicy) return null;
    throw unavailable("Sign in to verify your organization's policy before continuing.");
  }

  async #assertNoGrants(request: Request, generation: number): Promise<void> {
    const policy = await this.#policyInForce(generation);
    for (const folder of requestedFolders(this.#config, new URL(request.url).pathname)) {
      const grant = await findForbiddenGrant(folder, policy?.execution);
      if (!grant) continue;
      const message = `${grant.path} allows "${grant.tool}", which your organization limits. Remove that permission, or choose the default run mode.`;
      throw new ApiError(403, "organization_policy_denied", message);
    }
  }

  /** The engine must have the model from the organisation, not from somebody's own provider of the same name. */
  async #assertAssigned(input: JsonRecord, generation: number): Promise<void> {
    const checkIdentity = () => this.#assertIdentity(generation);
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
    const entry = Object.hasOwn(providers, providerId) ? providers[providerId] : undefined;
    if (isAssigned && Object.hasOwn(ensurePlainObject(entry?.models), modelId)) return;
    const message = "Choose an AI model assigned by your organization.";
    throw new ApiError(403, "organization_model_denied", message);
  }
}

/** One instance for each server. */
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
