// Guesses whether a name or a text looks like a credential. Texts come from anyone's files and can have megabytes. So
// the time for every scan must be proportional to the text's length, also for a text full of near-matches. Repeats with
// a lower bound ("{8,}") are avoided: on long runs they exhaust the stack.

import { detectSecretShapes } from "./secret-shapes.ts";

/** Kinds of credentials, as warnings name them. */
export type Signal =
  | "apiKey"
  | "key"
  | "token"
  | "Bearer"
  | "secret"
  | "password"
  | "credentials"
  | "privateKey"
  | "JWT"
  | "long URL";

interface NameWords {
  words: Set<string>;
  joined: string;
}

const COMMON_SECRET_KEY_PATTERNS: readonly [Signal, (name: NameWords) => boolean][] = [
  ["apiKey", ({ words, joined }) => joined.includes("apikey") || (words.has("api") && words.has("key"))],
  ["token", ({ words, joined }) => words.has("token") || /(?:auth|access|refresh)token/.test(joined)],
  ["Bearer", ({ words, joined }) => words.has("bearer") || joined.includes("authorization")],
  ["secret", ({ words }) => words.has("secret")],
  ["password", ({ words, joined }) => words.has("password") || joined.includes("passwd")],
  ["credentials", ({ joined }) => joined.includes("credential")],
  ["privateKey", ({ words }) => words.has("private") && words.has("key")],
];

/** Judges the value by the name of its member. */
export function detectSensitiveKeySignals(key: string, value: unknown): Signal[] {
  const pieces = splitNameIntoTokens(key);
  // The name "key" alone can stand for anything, so the value decides.
  if (pieces.length === 1 && pieces[0] === "key") {
    return typeof value === "string" && looksLikeGenericSecretValue(value) ? ["key"] : [];
  }
  const name = { words: new Set(pieces), joined: pieces.join("") };
  const signals = COMMON_SECRET_KEY_PATTERNS.filter(([, matches]) => matches(name)).map(([signal]) => signal);
  const isPublicKey = name.words.has("public") && name.words.has("key");
  return isPublicKey ? signals.filter((signal) => signal !== "privateKey") : signals;
}

/** Splits a name into words: "apiKey", "API_KEY" and "x-api-key" all contain "api" and "key". */
function splitNameIntoTokens(name: string): string[] {
  return name
    .replace(/([a-z0-9])([A-Z])/g, "$1 $2")
    .split(/[^A-Za-z0-9]+/)
    .filter((piece) => piece !== "")
    .map((piece) => piece.toLowerCase());
}

const TOKEN_PREFIXES = "ghp|gho|github_pat|xox[bpars]|sk|rk|AKIA|ASIA|AIza";

const SECRET_TEXT_DETECTORS: readonly [Signal, (text: string) => boolean][] = [
  ["Bearer", matcher(/Bearer\s+[A-Za-z0-9\-._~+/]/)],
  // Matches at least 8 characters up to a word boundary. The boundary exists exactly if a word character comes late
  // enough.
  ["token", matcher(new RegExp(`\\b(?:${TOKEN_PREFIXES})[\\w-]{7}-*\\w`))],
  ["JWT", holdsJwt],
  ["long URL", (text) => text.length > 32 && /https?:\/\//i.test(text)],
  ["apiKey", matcher(/\bapi[_-]?key\b/i)],
  ["token", matcher(/\b(?:(?:access|refresh|auth)[_-]?)?token\b/i)],
  ["Bearer", matcher(/\bBearer\b/)],
  ["secret", matcher(/\b(?:client[_-]?)?secret\b/i)],
  ["password", matcher(/\b(?:password|passwd)\b/i)],
  ["credentials", matcher(/\bcredentials?\b/i)],
  ["privateKey", matcher(/\bprivate[_-]?key\b/i)],
  ["key", assignsGenericKey],
];

/** The warning's name for each form of a real credential. */
const SIGNAL_OF_SHAPE = {
  privateKey: "privateKey",
  JWT: "JWT",
  token: "token",
  credentials: "credentials",
  parameter: "secret",
  variable: "secret",
} as const satisfies Record<ReturnType<typeof detectSecretShapes>[number], Signal>;

function matcher(pattern: RegExp): (text: string) => boolean {
  return (text) => pattern.test(text);
}

/** Judges a text by itself. No signal comes twice. */
export function detectSensitiveStringSignals(text: string): Signal[] {
  const trimmed = text.trim();
  const found = SECRET_TEXT_DETECTORS.filter(([, detects]) => detects(trimmed)).map(([signal]) => signal);
  const certain = detectSecretShapes(trimmed).map((shape) => SIGNAL_OF_SHAPE[shape]);
  return [...new Set([...found, ...certain])];
}

/**
 * Matches a header from "eyJ" to a dot, then two further parts. These parts are optional in the pattern. If they are
 * missing, the search goes on behind the header, instead of starting over at each "eyJ" inside.
 */
const JWT = /\beyJ[\w-]+(\.[\w.-][\w-]*\.[.-]*\w)?/g;

function holdsJwt(text: string): boolean {
  for (const [, rest] of text.matchAll(JWT)) if (rest) return true;
  return false;
}

/**
 * Patterns for an assignment to "key". The value stands in a lookahead, so that the next assignment may begin inside
 * it.
 */
const GENERIC_KEY_ASSIGNMENT_PATTERNS = [
  /\bkey(?=\s*[:=]\s*["'`]([^"'`\n]*)["'`])/gi,
  /["'`](?=key["'`]\s*:\s*["'`]([^"'`\n]*)["'`])/gi,
];

function assignsGenericKey(text: string): boolean {
  return GENERIC_KEY_ASSIGNMENT_PATTERNS.some((pattern) => {
    for (const [, value] of text.matchAll(pattern)) {
      if (value !== undefined && looksLikeGenericSecretValue(value)) return true;
    }
    return false;
  });
}

const CHARACTER_CLASSES = [/[a-z]/, /[A-Z]/, /[0-9]/, /[-_=+/.]/];

function looksLikeGenericSecretValue(text: string): boolean {
  const value = text.trim();
  if (value.length < 16 || /\s/.test(value)) return false;
  if (detectSensitiveStringSignals(value).some((signal) => signal !== "key")) return true;
  if (/^[0-9a-f]{32,}$/i.test(value)) return true;
  const classes = CHARACTER_CLASSES.filter((pattern) => pattern.test(value)).length;
  return classes >= 3 && /^[A-Za-z0-9\-._~+/=]+$/.test(value);
}
