// Says in one sentence why the server did not start, and what to do about it.
import { errorCode, errorMessage } from "@tidewell/base/errors.ts";
import type { ServerConfig } from "../platform/model/types.ts";
import { runtimeDbPath } from "../platform/store/runtime-db.ts";

const DATABASE_ADVICE: readonly [code: RegExp, text: string][] = [
  [/^SQLITE_(NOTADB|CORRUPT)/, "is damaged; put back a copy, or move it away to begin with empty settings"],
  [/^SQLITE_BUSY/, "is locked by another program; end that program and start again"],
  [/^SQLITE_FULL/, "can't grow, as the disk is full; make room and start again"],
  [/^SQLITE_/, "can't be opened; check the permissions of the file and of its folder"],
];

const FILE_TROUBLE: Record<string, string> = {
  EACCES: "can't be used, as its permissions forbid it; change them and start again",
  EPERM: "can't be used, as its permissions forbid it; change them and start again",
  EROFS: "can't be written, as its disk is read-only; name another place with --config",
  ENOSPC: "can't be written, as the disk is full; make room and start again",
  ENOTDIR: "can't be used, as a file stands where a folder should be; move that file away",
  EEXIST: "can't be used, as a file stands where a folder should be; move that file away",
  EISDIR: "can't be used, as a folder stands where a file should be; move that folder away",
};

/** `config` is there once it has been read. */
export function describeStartFailure(failure: unknown, config: ServerConfig | undefined): string {
  const code = errorCode(failure) ?? "";
  const path = failure instanceof Error && "path" in failure ? failure.path : undefined;
  if (config) {
    const [, text] = DATABASE_ADVICE.find(([pattern]) => pattern.test(code)) ?? [];
    if (text) return `${path ?? runtimeDbPath(config)} ${text}.`;
    if (code === "ERR_SOCKET_BAD_PORT" || ["listen", "getaddrinfo"].includes(callOf(failure))) {
      const address = `${config.host}, port ${config.port}`;
      return `The server can't listen on ${address} (${code}); name others with --host and --port.`;
    }
  }
  if (callOf(failure).startsWith("spawn")) {
    return `The engine ${path} can't be started (${code}); name a program with TIDEWELL_OPENCODE_BIN.`;
  }
  if (path && Object.hasOwn(FILE_TROUBLE, code)) return `${path} ${FILE_TROUBLE[code]}.`;
  if (!(failure instanceof AggregateError)) return errorMessage(failure);
  return [failure.message, ...failure.errors.map((error) => describeStartFailure(error, config))].join("\n");
}

/** The system call that failed. */
function callOf(failure: unknown): string {
  return failure instanceof Error && "syscall" in failure ? String(failure.syscall) : "";
}
