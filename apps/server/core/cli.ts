// The command line of the server program.

import { parseList } from "@tidewell/base/values.ts";
import type { ApprovalMode } from "../platform/model/types.ts";

/** The options of one start. The in-process start hands in the same record. */
export interface CliArgs {
  help?: boolean;
  version?: boolean;
  verbose?: boolean;
  logFormat?: string;
  logRequests?: boolean;
  configPath?: string;
  host?: string;
  port?: number;
  token?: string;
  hostToken?: string;
  /** Names a file that holds the token: other users can read the options of a running program. */
  tokenFile?: string;
  hostTokenFile?: string;
  approvalMode?: ApprovalMode;
  approvalTimeoutMs?: number;
  opencodeBaseUrl?: string;
  opencodeDirectory?: string;
  opencodeUsername?: string;
  opencodePassword?: string;
  workspaces: string[];
  /** True if `workspaces` should not replace the saved workspaces on other computers. For the in-process start only. */
  keepsRemotes?: boolean;
  corsOrigins?: string[];
  readOnly?: boolean;
}

const SWITCHES = new Map<string, Partial<CliArgs>>([
  ["--help", { help: true }],
  ["-h", { help: true }],
  ["--version", { version: true }],
  ["--verbose", { verbose: true }],
  ["--log-requests", { logRequests: true }],
  ["--no-log-requests", { logRequests: false }],
  ["--read-only", { readOnly: true }],
]);

/** Options with a value, which is always the next argument. The value is undefined if the option comes last. */
const OPTIONS = new Map<string, (value: string | undefined, args: CliArgs) => Partial<CliArgs>>([
  ["--log-format", (logFormat) => ({ logFormat })],
  ["--config", (configPath) => ({ configPath })],
  ["--host", (host) => ({ host })],
  ["--port", (value, { port }) => ({ port: toNumber(value) ?? port })],
  ["--token", (token) => ({ token })],
  ["--host-token", (hostToken) => ({ hostToken })],
  ["--token-file", (tokenFile) => ({ tokenFile })],
  ["--host-token-file", (hostTokenFile) => ({ hostTokenFile })],
  ["--approval", (value, { approvalMode }) => ({ approvalMode: toApprovalMode(value) ?? approvalMode })],
  ["--approval-timeout", (value, args) => ({ approvalTimeoutMs: toNumber(value) ?? args.approvalTimeoutMs })],
  ["--opencode-base-url", (opencodeBaseUrl) => ({ opencodeBaseUrl })],
  ["--opencode-directory", (opencodeDirectory) => ({ opencodeDirectory })],
  ["--opencode-username", (opencodeUsername) => ({ opencodeUsername })],
  ["--opencode-password", (opencodePassword) => ({ opencodePassword })],
  ["--workspace", (path, { workspaces }) => ({ workspaces: path ? [...workspaces, path] : workspaces })],
  ["--cors", (origins) => ({ corsOrigins: parseList(origins) })],
]);

const HELP = `tidewell-server

Options:
  --config <path>          Path to server.json
  --host <host>            Hostname (default 127.0.0.1)
  --port <port>            Port (default 8787)
  --token <token>          Client bearer token
  --host-token <token>     Host approval token
  --approval <mode>        manual | auto
  --approval-timeout <ms>  Approval timeout
  --opencode-base-url <url> OpenCode base URL to share
  --opencode-directory <path> OpenCode workspace directory to share
  --opencode-username <user> Velmora server username
  --opencode-password <pass> Velmora server password
  --workspace <path>       Workspace root (repeatable)
  --cors <origins>          Comma-separated origins or *
  --read-only              Disable writes
  --log-format <format>     Log output format: pretty | json
  --log-requests           Log incoming requests (default: true)
  --no-log-requests        Disable request logging
  --verbose                Print resolved config
  --version                Show version
`;

/** Reads the arguments. Never throws: unknown options and unreadable values are ignored. */
export function parseCliArgs(argv: readonly string[]): CliArgs {
  const args: CliArgs = { workspaces: [] };
  for (let index = 0; index < argv.length; index++) {
    const argument = argv[index] ?? "";
    const option = OPTIONS.get(argument);
    Object.assign(args, option ? option(argv[++index], args) : SWITCHES.get(argument));
  }
  return args;
}

/** Returns a sentence for each argument that `parseCliArgs` ignores. */
export function cliWarnings(argv: readonly string[]): string[] {
  const warnings: string[] = [];
  for (let index = 0; index < argv.length; index++) {
    const argument = argv[index] ?? "";
    if (argument === "" || SWITCHES.has(argument)) continue;
    if (OPTIONS.has(argument)) {
      const fault = valueFault(argument, argv[++index]);
      if (fault) warnings.push(`${argument} ${fault}.`);
      continue;
    }
    const [name] = argument.split("=");
    const known = OPTIONS.has(name ?? "");
    warnings.push(
      known
        ? `${name} takes its value as the next argument; "=" is not understood.`
        : unknownArgument(argument),
    );
    // Skip the next argument: it is most likely the unknown option's value, and perhaps a secret.
    if (!known && argument.startsWith("-") && !argv[index + 1]?.startsWith("-")) index++;
  }
  return warnings;
}

function unknownArgument(argument: string): string {
  const shown = argument.startsWith("-")
    ? `option ${argument.replace(/=.*/s, "")}`
    : `argument "${argument}"`;
  return `Unknown ${shown} is ignored; --help lists the options.`;
}

function valueFault(option: string, value: string | undefined): string | undefined {
  if (value === undefined) return "needs a value";
  const isNumber = option === "--port" || option === "--approval-timeout";
  if (isNumber && toNumber(value) === undefined) return `needs a number, not "${value}"; it is ignored`;
  if (option === "--approval" && !toApprovalMode(value)) {
    return `is either manual or auto, not "${value}"; it is ignored`;
  }
  if (option === "--log-format" && value !== "json" && value !== "pretty") {
    return `is either pretty or json, not "${value}"; it counts as pretty`;
  }
  return undefined;
}

export function printHelp(): void {
  process.stdout.write(HELP);
}

/** Reads a number. An empty text counts as 0, which lets the system pick a port. */
function toNumber(value: string | undefined): number | undefined {
  const number = value === undefined ? Number.NaN : Number(value);
  return Number.isNaN(number) ? undefined : number;
}

function toApprovalMode(value: string | undefined): ApprovalMode | undefined {
  return value === "manual" || value === "auto" ? value : undefined;
}
