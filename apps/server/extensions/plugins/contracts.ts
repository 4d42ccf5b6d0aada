// A plugin as the installer gets it from a marketplace or a repository, and as it is stored once installed.

import { ApiError } from "@tidewell/base/errors.ts";
import { assertSettingDepth } from "@tidewell/base/json-depth.ts";
import * as z from "zod";

/** Far more than any real plugin has. */
export const MAX_COMPONENTS = 1000;

const optionalText = z
  .string()
  .nullish()
  .transform((text) => text ?? null);
const filledText = z.string().refine((text) => text.trim() !== "");

const resolvedSchema = z.object({
  plugin: z.object({
    id: filledText,
    name: filledText,
    description: optionalText,
    /** Time of the last change, by the marketplace's clock. */
    updatedAt: optionalText,
  }),
  memberships: z
    .array(
      z.object({
        configObjectId: filledText,
        configObject: z.object({
          id: z.string(),
          /** The kind: "skill", "agent", "command", "context" or "mcp". */
          objectType: z.string(),
          title: z.string(),
          description: optionalText,
          currentRelativePath: optionalText,
          status: z.string(),
          updatedAt: optionalText,
          latestVersion: z
            .object({
              id: z.string(),
              rawSourceText: optionalText,
              /** For the kind "mcp": an object with `mcpServers`, by name. */
              normalizedPayloadJson: z.unknown(),
            })
            .nullable(),
        }),
      }),
    )
    .max(MAX_COMPONENTS),
});

export type CloudPluginResolved = z.infer<typeof resolvedSchema>;
export type PluginMembership = CloudPluginResolved["memberships"][number];

export function readCloudPluginResolved(value: unknown): CloudPluginResolved {
  assertSettingDepth(value);
  const { data, error } = resolvedSchema.safeParse(value);
  if (data) return data;
  const place = ["resolved", ...(error.issues[0]?.path ?? [])].join(".");
  throw new ApiError(400, "invalid_payload", `The plugin can't be read: check ${place}`);
}

const installedFileSchema = z.object({
  configObjectId: z.string(),
  objectType: z.string(),
  title: z.string(),
  /** Path from the workspace's root, with "/" as separator. Null for MCP servers, which are no file. */
  path: z.string().nullable(),
  updatedAt: z.string().nullable(),
});

export const installedCloudPluginSchema = z.object({
  pluginId: z.string(),
  name: z.string(),
  marketplaceId: z.string().nullable(),
  updatedAt: z.string().nullable(),
  files: z.array(installedFileSchema),
});

export type InstalledCloudPluginFile = z.infer<typeof installedFileSchema>;
export type InstalledCloudPlugin = z.infer<typeof installedCloudPluginSchema>;

/** Limit for all files of a plugin together. */
export const MAX_PLUGIN_BYTES = 32 * 1024 * 1024;

/** Limit for a single file. The list of skills accepts no longer one. */
export const MAX_COMPONENT_BYTES = 1024 * 1024;
