// Reads settings from the environment at the moment of use.

const ON = new Set(["1", "true", "yes", "on"]);
const OFF = new Set(["0", "false", "no", "off"]);

/** Returns true for on, false for off, and undefined for all else. */
export function parseFlag(text: string | undefined | null): boolean | undefined {
  const value = text?.trim().toLowerCase() ?? "";
  if (ON.has(value)) return true;
  if (OFF.has(value)) return false;
  return undefined;
}

/** Returns a positive number, or the default. Zero counts where it has a meaning, usually "switched off". */
export function envNumber(
  name: string,
  fallback: number,
  options: { allowZero?: boolean; env?: NodeJS.ProcessEnv } = {},
): number {
  const text = (options.env ?? process.env)[name]?.trim();
  if (!text) return fallback;
  const value = Number(text);
  if (!Number.isFinite(value) || value < 0) return fallback;
  return value === 0 && !options.allowZero ? fallback : value;
}

export function envText(name: string, env: NodeJS.ProcessEnv = process.env): string | undefined {
  return env[name]?.trim() || undefined;
}
