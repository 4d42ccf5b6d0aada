// Asks the engine for the rules of permission that hold for an agent in a conversation. What the person has allowed
// with "always" isn't among them.
import { asText, ensurePlainObject, isRecord } from "@tidewell/base/values.ts";
import { isPermissionAction, type PermissionRule } from "../platform/model/permissions.ts";
import { newestMessage } from "./ground-rules/endless-turns.ts";
import type { EngineContext } from "./plugin-host.ts";

/** Returns the rules in the engine's order. The last one that matches decides. */
export async function rulesOfCall(
  engine: EngineContext,
  agent: unknown,
  sessionId: unknown,
): Promise<PermissionRule[]> {
  const paths = ["/agent", `/session/${sessionId}`];
  const [agents, session] = await Promise.all(paths.map((path) => engine.read(path)));
  const own = Array.isArray(agents) ? agents.find((one) => ensurePlainObject(one).name === agent) : undefined;
  return [own, session]
    .flatMap((one) => ensurePlainObject(one).permission)
    .filter(isRecord)
    .flatMap(({ permission, pattern, action }) =>
      isPermissionAction(action) ? { permission: asText(permission), pattern: asText(pattern), action } : [],
    );
}

/** Returns the name of the agent that works in a conversation. */
export async function agentAtWork(engine: Pick<EngineContext, "read">, sessionId: string): Promise<unknown> {
  return newestMessage(await engine.read(`/session/${sessionId}/message?limit=1`)).agent;
}
