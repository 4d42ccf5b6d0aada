// Tunables from the environment, read at the moment of use.

const ON = new Set(["1", "true", "yes", "on"]);
const OFF = new Set(["0", "false", "no", "off"]);

/** On or off; undefined for anything else, unset included. */
export function parseFlag(text: string | undefined | null): boolean | undefined {
  const value = text?.trim().toLowerCase() ?? "";
  if (ON.has(value)) return true;
  if (OFF.has(value)) return false;
  return undefined;
}

/** A positive number, or zero where that has a meaning (as a rule "switched off"); else the default. */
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
