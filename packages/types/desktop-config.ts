// The policy for the desktop app that an organisation gives to its members.
import * as z from "zod/mini";

/** If false, policies are stored but have no effect. */
export const DESKTOP_POLICY_ENFORCEMENT_ENABLED: boolean = false;

const executionSchema = z.looseObject({
  /** The value "deny" forbids every command. */
  commands: z.optional(z.enum(["allow", "deny"])),
  /** Patterns of forbidden commands. */
  blockedCommands: z.optional(z.array(z.string())),
  /** Origins that the agent may reach. If the list exists, all others are forbidden, even if it is empty. */
  browserOrigins: z.optional(z.array(z.string())),
  blockBrowserUploads: z.optional(z.boolean()),
});

/**
 * The policy. A control restricts only if it is explicitly false. Unknown members are kept, as the control plane may be
 * newer than this program.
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

/** Names of the controls that this program knows. */
export type DesktopPolicyControl = Exclude<keyof typeof desktopConfigSchema.shape, "execution">;
export type ExecutionPolicyControl = keyof typeof executionSchema.shape;
