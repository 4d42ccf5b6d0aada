// Explains in one sentence why the server did not start, and what to do about it.
import { dirname } from "node:path";
import { errorCode, errorMessage } from "@tidewell/base/errors.ts";
import type { ServerConfig } from "../platform/model/types.ts";
import { OPENCODE_VERSION } from "../platform/model/versions.ts";
import { runtimeDbPath } from "../platform/store/runtime-db.ts";
import { diskFailure, nearestThere } from "./disk-failure.ts";

/**
 * The first pattern that matches wins, so the general /^SQLITE_/ has to stay last: placed earlier,
 * it would hide the advice below it. The patterns have no end anchor, so longer codes such as
 * SQLITE_BUSY_SNAPSHOT match as well. Each text continues a sentence that begins with the path of
 * the database.
 */
const DATABASE_ADVICE: readonly [code: RegExp, text: string][] = [
  [/^SQLITE_(NOTADB|CORRUPT)/, "is damaged; put back a copy, or move it away to begin with empty settings"],
  [/^SQLITE_BUSY/, "is locked by another program; end that program and start again"],
  [/^SQLITE_FULL/, "can't grow, as the disk is full; make room and start again"],
  [/^SQLITE_/, "can't be opened; check the permissions of the file and of its folder"],
];

/**
 * Like the texts above, these complete a sentence that begins with a path and gets its full stop
 * from the caller.
 */
const FILE_TROUBLE: Record<string, string> = {
  EACCES: "can't be used, as its permissions forbid it; change them and start again",
  EPERM: "can't be used, as its permissions forbid it; change them and start again",
  EROFS: "can't be written, as its disk is read-only; make it writable and start again",
  ENOSPC: "can't be written, as the disk is full; make room and start again",
  ENOTDIR: "can't be used, as a file stands where a folder should be; move that file away",
  EEXIST: "can't be used, as a file stands where a folder should be; move that file away",
  EISDIR: "can't be used, as a folder stands where a file should be; move that folder away",
};

/** The npm package with the engine for Linux, by the processor's architecture. */
const ENGINE_PACKAGES = new Map([
  ["x64", "opencode-linux-x64-baseline"],
  ["arm64", "opencode-linux-arm64"],
]);

/** Explains the failure. `config` is undefined if the failure came before the configuration was read. */
export function describeStartFailure(failure: unknown, config: ServerConfig | undefined): string {
  // A failure without a code gets the empty string, which matches no pattern and no key below, so
  // it falls through to the later cases.
  const code = errorCode(failure) ?? "";
  const path = failure instanceof Error && "path" in failure ? failure.path : undefined;
  // Without a match the empty array leaves `advice` undefined.
  const [, advice] = DATABASE_ADVICE.find(([pattern]) => pattern.test(code)) ?? [];
  // The failure's own path goes first. The configured database stands in only if the failure names
  // none, and before the configuration is read there may be neither.
  const database = path ?? (config && runtimeDbPath(config));
  if (advice && database) return `${database} ${advice}.`;
  // A port that is taken fails in the call "listen", so with port 8787 the sentence ends in "port
  // 8787 (EADDRINUSE)". Host and port come from the configuration, hence the check for it below.
  const isAboutAddress = code === "ERR_SOCKET_BAD_PORT" || /^(listen|getaddrinfo)$/.test(callOf(failure));
  if (config && isAboutAddress) {
    const address = `${config.host}, port ${config.port}`;
    return `The server can't listen on ${address} (${code}); name others with --host and --port.`;
  }
  if (callOf(failure) === "uv_os_homedir")
    return "There is no home folder; set HOME to a folder of your own.";
  // Node puts the program's name behind "spawn" in this field, so only the beginning is compared.
  // This case must precede the file troubles: a program that may not be run also has a path and
  // the code EACCES, but needs other advice.
  if (callOf(failure).startsWith("spawn")) {
    if (path === "opencode" && code === "ENOENT") return describeMissingEngine();
    const fault = code === "ENOENT" ? "isn't there" : `can't be started (${code})`;
    return `The engine ${path} ${fault}; name another program with TIDEWELL_OPENCODE_BIN.`;
  }
  // Only own keys count, so a code that equals an inherited name such as "toString" finds no text.
  if (path && Object.hasOwn(FILE_TROUBLE, code)) {
    const place = nearestThere(String(path));
    // The obstacle is the root of the system, which nobody should change: a service without a home has its files there.
    if (dirname(place) === place) return `${path} can't be made; set HOME to a folder of your own.`;
    return `${place} ${FILE_TROUBLE[code]}.`;
  }
  // A group of failures gets its own message and then one explanation for each member, on separate
  // lines. Members pass through all the cases above, and a nested group is unfolded in the same
  // way.
  if (!(failure instanceof AggregateError)) return diskFailure(failure)?.message ?? errorMessage(failure);
  return [failure.message, ...failure.errors.map((error) => describeStartFailure(error, config))].join("\n");
}

function describeMissingEngine(): string {
  // This is false outside Linux and undefined for an architecture without an entry. Both give the
  // plain advice without a command.
  const name = process.platform === "linux" && ENGINE_PACKAGES.get(process.arch);
  const missing = `The engine is missing. Install the program opencode, version ${OPENCODE_VERSION}, and start again.`;
  if (!name) return missing;
  const install = `sudo npm install -g ${name}@${OPENCODE_VERSION}`;
  // "$(" does not start a placeholder in a template string, so `$(npm root -g)` reaches the
  // terminal as it stands and is evaluated by the shell there.
  return `${missing} In a terminal: ${install} && sudo ln -s "$(npm root -g)/${name}/bin/opencode" /usr/local/bin/`;
}

/** Returns the name of the system call that failed. */
function callOf(failure: unknown): string {
  return failure instanceof Error && "syscall" in failure ? String(failure.syscall) : "";
}
