/*
 * Checks how the text gate turns outside text into labels, error summaries and paths that a report
 * may carry. A text comes out tidied and cut, replaced by a fixed notice, or as null when nothing
 * can be shown. The results are also fed to the report's own schemas, as gate and contract have to
 * agree on them.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { createDiagnosticTextGate, diagnosticCloudMcpPath, diagnosticOrigin } from "./text-safety.ts";

const HIDDEN = "[redacted-sensitive-label]";

it("makes every outside text one that the report accepts", () => {
  const { label, schemas } = createDiagnosticTextGate();
  // Maps each input to its label at a limit of 160. The shell emoji takes two code units, so 159
  // letters and the emoji make 161; a cut at 160 would leave half a character, which is dropped
  // too.
  const shown = {
    "github-token": "github-token",
    " Ｄocs\u200b ": "Docs",
    "token:9": HIDDEN,
    "Bearer x\n/etc/passwd": HIDDEN,
    [`${"n".repeat(160)}more`]: "n".repeat(160),
    [`${"n".repeat(159)}🐚`]: "n".repeat(159),
    // The three octets together are a quotation mark. The first two alone could be anything.
    [`${"n".repeat(154)}%E2%80%99`]: HIDDEN,
    "\u200b \u202e": null,
    "": null,
  };
  const names = Object.keys(shown).map((text) => label(text, 160));
  expect(names).toEqual(Object.values(shown));
  const entry = { subjectCN: null, issuerCN: null, selfIssued: true, notAfter: null };
  const check = {
    ...{ id: "mcp-inventory", status: "warning", evidenceKind: "observed", owner: "tidewell-server" },
    ...{ code: "names", message: "Names.", action: "None.", durationMs: 0 },
    details: { names: names.filter((name) => name !== null), chain: [entry] },
  };
  expect(schemas.check.safeParse(check).error).toBeUndefined();
  expect(label(null, 160)).toBeNull();
});

it("keeps the cause in an error message of the engine", () => {
  const { errorSummary } = createDiagnosticTextGate();
  expect(errorSummary("connect https://h.test/mcp/agent?key=a: certificate expired")).toBe(
    "connect [url] certificate expired",
  );
  expect(errorSummary("refused: token=x")).toBe(HIDDEN);
  // Two million characters of path: a pattern that backtracks badly would run into the test's time
  // limit here.
  expect(errorSummary(`open ${"/a".repeat(1_000_000)}`)).toBe(HIDDEN);
});

it("shows no part of an endpoint that the report cannot carry, nor a credential in its path", () => {
  const { cloudMcpPath } = createDiagnosticTextGate();
  // One segment that looks like a credential hides everything before `/mcp/agent`, so `/t`
  // disappears as well.
  expect(["/a/b/mcp/agent", "/t/twk_abc/mcp/agent", "//mcp/agent"].map(cloudMcpPath)).toEqual([
    "/a/b/mcp/agent",
    `/${HIDDEN}/mcp/agent`,
    null,
  ]);
  const long = `/${"a".repeat(240)}`;
  expect(["/a/mcp/agent", "//mcp/agent", `${long}/mcp/agent`].map(diagnosticCloudMcpPath)).toEqual([
    "/a/mcp/agent",
    null,
    null,
  ]);
  expect(["https://h.test", "https://a:b@h.test", `https://${long}`].map(diagnosticOrigin)).toEqual([
    "https://h.test",
    null,
    null,
  ]);
});

it("judges a text only once, also for the contract", () => {
  const { label, schemas } = createDiagnosticTextGate();
  const names = ["github-token", "token:9", "a+%31\u200b,ﬁ "];
  const labels = names.map((name) => label(name, 160));
  schemas.check.shape.details.parse({ labels });
  // Each judgement calls `normalize`, so this counts the judgements.
  const judge = vi.spyOn(String.prototype, "normalize");
  // The spy sits on the shared prototype, so it has to be removed even when an expectation below
  // fails.
  onTestFinished(() => judge.mockRestore());
  expect(names.map((name) => label(name, 160))).toEqual(labels);
  schemas.check.shape.details.parse({ labels });
  expect(judge).not.toHaveBeenCalled();
});
