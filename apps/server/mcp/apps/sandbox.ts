// Builds the page in which the app shows an App, and the policy that limits the App to what its server declared.
import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { parseUrl } from "@tidewell/base/http-url.ts";
import { ensurePlainObject, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { MAX_DOMAINS, type McpAppCspDomains } from "./document.ts";

const MAX_CSP_CHARS = 8192;

export const MCP_APP_SANDBOX_PROXY_CSS =
  "html,body{width:100%;height:100%;margin:0;overflow:hidden;background:transparent}";

/**
 * The scripts. They are plain files, since a build may change a function's text. The second script uses the first one's
 * function.
 */
export const MCP_APP_SANDBOX_PROXY_SCRIPT = browserScript("bootstrap") + browserScript("proxy");

/** The page. The style is part of it, as a separate style sheet would delay the script. */
export const MCP_APP_SANDBOX_PROXY_HTML = `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width,initial-scale=1">
<style>${MCP_APP_SANDBOX_PROXY_CSS}</style>
<title>MCP App sandbox</title>
</head>
<body><script>${MCP_APP_SANDBOX_PROXY_SCRIPT}</script></body>
</html>
`;

/** Reads the policy from the page's query. Invalid parts are left out, which only makes the policy stricter. */
export function parseMcpAppSandboxCsp(value: string | null | undefined): McpAppCspDomains {
  const isReadable = value && value.length <= MAX_CSP_CHARS;
  const given = ensurePlainObject(isReadable ? parseJsonOrNothing(value) : undefined);
  const origins = (list: unknown) =>
    Array.isArray(list) ? list.filter(safeOrigin).slice(0, MAX_DOMAINS) : [];
  return {
    connectDomains: origins(given.connectDomains),
    resourceDomains: origins(given.resourceDomains),
    frameDomains: origins(given.frameDomains),
    baseUriDomains: origins(given.baseUriDomains),
  };
}

/** Whether the text is an origin in its normal spelling, without characters that have a meaning in a policy. */
export function safeOrigin(value: unknown): value is string {
  if (typeof value !== "string" || /[\s;'"]/.test(value)) return false;
  const url = parseUrl(value);
  return (url?.protocol === "https:" || url?.protocol === "http:") && url.origin === value;
}

export function buildMcpAppSandboxCsp({
  connectDomains,
  resourceDomains,
  frameDomains,
  baseUriDomains,
}: McpAppCspDomains): string {
  const directives: [name: string, ...sources: string[]][] = [
    ["default-src", "'none'"],
    ["script-src", "'self'", "'unsafe-inline'", ...resourceDomains],
    ["style-src", "'self'", "'unsafe-inline'", ...resourceDomains],
    ["connect-src", ...(connectDomains.length > 0 ? connectDomains : ["'none'"])],
    ["img-src", "'self'", "data:", "blob:", ...resourceDomains],
    ["font-src", "'self'", "data:", ...resourceDomains],
    ["media-src", "'self'", "blob:", ...resourceDomains],
    ["frame-src", "'self'", ...frameDomains],
    ["base-uri", ...(baseUriDomains.length > 0 ? baseUriDomains : ["'self'"])],
    ["worker-src", "'self'", "blob:", ...resourceDomains],
    ["object-src", "'none'"],
    ["form-action", "'none'"],
  ];
  return directives.map((directive) => directive.join(" ")).join("; ");
}

/** Reads a script. Both in the source tree and in the built server, the scripts lie in a folder beside the program. */
function browserScript(name: string): string {
  const here = dirname(fileURLToPath(import.meta.url));
  return readFileSync(join(here, "mcp-app-scripts", `${name}.js`), "utf8");
}
