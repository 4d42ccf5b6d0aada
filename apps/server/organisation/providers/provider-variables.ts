// Says which variables an organisation may set. All programs that the agent starts get them, and shells and interpreters
// run what stands in some, such as BASH_ENV.
import { isCredentialShaped } from "../../platform/model/credential-name.ts";
import type { CloudProvider } from "./connection.ts";

/** What the engine's catalogue of providers has beside names of keys, and the address of the product's own service. */
export const OTHER_VARIABLES: ReadonlySet<string> = new Set([
  "AWS_REGION",
  "AZURE_COGNITIVE_SERVICES_RESOURCE_NAME",
  "AZURE_RESOURCE_NAME",
  "CLARIFAI_PAT",
  "CLOUDFLARE_ACCOUNT_ID",
  "CLOUDFLARE_GATEWAY_ID",
  "DATABRICKS_HOST",
  "GOOGLE_APPLICATION_CREDENTIALS",
  "GOOGLE_VERTEX_LOCATION",
  "GOOGLE_VERTEX_PROJECT",
  "INFOMANIAK_PRODUCT_ID",
  "NEON_AI_GATEWAY_BASE_URL",
  "PRIVATEMODE_ENDPOINT",
  "SNOWFLAKE_ACCOUNT",
  "SNOWFLAKE_CORTEX_PAT",
  "WATSONX_AI_APIKEY",
  "WATSONX_AI_PROJECT_ID",
  "TIDEWELL_INFERENCE_BASE_URL",
]);

/** Whether the provider may set this variable. That its own configuration declares it proves nothing. */
export function isProviderVariable(name: string, provider: Pick<CloudProvider, "id">): boolean {
  return isCredentialShaped(name) || OTHER_VARIABLES.has(name) || name.startsWith(ownPrefix(provider));
}

/** Returns how the names of the provider's own variables begin. */
export function ownPrefix({ id }: Pick<CloudProvider, "id">): string {
  const name = /^lpr_/i.test(id) ? `lpr_${id.slice(-5)}` : id;
  return `${name.toUpperCase().replace(/[^A-Z0-9]/g, "_")}_`;
}
