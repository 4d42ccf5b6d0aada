// Reads the page of an App from its server: one HTML document, and the permissions that it needs.
import { parseUrl } from "@tidewell/base/http-url.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { isHttpsOrLoopback, MCP_APP_MIME_TYPE } from "./connection.ts";
import { refusal } from "./host.ts";

/** Origins that the page may connect to, load from, embed, and use as its base. */
export interface McpAppCspDomains {
  connectDomains: string[];
  resourceDomains: string[];
  frameDomains: string[];
  baseUriDomains: string[];
}

export interface McpAppPresentation {
  csp: McpAppCspDomains;
  /**
   * True unless the metadata says exactly `false`, so a missing or malformed value still gives a
   * border.
   */
  prefersBorder: boolean;
}

export interface HtmlResource {
  html: string;
  /** The metadata of the resource, not of the tool. */
  meta: unknown;
}

const MAX_RESOURCE_BYTES = 768 * 1024;
/**
 * Base64 turns 3 bytes into 4 characters: 786,432 bytes need 262,144 groups, or 1,048,576
 * characters.
 */
const MAX_BLOB_CHARS = Math.ceil(MAX_RESOURCE_BYTES / 3) * 4;
/**
 * Applies to each of the four lists separately. The refusal in `domainList` spells out the number,
 * so change both together.
 */
export const MAX_DOMAINS = 16;
const MAX_DOMAIN_CHARS = 2048;

/** Finds the page in the answer to `resources/read`. */
export function findHtmlResource(resourceUri: string, { contents }: JsonRecord): HtmlResource {
  // Contents with another URI are ignored. An answer without an array counts as having no match.
  const found = Array.isArray(contents)
    ? contents.filter(isRecord).filter(({ uri }) => uri === resourceUri)
    : [];
  const [content] = found;
  // Two contents with the same URI are refused too, as nothing tells which one is the page.
  if (!content || found.length > 1) {
    throw invalid("The MCP App resource must return exactly one matching HTML resource.");
  }
  const { mimeType } = content;
  // Case is ignored but spacing isn't: `text/html; profile=mcp-app` is refused.
  if (typeof mimeType !== "string" || mimeType.toLowerCase() !== MCP_APP_MIME_TYPE) {
    throw refusal("invalid_resource_mime", `MCP App resources must use ${MCP_APP_MIME_TYPE}.`);
  }
  return { html: decodeResourceHtml(content), meta: content._meta };
}

export function decodeResourceHtml({ text, blob }: JsonRecord): string {
  if (typeof text === "string" && blob === undefined) {
    // Counts bytes, not characters: 400,000 times "é" is 800,000 bytes and too large.
    if (Buffer.byteLength(text) > MAX_RESOURCE_BYTES) throw tooLarge();
    return text;
  }
  // An empty `text` counts as present, so it is accepted alone but refused beside a `blob`.
  if (typeof blob !== "string" || text !== undefined) {
    throw invalid("The MCP App resource must contain exactly one of text or blob HTML.");
  }
  const bytes = strictBase64Bytes(blob);
  try {
    // Without `fatal`, malformed bytes would silently become replacement characters.
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    throw invalid("The MCP App resource blob is not valid UTF-8 HTML.");
  }
}

/** Decodes Base64. The text's length is limited first, which also limits the bytes. */
export function strictBase64Bytes(text: string): Buffer {
  if (text.length > MAX_BLOB_CHARS) throw tooLarge();
  // `Buffer.from` skips characters that it doesn't know instead of failing, so the spelling is
  // checked here. "YQ==" passes; "YQ" lacks its padding and is refused.
  if (text.length % 4 !== 0 || !/^[A-Za-z0-9+/]*={0,2}$/.test(text)) {
    throw invalid("The MCP App resource blob is not valid base64.");
  }
  return Buffer.from(text, "base64");
}

export function resourcePresentationMeta(meta: unknown): McpAppPresentation {
  const ui = ensurePlainObject(ensurePlainObject(meta).ui);
  const csp = ensurePlainObject(ui.csp);
  // The presence of a key is enough for a refusal, even if its value is `false`.
  if (Object.keys(ensurePlainObject(ui.permissions)).length > 0 || Object.hasOwn(ui, "domain")) {
    throw refusal(
      "unsupported_resource_permissions",
      "This TideWell host slice does not grant device permissions or dedicated sandbox origins.",
    );
  }
  return {
    csp: {
      connectDomains: domainList(csp.connectDomains),
      resourceDomains: domainList(csp.resourceDomains),
      frameDomains: domainList(csp.frameDomains),
      baseUriDomains: domainList(csp.baseUriDomains),
    },
    prefersBorder: ui.prefersBorder !== false,
  };
}

/** Returns each origin once, in its normal spelling. */
export function domainList(value: unknown): string[] {
  if (value === undefined) return [];
  // Counts before duplicates are removed, so 17 copies of one origin are refused.
  if (!Array.isArray(value) || value.length > MAX_DOMAINS) {
    throw refusal("invalid_resource_csp", "MCP App CSP domain lists must contain at most 16 origins.");
  }
  return [...new Set(value.map(safeDomain))];
}

export function safeDomain(value: unknown): string {
  const url = typeof value === "string" && value.length <= MAX_DOMAIN_CHARS ? parseUrl(value) : undefined;
  // The parser gives an address without a path the path "/", so a bare origin passes with or
  // without the final slash.
  const isOrigin = url && !url.username && !url.password && url.pathname === "/" && !url.search && !url.hash;
  if (isOrigin && isHttpsOrLoopback(url)) return url.origin;
  throw refusal(
    "invalid_resource_csp",
    "MCP App CSP domains must be HTTPS origins (or loopback HTTP origins).",
  );
}

function invalid(message: string) {
  return refusal("invalid_resource", message);
}

export function tooLarge() {
  return refusal("resource_too_large", "The MCP App resource exceeds the 768 KiB host limit.");
}
