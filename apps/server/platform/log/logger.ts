// The server's one logging facility: structured records to standard output and to the log file.
import { hostname } from "node:os";
import { shortId } from "@tidewell/base/digests.ts";
import { agentToken } from "../model/agent-token.ts";
import type { ServerConfig, WarnErrorLogger } from "../model/types.ts";
import { SERVER_VERSION } from "../model/versions.ts";
import { resolveServerLogFileSink, type ServerLogFileSink } from "./log-file.ts";
import { type LogAttributes, redactLogAttributes, redactServerLogFileRecord } from "./redaction.ts";
import { isUnavailableLogOutputError, switchOffStdoutLogging, writeStdoutLogLine } from "./stdout.ts";

export type LogLevel = "info" | "warn" | "error";

export interface ServerLogger {
  log(level: LogLevel, message: string, attributes?: LogAttributes): void;
}

/** One log record. Names and severity numbers follow the OpenTelemetry log data model. */
export interface ServerLogRecord {
  /**
   * Milliseconds with six zeros added, such as "1700000000000000000". It is a string because a
   * number of that size is above 2^53 and could lose digits.
   */
  timeUnixNano: string;
  severityText: string;
  severityNumber: number;
  body: string;
  attributes: LogAttributes;
  resource: Record<string, string>;
}

const SEVERITY_NUMBERS: Record<LogLevel, number> = { info: 9, warn: 13, error: 17 };

/**
 * Run id, resource and format are fixed when the logger is made, while the secrets are read from
 * config for each record. A fileSink of null means that no file is written.
 */
export function createServerLogger(
  config: ServerConfig,
  writeLine: (line: string) => void = writeStdoutLogLine,
  fileSink: ServerLogFileSink | null = resolveServerLogFileSink(),
): ServerLogger {
  const runId = process.env.TIDEWELL_RUN_ID ?? shortId();
  const resource = describeResource(runId);
  const json = config.logFormat === "json";
  let lineWritesOff = false;

  function buildRecord(level: LogLevel, message: string, attributes?: LogAttributes): ServerLogRecord {
    // The caller's attributes come last, so one named run.id would replace the logger's own. They
    // are blanked here by key and form; known secret values go later, for the file.
    return {
      timeUnixNano: `${Date.now()}000000`,
      severityText: level.toUpperCase(),
      severityNumber: SEVERITY_NUMBERS[level],
      body: message,
      attributes: redactLogAttributes({ "run.id": runId, "process.pid": process.pid, ...attributes }),
      resource,
    };
  }

  // After the first unavailable output, this logger writes no more lines, though its file goes on.
  // Other errors reach the caller of log.
  function writeOut(line: string): void {
    if (lineWritesOff) return;
    try {
      writeLine(line);
    } catch (error) {
      if (!isUnavailableLogOutputError(error)) throw error;
      lineWritesOff = true;
      // The switch holds for the whole process, so a logger with another writer must not touch it.
      if (writeLine === writeStdoutLogLine) switchOffStdoutLogging();
    }
  }

  return {
    log(level, message, attributes) {
      // Neither output needs a record, so none is built.
      if (!json && !fileSink) return writeOut(message);
      const record = buildRecord(level, message, attributes);
      // The file comes first, so that a throwing writer can't cost it the record. In json format,
      // standard output gets the record without the pass for known secrets.
      fileSink?.write(JSON.stringify(redactServerLogFileRecord(record, configuredSecrets(config))));
      writeOut(json ? JSON.stringify(record) : message);
    },
  };
}

export function warnErrorLogger(logger: ServerLogger): WarnErrorLogger {
  return {
    warn: (message, attributes) => logger.log("warn", message, attributes),
    error: (message, attributes) => logger.log("error", message, attributes),
  };
}

export interface RequestLogInput {
  logger: ServerLogger;
  request: Request;
  response: Response;
  durationMs: number;
  authMode: string;
  proxyService?: string;
  proxyBaseUrl?: string;
  error?: string;
  errorCode?: string;
  errorPath?: string;
  errorCause?: string;
}

export function logRequest(input: RequestLogInput): void {
  const { status } = input.response;
  const method = input.request.method.toUpperCase();
  // Leaves out the query, which may carry a token: "/w/a/session?token=x" is logged as
  // "/w/a/session".
  const path = new URL(input.request.url).pathname;
  const service = input.proxyBaseUrl ? ` (${input.proxyService || "proxy"})` : "";
  // Spreading an undefined or empty value adds nothing, so an absent detail has no key at all. The
  // service counts only along with a base URL; with the URL alone, the line ends in "(proxy)".
  input.logger.log(requestLevel(status), `${method} ${path} ${status} ${input.durationMs}ms${service}`, {
    method,
    path,
    status,
    durationMs: input.durationMs,
    auth: input.authMode,
    ...(input.proxyBaseUrl && { "proxy.base_url": input.proxyBaseUrl }),
    ...(input.proxyBaseUrl && input.proxyService && { "proxy.service": input.proxyService }),
    ...(input.error && { error: input.error }),
    ...(input.errorCode && { "error.code": input.errorCode }),
    ...(input.errorPath && { "error.path": input.errorPath }),
    ...(input.errorCause && { "error.cause": input.errorCause }),
  });
}

function requestLevel(status: number): LogLevel {
  if (status >= 500) return "error";
  return status >= 400 ? "warn" : "info";
}

function describeResource(runId: string): Record<string, string> {
  const host = hostname().trim();
  return {
    "service.name": "tidewell-server",
    "service.version": SERVER_VERSION,
    "service.instance.id": runId,
    ...(host && { "host.name": host }),
  };
}

/** Lists the secrets. Called for every record, as the managed engine's password is set after the start. */
function configuredSecrets(config: ServerConfig): string[] {
  const { token, hostToken, webSignInCode, opencodePassword, workspaces } = config;
  const ofWorkspaces = workspaces.flatMap((workspace) => [
    workspace.opencodePassword,
    workspace.tidewellToken,
  ]);
  const own = [token, hostToken, agentToken(config), webSignInCode, opencodePassword];
  // Unset secrets are dropped here, empty ones later by the redaction, as replacing an empty text
  // would put the marker between all characters.
  return [...own, ...ofWorkspaces].filter((secret) => secret !== undefined);
}
