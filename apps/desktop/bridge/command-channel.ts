// The one way by which the page runs desktop commands, and what it hears when one of them fails.
import { nonBlank } from "@tidewell/base/values.ts";
import { diskFailure } from "@tidewell/server/core/disk-failure.ts";
import type { Bridge } from "../shell/index.ts";
import type { DesktopCommandHandlers } from "./command-table.ts";

const MAX_CAUSES = 8;
const MAX_LENGTH = 2_000;
const UNKNOWN = "Unknown desktop command error";

/** No command runs before `preparation` is over. */
export function commandRequests(handlers: DesktopCommandHandlers, preparation: Promise<void>) {
  const invoke = createDesktopInvoke(handlers);
  return (bridge: Bridge) =>
    bridge.handle("tidewell:desktop:invoke", (...request) => preparation.then(() => invoke(...request)));
}

/** Calls the command's handler and returns its answer. If the handler fails, the page gets the message alone. */
export function createDesktopInvoke<Sender>(
  handlers: Readonly<Record<string, (sender: Sender, ...args: unknown[]) => unknown>>,
) {
  return async function handleDesktopInvoke(sender: Sender, command?: unknown, ...args: unknown[]) {
    // Names that every record inherits, such as "constructor", are no commands.
    const handler =
      typeof command === "string" && Object.hasOwn(handlers, command) ? handlers[command] : undefined;
    if (!handler) throw new Error(`Desktop bridge method is not implemented yet: ${String(command)}`);
    try {
      return await handler(sender, ...args);
    } catch (cause) {
      throw new Error(diskFailure(cause)?.message ?? desktopErrorMessageWithCauses(cause), { cause });
    }
  };
}

export function desktopErrorMessageWithCauses(error: unknown): string {
  try {
    const messages = new Set<string>();
    const seen = new Set<unknown>();
    let link = error;
    for (let depth = 0; depth < MAX_CAUSES && link !== null && link !== undefined; depth++) {
      if (isObject(link)) {
        if (seen.has(link)) break;
        seen.add(link);
      }
      const message = desktopErrorMessageSegment(link, depth === 0).trim();
      if (message) messages.add(message);
      link = desktopErrorCause(link);
    }
    const text = [...messages].join(": ") || UNKNOWN;
    return text.length > MAX_LENGTH ? `${text.slice(0, MAX_LENGTH - 3)}...` : text;
  } catch {
    return UNKNOWN;
  }
}

export function desktopErrorMessageSegment(error: unknown, includeName = false): string {
  try {
    const message = isObject(error) ? nonBlank(Reflect.get(error, "message")) : undefined;
    if (!isObject(error) || !message) return String(error);
    const name = includeName ? nonBlank(Reflect.get(error, "name")) : undefined;
    return name && name !== "Error" && !message.startsWith(`${name}:`) ? `${name}: ${message}` : message;
  } catch {
    return "Unknown error";
  }
}

export function desktopErrorCause(error: unknown): unknown {
  try {
    return isObject(error) ? Reflect.get(error, "cause") : undefined;
  } catch {
    return undefined;
  }
}

function isObject(value: unknown): value is object {
  return (typeof value === "object" && value !== null) || typeof value === "function";
}
