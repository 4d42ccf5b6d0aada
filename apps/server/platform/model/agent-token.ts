import { randomUUID } from "node:crypto";
import { perConfigState } from "./per-config.ts";

/**
 * The token of the server's own engine, and so of everything that the agent starts. It allows what a collaborator's
 * does, but no answer to what the agent asks a person.
 */
export const agentToken = perConfigState(() => `twa_${randomUUID().replaceAll("-", "")}`);
