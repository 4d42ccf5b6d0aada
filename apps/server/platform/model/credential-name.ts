// Finds the credential among the variables that a provider declares. The others name regions or resources.

/** Endings of a credential's name, the best first. A word counts only as a whole: "MONKEY" is no "KEY". */
const RANKS = [
  /(?:^|_)API_KEY$/,
  /(?:^|_)(?:BEARER_TOKEN(?:_|$)|(?<!AWS_SESSION_)TOKEN$)/,
  /(?:^|_)ACCESS_KEY_ID$/,
  /(?:^|_)(?:KEY|AWS_SESSION_TOKEN)$/,
];

/**
 * The settings of providers whose key, if they have one, has another form of name. They say what a key is for, or which
 * file holds it. Any other name may be that of a key.
 */
const SETTING =
  /(?:^|_)(?:GOOGLE_VERTEX_(?:PROJECT|LOCATION)|GOOGLE_APPLICATION_CREDENTIALS|SNOWFLAKE_ACCOUNT|WATSONX_AI_PROJECT_ID)$/i;

/** Returns the stored key that a provider takes as it is, if there is one. */
export function selectSingleKey(
  envNames: readonly string[],
  stored: ReadonlyMap<string, string>,
): string | undefined {
  const name = selectPrimaryCredentialEnvName(envNames, filledNames(stored));
  return name === undefined || isOfPair(name) ? undefined : stored.get(name);
}

export function filledNames(stored: ReadonlyMap<string, string>): string[] {
  return [...stored.keys()].filter((name) => stored.get(name)?.trim());
}

export function selectPrimaryCredentialEnvName(
  envNames: readonly string[],
  availableNames: Iterable<string>,
): string | undefined {
  const available = new Set([...availableNames].filter((name) => name.trim() !== ""));
  // The engine itself takes the only variable of a provider for its key, whatever the name.
  const isOnly = envNames.length === 1;
  const candidates = envNames.filter((name) => available.has(name) && (isOnly || !SETTING.test(name)));
  const ranked = candidates.filter(isCredentialShaped).sort((a, b) => rank(a) - rank(b));
  if (ranked.length > 0) return ranked[0];
  // The credential itself is missing. A stored name of a resource must not be taken for it.
  if (envNames.length > 1 && envNames.some(isCredentialShaped)) return undefined;
  return candidates[0];
}

/**
 * Whether the provider has what it needs. One that declares only settings, such as Google Vertex, signs in with what it
 * finds on this computer.
 */
export function isSetUp(envNames: readonly string[], availableNames: readonly string[]): boolean {
  if (envNames.every((name) => SETTING.test(name)))
    return envNames.some((name) => availableNames.includes(name));
  return selectPrimaryCredentialEnvName(envNames, availableNames) !== undefined;
}

/** Whether a name is that of keys that work only together. The engine finds them in its environment. */
export function isOfPair(name: string): boolean {
  return /(?:^|_)(?:ACCESS_KEY_ID|SECRET_ACCESS_KEY|AWS_SESSION_TOKEN)$/i.test(name.trim());
}

export function isCredentialShaped(name: string): boolean {
  return rank(name) >= 0;
}

function rank(name: string): number {
  const upper = name.trim().toUpperCase();
  return RANKS.findIndex((pattern) => pattern.test(upper));
}
