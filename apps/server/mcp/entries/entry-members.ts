// The engine refuses an entry with a member of the wrong type, and only at its delivery, which fails no write.
import { ApiError } from "@tidewell/base/errors.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import * as z from "zod";

const text = z.string().nullish();
const texts = z.record(z.string(), z.string());
const oauth = z.object({
  clientId: text,
  clientSecret: text,
  scope: text,
  redirectUri: text,
  callbackPort: z.int().min(1).max(65_535).nullish(),
});

/** Others are passed over by the engine, as are those of the other type of entry. */
const MEMBERS = [
  { name: "enabled", schema: z.boolean(), what: "true or false" },
  { name: "timeout", schema: z.int().positive(), what: "a whole number of milliseconds above 0" },
  { name: "cwd", of: "local", schema: z.string(), what: "a string" },
  { name: "environment", of: "local", schema: texts, what: "an object of strings" },
  { name: "headers", of: "remote", schema: texts, what: "an object of strings" },
  { name: "oauth", of: "remote", schema: oauth.or(z.literal(false)), what: "false or valid OAuth settings" },
];

export function validateMcpMembers(entry: JsonRecord): void {
  for (const { name, of = entry.type, schema, what } of MEMBERS) {
    if (of !== entry.type || schema.nullish().safeParse(entry[name]).success) continue;
    throw new ApiError(400, "invalid_mcp_config", `MCP config ${name} must be ${what}`);
  }
}
