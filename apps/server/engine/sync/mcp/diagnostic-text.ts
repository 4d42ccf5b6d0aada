// Error texts of other programs quote what was sent to them, credentials included.

const REDACTED = "[REDACTED]";

const CREDENTIALS: readonly [RegExp, string][] = [
  [/\b((?:set-)?cookie["']?\s*[:=]\s*["']?)[^"'\r\n]+/gi, `$1${REDACTED}`],
  [/\b(authorization["']?\s*[:=]\s*["']?[a-z]+\s+)[^\s"',]+/gi, `$1${REDACTED}`],
  [/\b(bearer\s+)[\w\-.~+/=]+/gi, `$1${REDACTED}`],
  [
    /([?&"'](?:access_token|refresh_token|id_token|client_secret|api_?key|token)(?:["']\s*:\s*["']|=))[^&\s"']+/gi,
    `$1${REDACTED}`,
  ],
  // JSON Web Tokens and the keys of well-known services, wherever they stand.
  [/(?<![\w-])eyJ[\w-]*\.[\w-]+(?:\.[\w-]*)?/g, REDACTED],
  [/(?<![\w-])(?:gh[opsu]_|github_pat_|xox[abprs]-|sk-|rk_|AKIA|ASIA|AIza|twk_)[\w-]{8,}/g, REDACTED],
];

/** The text with credentials blanked; anything else stays as it is. */
export function sanitizeDiagnosticString(text: string): string {
  return CREDENTIALS.reduce((rest, [pattern, replacement]) => rest.replace(pattern, replacement), text);
}
