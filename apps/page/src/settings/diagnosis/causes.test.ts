/*
 * Checks that `findCause` picks the cause by the order of its own table, not by the order of the
 * findings, and that it falls back to the server's words for codes it doesn't know. It also checks
 * which settings file an action names.
 */
import { expect, it } from "vitest";
import { findCause } from "./causes.ts";

const finding = (code: string, status = "failed") => ({
  ...{ id: code, code, status },
  message: `The server's words for ${code}`,
  action: "Do that",
});

it.each([
  [["http_error", "endpoint_tls_untrusted", "tls_error"], /certificate/],
  [
    ["runtime_agent_intent_only", "engine_diagnostics_request_failed", "project_config_invalid"],
    /this workspace's folder/,
  ],
  [["cloud_endpoint_differs", "dns_error", "runtime_connected_engine_failed"], /isn't known here/],
  [["something_new"], /^The server's words for something_new/],
])("of %j", (codes, title) => {
  expect(findCause(codes.map((code) => finding(code)))?.title).toMatch(title);
});

it("names a failure rather than a warning if it knows neither, and no cause if nothing is wrong", () => {
  expect(findCause([finding("odd", "warning"), finding("bad")])?.title).toContain("bad");
  expect(findCause([])).toBeUndefined();
});

it("names the file that the engine reads", () => {
  // The empty `global` stands for a file that isn't known, so the second expectation gets the
  // usual place instead.
  const files = { workspace: "/home/me/engine.jsonc", global: "" };
  const denied = finding("required_connect_tools_denied_by_static_policy");
  expect(findCause([denied], files)?.action).toContain("in /home/me/engine.jsonc,");
  expect(findCause([finding("global_config_invalid")], files)?.action).toContain("in .config/opencode");
});
