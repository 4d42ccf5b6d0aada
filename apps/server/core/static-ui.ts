// Serves a web app from a folder. A browser that opens the server's address gets the app, which can use the API.
import { readFile, stat } from "node:fs/promises";
import { extname } from "node:path";
import { resolveWithinRoot } from "@tidewell/base/contain.ts";
import { envText } from "@tidewell/base/env.ts";
import { ApiError, formatError } from "@tidewell/base/errors.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { DirectResponse } from "../platform/http/direct-response.ts";
import { decodePathSegment, jsonResponse } from "../platform/http/http.ts";
import type { ServerConfig } from "../platform/model/types.ts";
import { isFromOwnBrowser, maySeeBootstrapToken } from "./bootstrap-host.ts";
import { pageCarriesToken, redeemSignInCode } from "./web-sign-in.ts";

export interface StaticAnswer {
  response: Response;
  /** True if the answer carries the client token. It gets no CORS headers then, as no other page may read it. */
  private: boolean;
}

const INDEX_PAGE = "index.html";
const ASSETS = "/assets/";
const CACHE_ASSET = "public, max-age=31536000, immutable";
const CACHE_OTHER = "no-cache";

const CONTENT_TYPES = new Map([
  [".html", "text/html; charset=utf-8"],
  [".js", "text/javascript; charset=utf-8"],
  [".mjs", "text/javascript; charset=utf-8"],
  [".css", "text/css; charset=utf-8"],
  [".json", "application/json; charset=utf-8"],
  [".map", "application/json; charset=utf-8"],
  [".svg", "image/svg+xml; charset=utf-8"],
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".webp", "image/webp"],
  [".ico", "image/x-icon"],
  [".woff", "font/woff"],
  [".woff2", "font/woff2"],
  [".ttf", "font/ttf"],
]);

/** Returns the answer, or undefined when the request is not for the web app. */
export async function serveStaticUi(
  request: Request,
  config: ServerConfig,
): Promise<StaticAnswer | undefined> {
  const root = envText("TIDEWELL_WEB_ROOT");
  if (!root || !["GET", "HEAD"].includes(request.method)) return undefined;
  const path = new URL(request.url).pathname;
  if (path.startsWith("/w/")) return undefined;
  try {
    const file = decodePathSegment(path).replace(/^\/+/, "") || INDEX_PAGE;
    const answer = await serveFile(root, file, request, config);
    if (answer || path.startsWith(ASSETS)) return answer;
    // Other paths get the start page, as the app has routes of its own, such as "/settings/general".
    return await serveFile(root, INDEX_PAGE, request, config);
  } catch (error) {
    // A missing web root is no error here: the server has warned of it at its start.
    if (!(error instanceof ApiError)) return ifMissing(error);
    return { response: jsonResponse(formatError(error), error.status), private: false };
  }
}

async function serveFile(
  root: string,
  file: string,
  request: Request,
  config: ServerConfig,
): Promise<StaticAnswer | undefined> {
  const path = await findFile(root, file);
  if (!path) return undefined;
  const isAsset = new URL(request.url).pathname.startsWith(ASSETS);
  const headers = {
    "Content-Type": CONTENT_TYPES.get(extname(path).toLowerCase()) ?? "application/octet-stream",
    "Cache-Control": isAsset ? CACHE_ASSET : CACHE_OTHER,
    // Against clickjacking: no other page may embed the app.
    ...(extname(path) === ".html" && { "Content-Security-Policy": "frame-ancestors 'none'" }),
  };
  if (request.method === "HEAD") return { response: new Response(null, { headers }), private: false };
  const content = await readFile(path);
  const access = file === INDEX_PAGE ? bootstrapAccess(request, config) : "none";
  const token = config.token.trim();
  if (access === "none" || !token)
    return { response: new DirectResponse(content, { headers }), private: false };
  // A page with the token for one browser must not be cached.
  if (access === "once") headers["Cache-Control"] = "no-store";
  const page = injectScript(content.toString("utf8"), bootstrapScript(token));
  return { response: new DirectResponse(page, { headers }), private: true };
}

async function findFile(root: string, file: string): Promise<string | undefined> {
  const path = await resolveWithinRoot(root, file);
  const found = await stat(path).catch(() => undefined);
  return found?.isFile() ? path : undefined;
}

/** Whether this request's page carries the client token. */
function bootstrapAccess(request: Request, config: ServerConfig): "always" | "once" | "none" {
  if (!maySeeBootstrapToken(request.headers.get("host"), config.host)) return "none";
  if (pageCarriesToken() && isFromOwnBrowser(request)) return "always";
  return redeemSignInCode(request, config) ? "once" : "none";
}

/** Makes the script. Characters of the JSON that could end the script element or the line are escaped. */
function bootstrapScript(token: string): string {
  const json = JSON.stringify({ token }).replace(
    /[<>&\u2028\u2029]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
  return `<script>window.__TIDEWELL_BOOTSTRAP__ = ${json}</script>`;
}

function injectScript(page: string, script: string): string {
  const headEnd = Math.max(0, page.search(/<\/head>/i));
  return page.slice(0, headEnd) + script + page.slice(headEnd);
}
