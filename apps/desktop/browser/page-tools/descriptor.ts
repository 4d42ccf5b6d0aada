// A site's tool as the agent may see it. Everything that a site says of its tool is checked, cleaned and bounded here.
import { isRecord } from "@tidewell/base/values.ts";
import type { Frame } from "../../shell/index.ts";
import { UNTRUSTED } from "../agent/failure.ts";
import { WebMcpBrokerError } from "./failure.ts";
import { stableStringify } from "./json.ts";
import { assertInput, checkedSchema, type SiteSchema } from "./schema.ts";

export interface SiteToolDescriptor {
  name: string;
  title: string;
  description: string;
  inputSchema?: SiteSchema;
  /** Claims of the site, on which no decision rests. */
  annotations: { readOnlyHint: boolean; untrustedContentHint: boolean };
  origin: string;
  trust: typeof UNTRUSTED;
}

export interface SanitizedSiteTool {
  descriptor: SiteToolDescriptor;
  /** Equal for equal descriptors, and only for those. */
  digest: string;
  /** Fails with a description of what is wrong with the input. */
  assertInput(input: unknown): void;
}

const MAX_TITLE_LENGTH = 256;
const MAX_DESCRIPTION_LENGTH = 4_096;
const TOOL_NAME_PATTERN = /^[A-Za-z0-9_.-]{1,128}$/;
const LOOPBACK = /^(localhost|\[::1\]|127(\.\d{1,3}){3})$/;
const CONTROL = /[\0-\x08\v\f\x0e-\x1f\x7f]/g;

export function sanitizeSiteTool(raw: unknown, frame: Pick<Frame, "url">): SanitizedSiteTool {
  if (!isRecord(raw)) throw refused("The site returned an invalid WebMCP tool descriptor.");
  const name = toolName(raw);
  if (name === undefined) throw refused("The site tool name is invalid.");
  const origin = frameOrigin(frame);
  if (!origin) throw refused("WebMCP tools are only accepted from HTTP(S) documents.");
  if (raw.origin !== undefined && raw.origin !== origin) {
    throw refused("The site tool origin does not match its document.");
  }
  const title = sanitizeText(raw.title ?? "", MAX_TITLE_LENGTH, "The site tool title");
  const label = "The site tool description";
  const description = sanitizeText(raw.description, MAX_DESCRIPTION_LENGTH, label);
  if (!description) throw refused(`${label} must not be empty.`);
  const inputSchema = raw.inputSchema === undefined ? undefined : checkedSchema(raw.inputSchema);
  const hints = isRecord(raw.annotations) ? raw.annotations : {};
  const descriptor: SiteToolDescriptor = {
    name,
    title,
    description,
    ...(inputSchema !== undefined && { inputSchema }),
    annotations: {
      readOnlyHint: hints.readOnlyHint === true,
      untrustedContentHint: hints.untrustedContentHint === true,
    },
    origin,
    trust: UNTRUSTED,
  };
  return {
    descriptor,
    digest: stableStringify(descriptor),
    assertInput(input) {
      if (inputSchema !== undefined) assertInput(inputSchema, input);
    },
  };
}

export function toolName(raw: unknown): string | undefined {
  const name = isRecord(raw) ? raw.name : undefined;
  return typeof name === "string" && TOOL_NAME_PATTERN.test(name) ? name : undefined;
}

/**
 * Returns the frame's origin, or undefined if the document came unprotected, so that anybody on its way could have
 * written it.
 */
export function frameOrigin({ url }: Pick<Frame, "url">): string | undefined {
  if (!URL.canParse(url)) return undefined;
  const { protocol, hostname, origin } = new URL(url);
  const isSafe = protocol === "https:" || (protocol === "http:" && LOOPBACK.test(hostname));
  return isSafe ? origin : undefined;
}

/** Cleans a text. `execute.js` of the page scripts must clean in the same way. */
function sanitizeText(value: unknown, maxLength: number, label: string): string {
  if (typeof value !== "string") throw refused(`${label} must be a string.`);
  const text = value.replace(CONTROL, "").trim();
  if (text.length > maxLength) throw refused(`${label} is too long.`);
  return text;
}

function refused(message: string): WebMcpBrokerError {
  return new WebMcpBrokerError("invalid_site_tool", message);
}
