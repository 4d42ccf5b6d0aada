import { randomUUID } from "node:crypto";
import { perConfigState } from "./per-config.ts";

/** The token of the server's own engine, and so of everything that the agent starts. It allows very little. */
export const agentToken = perConfigState(() => `twa_${randomUUID().replaceAll("-", "")}`);
