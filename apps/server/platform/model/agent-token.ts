import { randomUUID } from "node:crypto";
import { perConfigState } from "./per-config.ts";

/** The token of the server's own engine. Everything that the agent starts can use it, so it allows very little. */
export const agentToken = perConfigState(() => `twa_${randomUUID().replaceAll("-", "")}`);
