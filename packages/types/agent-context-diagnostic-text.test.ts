/*
 * Runs unsafe and harmless labels through the check and the sanitiser, then tests the scrubbing of
 * messages and the two endpoint checks. Lists are filtered and compared as a whole, so a failure
 * names the texts concerned. The unsafe labels are built when the module loads, partly with two
 * helpers that percent-encode.
 */
import { expect, it } from "vitest";
import {
  isAgentContextDiagnosticTextSafe,
  isCloudMcpPathSafe,
  isDiagnosticOriginSafe,
  REDACTED_DIAGNOSTIC_LABEL,
  sanitizeAgentContextDiagnosticText,
  scrubAgentContextDiagnosticText,
} from "./agent-context-diagnostic-text.ts";

/**
 * Encodes every UTF-8 byte, even letters that encodeURIComponent leaves alone: "token=x" starts
 * with %74.
 */
const encodeAll = (text: string) =>
  [...Buffer.from(text)].map((byte) => `%${byte.toString(16).padStart(2, "0")}`).join("");
/**
 * Each pass encodes the percent signs of the one before: %42 becomes %2542, then %252542.
 */
const encodeOften = (text: string, times: number) =>
  Array.from({ length: times }).reduce<string>(encodeURIComponent, text);

/**
 * Some entries hold no secret but stay doubtful: %FF is not valid UTF-8 and remains after
 * decoding, 16 extra encodings outlast the 12 decoding rounds, and "１ of 1/2" has a slash in a
 * text that normalising changes.
 */
const UNSAFE = [
  ...["Bearer canary", "bearer x", "The configuration requires one bearer credential.", "uses basic auth"],
  ...["Be ar er canary", "B/e.a-r_er canary", "B\u200beare\u200br canary", "B%E2%80%8Bearer%20canary"],
  ...["%42earer canary", "%2542earer canary", "%42earer canary %ZZ", "Bearer%E2%80%20canary"],
  ...["Ｂｅａｒｅｒ canary", "Bearer\ncanary", "Bearer\u202ecanary", encodeOften("%42earer canary", 4)],
  ...["authorization=Basic-Y2FuYXJ5", "client_secret=x", "c l i e n t secret=x", "client/*-*/secret=x"],
  ...["client%E2%80%8B_secret=x", "client%5Fsecret%3Dx", "cli\u2060ent_secret=x", "to\u202eken=x"],
  ...["to ken = x", "to☃ken=x", encodeAll("token=x"), "x-api-key: x", 'password: "two words"', "token:9"],
  ...["https://h.test/?access_token=x", encodeAll("https://h.test/?a=x"), "https: //h.test"],
  ...["https:\u202e//h.test", "/Users/me/file", encodeAll("/Users/me"), "%2Fmcp%2Fagent", "／mcp／agent"],
  ...["see /mcp/agents", "C:\\Users\\me", "C:\u202e\\Users", "\\\\host\\share", "~/notes", "１ of 1/2"],
  ...["eyJhbGciOiJub25lIn0.e30.c2ln", "eyJ.a.b", "twk_a", "tw_mcp_at_a", "sk-a", "ghp_a", "github_pat_a"],
  ...[
    "tw\u200bk_a",
    "a+C:\u202e\\Users",
    "xoxb-a",
    "byte %FF",
    encodeOften("%42earer canary", 16),
    "x".repeat(501),
    // Harmless, but with so many possible disguises that reading them all would take long.
    ",+%31\u200bﬁ%41%%2525%25252541(%2541,x".repeat(11),
  ],
];

it("hides whatever could be a credential, an address or a path, in any disguise", () => {
  const shown = UNSAFE.filter((label) => {
    // The prefix shows that a label is also found in the middle of a text. One over 500 characters
    // fails by length anyway.
    const texts = label.length > 500 ? [label] : [label, `Customer docs ${label}`];
    // A hidden character alone makes the first check fail, so for such labels only the sanitiser
    // shows whether the word beneath was found.
    return texts.some(
      (text) =>
        isAgentContextDiagnosticTextSafe(text) ||
        sanitizeAgentContextDiagnosticText(text) !== REDACTED_DIAGNOSTIC_LABEL,
    );
  });
  expect(shown).toEqual([]);
});

it("leaves harmless texts as they are, without characters that nobody sees", () => {
  const harmless = [
    "Route /mcp/agent is intentionally allowlisted.",
    "The configuration requires one managed authentication value.",
    ...[
      "Customer%20docs",
      "100%",
      "50%25 more",
      "Customer%252525252520docs",
      "github-token",
      "@scope/plugin + more",
      "",
      "x".repeat(500),
    ],
    REDACTED_DIAGNOSTIC_LABEL,
  ];
  expect(harmless.filter((text) => !isAgentContextDiagnosticTextSafe(text))).toEqual([]);
  // Decoding only serves the judgement: "Customer%252525252520docs" takes six rounds to reach a
  // blank, yet comes back still encoded.
  expect(harmless.map((text) => sanitizeAgentContextDiagnosticText(text))).toEqual(harmless);
  const hidden = "\0\u0085\u00ad\u061c\u200b\u200e\u202e\u2060\u2066\ufe0f";
  expect([...hidden].filter((character) => isAgentContextDiagnosticTextSafe(`a${character}b`))).toEqual([]);
  expect(sanitizeAgentContextDiagnosticText(`a${hidden}ｂ`)).toBe("ab");
  // A single character that becomes 18 when normalised.
  expect(sanitizeAgentContextDiagnosticText("ﷺ".repeat(100))).toBe(REDACTED_DIAGNOSTIC_LABEL);
});

it("puts placeholders for addresses and paths into error messages", () => {
  // In the third message the home path match runs on to "y", but only "~/notes" is replaced, up to
  // the first blank. The rest is put back, so the later POSIX pattern still finds "/etc/x".
  const scrubbed = {
    "failed to connect to https://h.test/mcp/agent?a=b: certificate expired":
      "failed to connect to [url] certificate expired",
    "POST /deployment/mcp/agent certificate expired": "POST [path] certificate expired",
    "cannot open C:\\Users\\me, ~/notes or (/etc/x y)": "cannot open [path], [path] or ([path] y)",
    "GET /mcp/agent failed, token=x": "GET /mcp/agent failed, token=x",
  };
  expect(Object.keys(scrubbed).map(scrubAgentContextDiagnosticText)).toEqual(Object.values(scrubbed));
});

it("knows the two parts of an endpoint that may be shown", () => {
  const origins = ["https://h.test", "http://127.0.0.1:81", "https://[::1]:81"];
  const notOrigins = [
    ...["https://h.test/", "https://h.test/x", "https://h.test?a", "https://h.test#a", "https://a@h.test"],
    ...["https://H.test", "https://h.test:443", "ftp://h.test", "h.test", ""],
  ];
  // Parsing lowers the case of the host and drops the default port 443, so those texts differ from
  // their own origin.
  expect([...origins, ...notOrigins].filter(isDiagnosticOriginSafe)).toEqual(origins);
  const odd = '"/'.repeat(100);
  const paths = ["/mcp/agent", "/deployment-prefix/mcp/agent", `/${odd}mcp/agent`];
  // "//mcp/agent" leaves the prefix "/", which is refused, while an empty prefix is allowed.
  const notPaths = [
    ...["//mcp/agent", "/nested/mcp/agent/", "x/mcp/agent", "/a?b/mcp/agent", "/a#b/mcp/agent"],
    ...["/\u200b/mcp/agent", `/${odd}not-mcp-agent`],
  ];
  expect([...paths, ...notPaths].filter(isCloudMcpPathSafe)).toEqual(paths);
});
