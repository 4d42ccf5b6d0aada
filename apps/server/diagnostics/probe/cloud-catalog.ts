// Asks the organisation's cloud endpoint from this server whether it lists the tools that the agent needs. Together
// with what the engine has recorded, the answer tells on which side a fault lies.
import { envText } from "@tidewell/base/env.ts";
import { runtimeDiagnosticFetch, runtimeDiagnosticTransportInfo } from "@tidewell/base/transports.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { prepareCloudProbe, resolveTrustSource, safeCatalogEndpoint } from "./admission.ts";
import { exchangeCatalog } from "./catalog-exchange.ts";
import {
  type CatalogExchangeOutcome,
  type CloudCatalogProbeInput,
  type CloudCatalogProbeResult,
  type CloudProbeRefusalCode,
  type CloudTrustSource,
  nothingFound,
} from "./contracts.ts";
import { retryableFor } from "./failure-classification.ts";

/** The variable that names a file of further authorities, which this process trusts too. */
export const EXTRA_CA_VARIABLE = "NODE_EXTRA_CA_CERTS";

const PROXY_VARIABLES = ["HTTPS_PROXY", "https_proxy", "HTTP_PROXY", "http_proxy", "ALL_PROXY", "all_proxy"];
const TIMEOUT_MS = 12_000;
const MAX_ACTIVE_PROBES = 16;

/** Counts the probes of all servers in this process, as they share its way out. */
let activeProbes = 0;

/** Runs a probe. Never throws, and keeps nothing for the next call. */
export async function probeTidewellCloudCatalog(
  input: CloudCatalogProbeInput,
): Promise<CloudCatalogProbeResult> {
  const { engineRegistration, env = process.env, now = Date.now } = input;
  const startedAt = now();
  const outcome = await observe(input, now);
  return {
    ...outcome,
    performed: outcome.status !== "not-performed",
    durationMs: Math.max(0, Math.round(now() - startedAt)),
    ...runtimeDiagnosticTransportInfo(),
    ...(input.fetchImpl && { transport: "test-seam" }),
    proxyConfigured: PROXY_VARIABLES.some((name) => envText(name, env) !== undefined),
    extraCaConfigured: envText(EXTRA_CA_VARIABLE, env) !== undefined,
    trustSource: trustSource(input),
    linkedOrvikOriginPresent: input.linkedOrvikOrigin !== null,
    engineRegistrationStatus: engineRegistration.status,
    engineEvidenceSource: engineRegistration.source,
    engineEvidenceAgeMs: engineRegistration.recordAgeMs,
  };
}

async function observe(input: CloudCatalogProbeInput, now: () => number): Promise<CatalogExchangeOutcome> {
  const { signal, requestId, textGate, timeoutMs = TIMEOUT_MS, fetchImpl = runtimeDiagnosticFetch } = input;
  if (signal?.aborted) return notPerformed("timeout");
  const prepared = prepareCloudProbe(input);
  if (typeof prepared === "string") return notPerformed(prepared);
  if (activeProbes >= MAX_ACTIVE_PROBES) return notPerformed("probe_busy");
  activeProbes++;
  try {
    return await exchangeCatalog({
      ...prepared,
      requestId,
      textGate,
      fetch: fetchImpl,
      now,
      timeoutMs: Math.min(Math.max(1, Math.round(timeoutMs)), TIMEOUT_MS),
      signal,
    });
  } finally {
    activeProbes--;
  }
}

/** Tells the rule that admits the endpoint, even if something else forbids the probe. */
function trustSource({ config, linkedOrvikOrigin }: CloudCatalogProbeInput): CloudTrustSource {
  const endpoint = isRecord(config) ? safeCatalogEndpoint(config.url) : undefined;
  return endpoint ? resolveTrustSource(endpoint, linkedOrvikOrigin) : "not-evaluated";
}

function notPerformed(code: CloudProbeRefusalCode): CatalogExchangeOutcome {
  return {
    ...nothingFound(),
    status: "not-performed",
    stage: "eligibility",
    code,
    retryable: retryableFor(code, null),
    steps: [`eligibility ${code}`],
  };
}
