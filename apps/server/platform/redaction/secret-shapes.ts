// Recognises credentials by their form or name, wherever they stand. Texts come from anyone's files and can have
// megabytes, so the time for every pattern must be proportional to the text's length.

/** Names of settings that hold a credential, in lower case and without "-", "_" and the like. */
const CREDENTIAL_NAME =
  /((api|access|private|secret|signing|encryption|auth|service|license|subscription)key|accesskeyid|tokens?|secrets?|passwords?|passwd|pwd|passphrase|credentials?|authorization|cookies?|jwt)$|^(basic)?auth$/;

export function isCredentialName(name: string): boolean {
  return CREDENTIAL_NAME.test(name.toLowerCase().replace(/[^a-z0-9]/g, ""));
}

/** Decides whether a blank may replace a text. */
export type MayHide = (secret: string) => boolean;

type Blank = (found: string, mark: string, mayHide: MayHide) => string;

/** Replaces the whole match by the mark. */
const whole: Blank = (found, mark, mayHide) => (mayHide(found) ? mark : found);

const SHAPES = {
  /** A block without an end hides the whole rest. */
  privateKey: [/-----BEGIN [A-Z ]*PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z ]*PRIVATE KEY-----|$)/g, whole],
  JWT: [/(?<![\w-])eyJ[\w-]*\.eyJ[\w-]*(?:\.[\w-]*)?/g, whole],
  /** The keys of well-known services, and our own. */
  token: [
    /(?<![\w-])(?:gh[oprsu]_|github_pat_|glpat-|xox[abeprs]-|[sr]k[-_]|AKIA|ASIA|AIza|twk_|tw_(?=mcp_|gw_))[\w-]{8}[\w-]*/g,
    whole,
  ],
  /** Name and password in an address. */
  credentials: [
    /:\/\/[^/\s?#@]+@/g,
    (found, mark, mayHide) => (mayHide(found.slice(3, -1)) ? `://${mark}@` : found),
  ],
  /** A parameter of an address. Only there does "key" name a credential; elsewhere it may be any word. */
  parameter: [
    /(?<=[?&])[\w.-]+=[^&#\s]+/g,
    blankAssigned((name) => name.toLowerCase() === "key" || isCredentialName(name)),
  ],
  /** A line of an environment file, or an option of a command. */
  variable: [/(?<![\w.?&-])[\w.-]+=(?:"[^"\n]*"|'[^'\n]*'|\S+)/g, blankAssigned(isCredentialName)],
} as const satisfies Record<string, readonly [RegExp, Blank]>;

type SecretShape = keyof typeof SHAPES;

/** Returns the text with every credential of a known form blanked. */
export function redactSecretShapes(text: string, mark: string, mayHide: MayHide = () => true): string {
  return Object.values(SHAPES).reduce(
    (rest, [pattern, blank]) => rest.replace(pattern, (found) => blank(found, mark, mayHide)),
    text,
  );
}

function blankAssigned(isCredential: (name: string) => boolean): Blank {
  return (assignment, mark, mayHide) => {
    const name = assignment.slice(0, assignment.indexOf("="));
    const value = assignment.slice(name.length + 1).replace(/^(["'])(.*)\1$/, "$2");
    return isCredential(name) && mayHide(value) ? `${name}=${mark}` : assignment;
  };
}

/** Returns the kinds of credentials that `redactSecretShapes` would blank. */
export function detectSecretShapes(text: string): SecretShape[] {
  const mark = "\0";
  const holds = ([pattern, blank]: readonly [RegExp, Blank]) => {
    for (const [found] of text.matchAll(pattern)) if (blank(found, mark, () => true) !== found) return true;
    return false;
  };
  return (Object.keys(SHAPES) as SecretShape[]).filter((shape) => holds(SHAPES[shape]));
}
