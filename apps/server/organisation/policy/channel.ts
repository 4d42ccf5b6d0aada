// Lets a plugin inside the engine ask the server for the policy's decision. The question goes over the message channel
// between the two processes, which no other program can reach. No engine is launched with such a channel yet.
import type { ChildProcess } from "node:child_process";
import { randomUUID } from "node:crypto";
import { errorMessage } from "@tidewell/base/errors.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import * as z from "zod/mini";
import { managedPolicyActionSchema, type PolicyAction } from "./actions.ts";

const CHANNEL = "tidewell.managed-policy";
const UNAVAILABLE = "Velmora policy service is unavailable.";
/** The most open questions on each side. */
const MAX_PENDING = 256;
const ANSWER_TIMEOUT_MS = 15_000;

const requestSchema = z.object({
  channel: z.literal(CHANNEL),
  id: z.uuid(),
  action: managedPolicyActionSchema,
  input: z.record(z.string(), z.unknown()),
});
const responseSchema = z.object({
  channel: z.literal(CHANNEL),
  id: z.uuid(),
  error: z.nullable(z.string()),
});

/** Resolves when the action is allowed. Otherwise rejects with a message for the person. */
export type PolicyCheck = (action: PolicyAction, input: JsonRecord) => Promise<void>;

/** Answers the engine's questions, as long as the engine keeps the channel open. */
export function serveManagedPolicyIpc(
  child: Pick<ChildProcess, "on" | "off" | "once" | "send" | "connected">,
  check: PolicyCheck,
): void {
  const pending = new Set<string>();
  const onMessage = async (message: unknown) => {
    const { success, data: request } = requestSchema.safeParse(message);
    if (!success || pending.has(request.id)) return;
    const { id, action, input } = request;
    let error: string | null = UNAVAILABLE;
    if (pending.size < MAX_PENDING) {
      pending.add(id);
      error = await verdict(() => check(action, input));
      pending.delete(id);
    }
    // Skip the answer if the engine has ended meanwhile.
    if (child.connected) child.send({ channel: CHANNEL, id, error }, () => {});
  };
  child.on("message", onMessage);
  child.once("disconnect", () => child.off("message", onMessage));
}

async function verdict(check: () => Promise<void>): Promise<string | null> {
  try {
    await check();
    return null;
  } catch (failure) {
    return errorMessage(failure) || UNAVAILABLE;
  }
}

/** Asks the server from within the engine. Anything but a clear permission counts as a refusal. */
export function createManagedPolicyIpcClient(
  parent: Pick<NodeJS.Process, "on" | "off" | "once" | "send" | "connected"> = process,
): PolicyCheck {
  const pending = new Map<string, (error: string | null) => void>();
  const onMessage = (message: unknown) => {
    const { success, data } = responseSchema.safeParse(message);
    if (success) pending.get(data.id)?.(data.error);
  };
  if (parent.send) {
    parent.on("message", onMessage);
    parent.once("disconnect", () => {
      parent.off("message", onMessage);
      for (const end of [...pending.values()]) end(UNAVAILABLE);
    });
  }
  return (action, input) =>
    new Promise((resolve, reject) => {
      if (!parent.send || !parent.connected || pending.size >= MAX_PENDING) throw new Error(UNAVAILABLE);
      const id = randomUUID();
      const timer = setTimeout(() => end(UNAVAILABLE), ANSWER_TIMEOUT_MS);
      const end = (error: string | null) => {
        if (!pending.delete(id)) return;
        clearTimeout(timer);
        if (error === null) resolve();
        else reject(new Error(error));
      };
      pending.set(id, end);
      try {
        parent.send({ channel: CHANNEL, id, action, input }, (failure: Error | null) => {
          if (failure) end(UNAVAILABLE);
        });
      } catch {
        end(UNAVAILABLE);
      }
    });
}
