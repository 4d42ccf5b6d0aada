// Translates one MCP entry of the managed engine configuration for the second-generation engine.
import { isRecord, type JsonRecord, textMembers } from "@tidewell/base/values.ts";

interface SharedMembers {
  codemode?: boolean;
  timeout?: { startup: number; catalog: number; execution: number };
}

export interface EngineV2LocalMcpEntry extends SharedMembers {
  type: "local";
  command: string[];
  environment: Record<string, string>;
  cwd?: string;
}

export interface EngineV2RemoteMcpEntry extends SharedMembers {
  type: "remote";
  url: string;
  headers: Record<string, string>;
  oauth?: { client_id?: string; client_secret?: string; scope?: string } | false;
}

/**
 * An entry in the engine's form. Its members are in a fixed order, as registrations are compared by their JSON text.
 */
export type EngineV2McpEntry = EngineV2LocalMcpEntry | EngineV2RemoteMcpEntry;

/** Translates an entry. Returns undefined if it is switched off, or the engine could not use it. */
export function mapRuntimeMcpToV2(value: unknown): EngineV2McpEntry | undefined {
  if (!isRecord(value) || value.enabled === false || value.disabled === true) return undefined;
  const { type, command, cwd, url } = value;
  if (type === "local" && isCommand(command)) {
    const environment = textMembers(value.environment);
    return { type, command, environment, ...(typeof cwd === "string" && { cwd }), ...sharedMembers(value) };
  }
  if (type === "remote" && typeof url === "string" && /^https?:\/\//i.test(url)) {
    return { type, url, headers: textMembers(value.headers), ...oauth(value.oauth), ...sharedMembers(value) };
  }
  return undefined;
}

function isCommand(value: unknown): value is string[] {
  return (
    Array.isArray(value) &&
    value.length > 0 &&
    value.every((part) => typeof part === "string" && part.trim() !== "")
  );
}

function oauth(value: unknown): Pick<EngineV2RemoteMcpEntry, "oauth"> {
  if (value === false) return { oauth: false };
  if (!isRecord(value)) return {};
  const { clientId, clientSecret, scope } = value;
  return {
    oauth: {
      ...(typeof clientId === "string" && { client_id: clientId }),
      ...(typeof clientSecret === "string" && { client_secret: clientSecret }),
      ...(typeof scope === "string" && { scope }),
    },
  };
}

function sharedMembers({ codemode, timeout }: JsonRecord): SharedMembers {
  return {
    ...(typeof codemode === "boolean" && { codemode }),
    ...(typeof timeout === "number" &&
      timeout > 0 && { timeout: { startup: timeout, catalog: timeout, execution: timeout } }),
  };
}
