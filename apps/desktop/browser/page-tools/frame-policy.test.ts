/*
 * Checks the policy at two levels. The two tables feed header and `allow` texts straight to the
 * exported rules, with no frame involved, and the last test runs a whole policy over one faked
 * page. There the frame object is shared and mutable: `tell` changes its document while the policy
 * waits for the answer.
 */
import { describe, expect, it } from "vitest";
import { createWebMcpFramePolicy, iframeAllowsTools, permissionsPolicyAllows } from "./frame-policy.ts";

const A = "https://a.test";
const B = "https://b.test";
const C = "https://c.test:8443";

describe("what a response says of tools", () => {
  it.each([
    ["", A, undefined],
    ["camera=()", A, undefined],
    ["tools=*", A, undefined],
    ["camera=(), tools=()", A, false],
    ["Tools = (self)", A, true],
    ["tools=(self)", B, false],
    [`tools=(self "${C}/path"),camera=()`, C, true],
    [`tools=("${C}")`, "https://c.test", false],
    ["tools=(*)", B, true],
    ["tools=('none')", A, false],
    ["pretools=(), tools=(self)", A, true],
    [`tools=(${"tools=(".repeat(50_000)}`, A, undefined],
  ])("%.60s", (header, target, expected) => {
    // A sent the header, so `self` passes for A and fails for B. The row of 50,000 openings never
    // closes its list and so says nothing.
    expect(permissionsPolicyAllows(header, A, target)).toBe(expected);
  });
});

describe("what the element around a frame passes on", () => {
  it.each([
    // A frame of the same origin may, unless the element names tools and excludes it.
    ["", A, A, true],
    ["camera", A, A, true],
    ["camera; tools 'none'; fullscreen", A, A, false],
    ["tools 'self'", A, A, true],
    [`tools ${B}`, A, A, false],
    // A frame of another origin may only if the element says so.
    ["", B, B, false],
    ["tools", B, B, true],
    ["tools", C, B, false],
    ["tools", B, undefined, false],
    ["tools 'src'", C, B, false],
    ["tools 'src'", B, undefined, false],
    ["tools 'self'", B, B, false],
    [`camera;TOOLS ${C}/x`, C, undefined, true],
    ["tools *", B, undefined, true],
    ["tools constructor", B, B, false],
  ])("%s, shown %s of %s", (allow, child, source, expected) => {
    // A is the parent throughout. Bare `tools` compares child with source, so C shown of B fails.
    expect(iframeAllowsTools(allow, A, child, source)).toBe(expected);
  });
});

it("judges no document by what was said of the one before it", async () => {
  const frame = {
    id: "f",
    url: A,
    origin: A,
    parent: undefined,
    children: [],
    detached: false,
    documentId: "1",
  };
  let next = "1";
  const tell = async () => {
    frame.documentId = next;
    return { originAgentCluster: true, domainMatchesHost: true };
  };
  // Without `install` no headers are known, so the facts and the document's id decide.
  const policy = createWebMcpFramePolicy(Object({ pages: [{ mainFrame: frame, tell }] }));
  expect(await policy.checkFrame(frame)).toEqual({ allowed: true, originKeyed: true, reason: "allowed" });
  // The policy notes "1" before asking, then finds "2", and so discards facts that are both true.
  next = "2";
  expect((await policy.checkFrame(frame)).reason).toBe("non_origin_keyed");
});
