// What keeps the app running when a part of it fails.
import { Socket } from "node:net";
import { errorCode, errorMessage } from "@tidewell/base/errors.ts";

type Report = (message: string, error?: unknown) => void;

/**
 * Runs work that nobody waits for. The work never starts on the caller's own stack, and its failure is only reported.
 */
export function runDetachedTask(label: string, task: () => unknown, report: Report = console.error): void {
  void Promise.resolve()
    .then(task)
    .catch((error) => report(`[desktop] ${label} failed`, error));
}

export interface RendererGone {
  reason?: string;
}

/** Returns a handler that reloads a page after its crash, unless the page crashes again too soon. */
export function createRendererCrashRecovery(options: {
  reload(): unknown;
  onRepeatedCrash?: (details: RendererGone) => void;
  report?: Report;
  now?: () => number;
  retryWindowMs?: number;
}): (details: RendererGone) => boolean {
  const { reload, onRepeatedCrash, report = console.error, now = Date.now, retryWindowMs = 30_000 } = options;
  let lastReload = Number.NEGATIVE_INFINITY;
  return (details) => {
    if (details.reason === "clean-exit") return false;
    const time = now();
    report("[desktop] renderer process exited unexpectedly", details);
    if (time - lastReload < retryWindowMs) {
      onRepeatedCrash?.(details);
      return false;
    }
    lastReload = time;
    runDetachedTask("reload crashed renderer", reload, report);
    return true;
  };
}

const SETTER = "setTypeOfService";
const GUARD = Symbol.for("tidewell.socket-type-of-service-guard");

/**
 * Newer versions of Node mark the sockets of web requests with a traffic class. macOS can refuse that while a socket
 * is being reused, and the refusal, thrown where no request can catch it, would end the process.
 */
export function installSocketTypeOfServiceGuard(
  options: { socketClass?: { prototype: object }; warn?: Report } = {},
): boolean {
  const { socketClass = Socket, warn = console.warn } = options;
  const { prototype } = socketClass;
  const property = Object.getOwnPropertyDescriptor(prototype, SETTER);
  const setter: unknown = property?.value;
  if (typeof setter !== "function" || Reflect.has(setter, GUARD)) return false;
  const guarded = function (this: unknown, ...args: unknown[]): unknown {
    try {
      return Reflect.apply(setter, this, args);
    } catch (error) {
      if (!isHarmlessSocketTypeOfServiceError(error)) throw error;
      warn("[network] ignored unsupported socket traffic-class hint", error);
      return this;
    }
  };
  Object.defineProperty(guarded, GUARD, { value: true });
  Object.defineProperty(prototype, SETTER, { ...property, value: guarded });
  return true;
}

export function isHarmlessSocketTypeOfServiceError(error: unknown): boolean {
  if (!(error instanceof Error) || errorCode(error) !== "EINVAL") return false;
  return Reflect.get(error, "syscall") === SETTER || errorMessage(error).includes(SETTER);
}
