// Decides which texts may stand in a diagnostics report. Reports are shown, copied and attached to support requests. So
// they must not contain a credential, an address or a path, nor characters that hide or reorder text. A doubtful text
// counts as unsafe.

export const MAX_DIAGNOSTIC_TEXT_LENGTH = 500;
const MAX_DIAGNOSTIC_PERCENT_DECODE_ROUNDS = 12;
const VARIANT_PASSES = 4;
/**
 * Limit for all variants together, in characters. It suffices for a text of full length with one disguise of each kind.
 */
const MAX_VARIANTS_LENGTH = 32_000;
const DIAGNOSTIC_CLOUD_MCP_PATH_SUFFIX = "/mcp/agent";

/** Replaces a text that can't be shown. */
export const REDACTED_DIAGNOSTIC_LABEL = "[redacted-sensitive-label]";

const forbiddenDiagnosticTextPattern = /[\p{Cc}\p{Default_Ignorable_Code_Point}]/u;
const ALL_FORBIDDEN = new RegExp(forbiddenDiagnosticTextPattern, "gu");
const diagnosticPercentOctetPattern = /%[0-9a-f]{2}/i;
const ALL_OCTETS = /%[0-9a-f]{2}/gi;
const OCTET_RUNS = /(?:%[0-9a-f]{2})+/gi;
/** Characters that can split a word. Not ":" and "=", which mark an assignment. */
const PUNCTUATION = /(?![:=])[\p{P}\p{S}]/gu;

const SECRET_LABELS = [
  "authorization",
  "proxyauthorization",
  "accesstoken",
  "refreshtoken",
  "idtoken",
  "apikey",
  "xapikey",
  "clientsecret",
  "password",
  "passwd",
  "secret",
  "token",
];

/** Makes a pattern for a word whose letters may be set apart. */
const spaced = (word: string) => [...word].join("[\\s._-]*");
const VALUE = `(?:"[^"\\r\\n]*"|'[^'\\r\\n]*'|[^\\s,;)}\\]])`;

const diagnosticUrlPattern = /\b[a-z][a-z0-9+.-]{0,31}:\s*\/\/[^\s<>"'`]+/gi;
const diagnosticAuthorizationPattern = new RegExp(
  `(?:^|[^a-z0-9])(?:${["bearer", "basic"].map(spaced).join("|")})[\\s.:=+_-]+${VALUE}`,
  "gi",
);
const diagnosticSecretAssignmentPattern = new RegExp(
  `(?:^|[^a-z0-9])(?:${SECRET_LABELS.map(spaced).join("|")})[\\s._-]*[:=][\\s._-]*${VALUE}`,
  "gi",
);
const diagnosticJwtPattern = /\beyJ[\w-]*\.[\w-]+\.[\w-]+\b/g;
const diagnosticKnownTokenPattern =
  /\b(?:(?:twk_|tw_mcp_at_|sk-|xox[baprs]-)[\w-]+|(?:gh[pousr]_|github_pat_)\w+)\b/gi;
const diagnosticWindowsPathPattern = /(^|[\s("'=,:])((?:[a-z]:[\\/]|\\\\)[^,;)}\]>"'`\r\n]+)/gim;
const diagnosticHomePathPattern = /(^|[\s("'=,:])(~[\\/][^,;)}\]>"'`\r\n]+)/gm;
const diagnosticPosixPathPattern =
  /(^|[\s("'=,:])(\/(?!mcp\/agent(?:$|[\s.,;:!)}\]"']))[^/\s<>:"'`][^,;)}\]>"'`\r\n]*)/gm;
const diagnosticEncodedStructuralPattern = /%(?:2f|3a|5c)/gi;

const sensitiveDiagnosticTextPatterns = [
  diagnosticUrlPattern,
  diagnosticAuthorizationPattern,
  diagnosticSecretAssignmentPattern,
  diagnosticJwtPattern,
  diagnosticKnownTokenPattern,
  diagnosticWindowsPathPattern,
  diagnosticHomePathPattern,
  diagnosticPosixPathPattern,
  diagnosticEncodedStructuralPattern,
];

/** Whether the text may stand unchanged in a report. */
export function isAgentContextDiagnosticTextSafe(text: string): boolean {
  return (
    text.length <= MAX_DIAGNOSTIC_TEXT_LENGTH &&
    !forbiddenDiagnosticTextPattern.test(text) &&
    !containsSensitiveDiagnosticText(text)
  );
}

/** Returns the text in a form that may be shown. A doubtful one is replaced as a whole. The result is always safe. */
export function sanitizeAgentContextDiagnosticText(
  text: string,
  isTextSafe = isAgentContextDiagnosticTextSafe,
): string {
  const isUnsafe = forbiddenDiagnosticTextPattern.test(text)
    ? text.length > MAX_DIAGNOSTIC_TEXT_LENGTH || containsSensitiveDiagnosticText(text)
    : !isTextSafe(text);
  if (isUnsafe) return REDACTED_DIAGNOSTIC_LABEL;
  const shown = text.normalize("NFKC").replace(ALL_FORBIDDEN, "");
  // Check again: normalising can make a text longer, and removing characters can form new words.
  return shown === text || isTextSafe(shown) ? shown : REDACTED_DIAGNOSTIC_LABEL;
}

/** Replaces addresses and paths in a message by placeholders. All else stays, so the result must still be sanitised. */
export function scrubAgentContextDiagnosticText(text: string): string {
  return [diagnosticWindowsPathPattern, diagnosticHomePathPattern, diagnosticPosixPathPattern].reduce(
    scrubDiagnosticPathMatches,
    text.replace(diagnosticUrlPattern, "[url]"),
  );
}

/** Replaces a path up to its first blank. A path may contain blanks, but a message surely does. */
function scrubDiagnosticPathMatches(text: string, pattern: RegExp): string {
  return text.replace(pattern, (_found, boundary: string, path: string) => {
    const space = path.search(/\s/);
    return `${boundary}[path]${space < 0 ? "" : path.slice(space)}`;
  });
}

/** Whether the text is exactly the origin of a web address. */
export function isDiagnosticOriginSafe(text: string): boolean {
  const url = URL.canParse(text) ? new URL(text) : undefined;
  return (url?.protocol === "http:" || url?.protocol === "https:") && url.origin === text;
}

/** Whether the text is the path of the organisation's MCP endpoint, below any prefix of the deployment. */
export function isCloudMcpPathSafe(text: string): boolean {
  if (!text.endsWith(DIAGNOSTIC_CLOUD_MCP_PATH_SUFFIX) || forbiddenDiagnosticTextPattern.test(text)) {
    return false;
  }
  const prefix = text.slice(0, -DIAGNOSTIC_CLOUD_MCP_PATH_SUFFIX.length);
  return prefix === "" || (prefix.length > 1 && prefix.startsWith("/") && !/[?#]/.test(prefix));
}

function containsSensitiveDiagnosticText(text: string): boolean {
  const normalized = text.normalize("NFKC");
  if (normalized !== text && /[/\\]/.test(normalized)) return true;
  const variants = diagnosticTextVariants(text);
  if (variants === null) return true;
  for (const variant of variants) {
    if (sensitiveDiagnosticTextPatterns.some((pattern) => variant.search(pattern) >= 0)) return true;
  }
  return false;
}

/** Returns the text with every disguise removed that it could have. Returns null if there are too many to be sure. */
function diagnosticTextVariants(text: string): Set<string> | null {
  const variants = new Set<string>();
  let length = 0;
  const add = (candidate: string) => {
    for (const variant of [candidate, candidate.normalize("NFKC")]) {
      if (variants.has(variant)) continue;
      variants.add(variant);
      length += variant.length;
    }
  };
  add(text);
  let current = text.normalize("NFKC");
  for (let round = 0; round < MAX_DIAGNOSTIC_PERCENT_DECODE_ROUNDS; round++) {
    const decoded = decodeDiagnosticPercentEncoding(current).normalize("NFKC");
    if (decoded === current) break;
    current = decoded;
    add(current);
  }
  const isIncomplete =
    diagnosticPercentOctetPattern.test(current) ||
    decodeDiagnosticPercentEncoding(current).normalize("NFKC") !== current;
  if (isIncomplete) return null;
  let expanded = 0;
  for (let pass = 0; pass < VARIANT_PASSES; pass++) {
    const latest = [...variants].slice(expanded);
    expanded = variants.size;
    for (const variant of latest) {
      if (length > MAX_VARIANTS_LENGTH) return null;
      add(variant.replaceAll("+", " "));
      add(variant.replace(PUNCTUATION, " "));
      for (const hidden of [ALL_OCTETS, ALL_FORBIDDEN]) {
        add(variant.replace(hidden, ""));
        add(variant.replace(hidden, " "));
      }
    }
  }
  return variants;
}

/** Decodes as much as possible: a single broken octet must not protect the others. */
function decodeDiagnosticPercentEncoding(text: string): string {
  return (
    decoded(text) ??
    text.replace(OCTET_RUNS, (run) => decoded(run) ?? run.replace(ALL_OCTETS, decodeAsciiOctet))
  );
}

function decodeAsciiOctet(octet: string): string {
  const value = Number.parseInt(octet.slice(1), 16);
  return value < 0x80 ? String.fromCharCode(value) : octet;
}

function decoded(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}
