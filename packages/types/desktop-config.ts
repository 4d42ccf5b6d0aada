// The desktop policy that an organisation gives its members.
import * as z from "zod/mini";

/** While it is false, a policy is stored and has no effect. */
export const DESKTOP_POLICY_ENFORCEMENT_ENABLED: boolean = false;

const executionSchema = z.looseObject({
  /** "deny" forbids every command. */
  commands: z.optional(z.enum(["allow", "deny"])),
  /** Command patterns. */
  blockedCommands: z.optional(z.array(z.string())),
  /** When the list is there, even empty, the agent reaches no other origin. */
  browserOrigins: z.optional(z.array(z.string())),
  blockBrowserUploads: z.optional(z.boolean()),
});

/**
 * Only an explicit false of a control restricts. Unknown members are kept: the control plane may be newer than
 * this program.
 */
export const desktopConfigSchema = z.looseObject({
  allowCustomProviders: z.optional(z.boolean()),
  allowZenModel: z.optional(z.boolean()),
  allowMultipleWorkspaces: z.optional(z.boolean()),
  allowControlSettings: z.optional(z.boolean()),
  allowManageExtensions: z.optional(z.boolean()),
  allowBuiltInExtensions: z.optional(z.boolean()),
  allowAlphaUpdates: z.optional(z.boolean()),
  showWelcomePage: z.optional(z.boolean()),
  execution: z.optional(executionSchema),
});

export type DesktopConfig = z.infer<typeof desktopConfigSchema>;
export type DesktopExecutionPolicy = z.infer<typeof executionSchema>;

/** The controls that this program knows, without the unknown members that a policy may hold. */
export type DesktopPolicyControl = Exclude<keyof typeof desktopConfigSchema.shape, "execution">;
export type ExecutionPolicyControl = keyof typeof executionSchema.shape;
