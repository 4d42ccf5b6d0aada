// The desktop policy that an organisation gives its members.
import { z } from "zod";

/** While it is false, a policy is stored and has no effect. */
export const DESKTOP_POLICY_ENFORCEMENT_ENABLED: boolean = false;

const executionSchema = z.looseObject({
  /** "deny" forbids every command. */
  commands: z.string().optional(),
  /** Command patterns. */
  blockedCommands: z.array(z.string()).optional(),
  /** When the list is there, even empty, the agent reaches no other origin. */
  browserOrigins: z.array(z.string()).optional(),
  blockBrowserUploads: z.boolean().optional(),
});

/** Unknown members are kept: the control plane may be newer than this program. */
export const desktopConfigSchema = z.looseObject({
  allowCustomProviders: z.boolean().optional(),
  allowZenModel: z.boolean().optional(),
  execution: executionSchema.optional(),
});

export type DesktopConfig = z.infer<typeof desktopConfigSchema>;
export type DesktopExecutionPolicy = z.infer<typeof executionSchema>;
