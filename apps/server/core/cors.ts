// Decides which browser pages may read the server's answers.
import type { ServerConfig } from "../platform/model/types.ts";
import { withHeaders } from "./answer-headers.ts";

/**
 * A browser holds back a cross-origin request with a custom header that is not named here, so a
 * new client header must be added.
 */
const ALLOWED_HEADERS =
  "Authorization, Content-Type, X-TideWell-Host-Token, X-TideWell-Client-Id, X-OpenCode-Directory, X-Opencode-Directory, x-opencode-directory";
const ALLOWED_METHODS = "GET,POST,PUT,PATCH,DELETE,OPTIONS";
const EXPOSED_HEADERS = "X-Next-Cursor, Link";

export function withCors(response: Response, request: Request, config: ServerConfig): Response {
  const origin = allowedOrigin(request.headers.get("Origin"), config.corsOrigins);
  // Without these headers the browser keeps the answer from the page, but the request has been
  // handled all the same.
  if (!origin) return response;
  return withHeaders(response, (headers) => {
    // Names that a handler has already exposed are kept in front of the server's own.
    const exposed = headers.get("Access-Control-Expose-Headers");
    headers.set("Access-Control-Allow-Origin", origin);
    headers.set("Access-Control-Allow-Headers", ALLOWED_HEADERS);
    headers.set("Access-Control-Allow-Methods", ALLOWED_METHODS);
    headers.set(
      "Access-Control-Expose-Headers",
      exposed ? `${exposed}, ${EXPOSED_HEADERS}` : EXPOSED_HEADERS,
    );
    headers.set("Vary", "Origin");
  });
}

function allowedOrigin(origin: string | null, allowed: readonly string[]): string | undefined {
  // The wildcard also applies to requests without an Origin. Otherwise the origin must equal an
  // entry exactly.
  if (allowed.includes("*")) return "*";
  return origin !== null && allowed.includes(origin) ? origin : undefined;
}
