// Reads the organisation's skills from the cloud. The list is read each time, the texts within a time limit.

import { withDeadline } from "@tidewell/base/deadline.ts";
import { externalFetch, type Transport } from "@tidewell/base/transports.ts";
import { parseJsonOrNothing } from "@tidewell/base/values.ts";
import * as z from "zod";
import { CloudNativeSkillSyncError } from "../../../engine/v2/cloud-skills.ts";
import type { CloudMcpDesiredConfig } from "../contracts.ts";
import { type McpResourceReader, openMcpResourceReader } from "./mcp-resources.ts";
import { type CloudSkillBody, SkillBodies } from "./skill-bodies.ts";
import { SKILL_INDEX_URI } from "./skill-catalog.ts";

const MAX_INDEX_BYTES = 1024 * 1024;
/**
 * Counts different addresses of type `skill-md`: 200 pass, 201 fail the whole index.
 */
const MAX_SKILLS = 200;
const MAX_BODY_BYTES = 256 * 1024;
/** A short limit, as a prompt waits for the skills. */
const TIME_LIMIT_MS = 3000;

/**
 * One entry outside these bounds fails the whole index, even an entry of another type, as types
 * are filtered later.
 */
const indexSchema = z.object({
  skills: z.array(
    z.object({
      name: z.string().min(1).max(64),
      type: z.string().max(64),
      url: z.string().startsWith("skill://").max(1024),
    }),
  ),
});

/** Returns the skills by URI. Throws if one of them is missing; network failures are thrown unchanged. */
export async function fetchCloudNativeSkills(
  config: CloudMcpDesiredConfig,
  fetcher: Transport = externalFetch,
  bodies = new SkillBodies(),
): Promise<CloudSkillBody[]> {
  // Index and texts share one limit: if session and index take 1200 ms, 1800 ms are left for the
  // texts.
  const start = performance.now();
  const { reader, uris } = await withDeadline(TIME_LIMIT_MS, () => openIndex(config, fetcher));
  const timeLeft = TIME_LIMIT_MS - (performance.now() - start);
  return bodies.read(uris, (uri) => readBody(reader, uri), timeLeft);
}

/**
 * Turns a null reader into an error with a code, while errors thrown by the fetcher pass through
 * as they are.
 */
async function openIndex(config: CloudMcpDesiredConfig, fetcher: Transport) {
  const reader = await openMcpResourceReader({ config, fetcher, clientName: "tidewell-server-cloud-skills" });
  if (!reader) throw failed("session_failed", "session could not be initialized");
  return { reader, uris: parseIndex(await reader.read(SKILL_INDEX_URI)) };
}

function parseIndex(text: string | null): string[] {
  if (text === null) throw failed("index_unavailable", "index could not be read");
  // Counts bytes, not characters, and comes first, so an oversized text is never parsed. Exactly
  // 1,048,576 bytes still pass.
  if (Buffer.byteLength(text) > MAX_INDEX_BYTES) {
    throw failed("index_too_large", "index exceeds the size limit");
  }
  const value = parseJsonOrNothing(text);
  if (value === undefined) throw failed("index_malformed", "index is not valid JSON");
  const { data: index } = indexSchema.safeParse(value);
  if (!index) throw failed("index_malformed", "index has an unexpected shape");
  // The set drops repeated addresses and keeps the order of the index, so two entries with one
  // address count once against the limit.
  const uris = new Set(index.skills.filter(({ type }) => type === "skill-md").map(({ url }) => url));
  if (uris.size > MAX_SKILLS) {
    throw failed("index_too_large", `index lists more than ${MAX_SKILLS} skills`);
  }
  return [...uris];
}

/**
 * Throws for a text that is missing or too large, so the caller never gets null. Exactly 262,144
 * bytes still pass.
 */
async function readBody(reader: McpResourceReader, uri: string): Promise<string> {
  const content = await reader.read(uri);
  if (content === null) throw failed("body_unavailable", `body could not be read: ${uri}`);
  if (Buffer.byteLength(content) <= MAX_BODY_BYTES) return content;
  throw failed("body_too_large", `body exceeds the size limit: ${uri}`);
}

/**
 * Makes the error without throwing it, so callers need `throw`. The code gets a prefix:
 * `index_malformed` becomes `cloud_skill_index_malformed`.
 */
function failed(code: string, problem: string): CloudNativeSkillSyncError {
  return new CloudNativeSkillSyncError(`cloud_skill_${code}`, `TideWell Cloud skill ${problem}`);
}
