/*
 * Checks that held back entries can be restored as their files gave them. holdBackServers replaces
 * `mcp` in the object it gets and copies the entries, so the tests can share `program` and
 * `remote` but build a config each.
 */
import type { JsonRecord } from "@tidewell/base/values.ts";
import { expect, it } from "vitest";
import { asWritten, heldBackServers, holdBackServers, startsByItself } from "./held-back-servers.ts";

const program = { type: "local", command: ["law"], environment: { KEY: "a" } };
const remote = { type: "remote", url: "https://a.example", oauth: { clientId: "b" } };

it("keeps the engine from starting what it finds, and finds again what the files say", () => {
  const off = { ...program, enabled: false };
  // `odd` is no record and `unknown` has no type, so neither can carry a mark.
  const config: JsonRecord = {
    mcp: { program, remote, off, cloud: remote, odd: 1, unknown: { enabled: true } },
  };
  expect(startsByItself(config)).toBe(true);
  // `cloud` equals `remote`, but its name is among the server's own, so heldBackServers skips it.
  holdBackServers(config, { mcp: { cloud: remote } });
  expect(startsByItself(config)).toBe(false);
  const { mcp }: { mcp: Record<string, JsonRecord> } = JSON.parse(JSON.stringify(config));
  for (const name of ["program", "remote", "off", "cloud"]) expect(mcp[name]?.enabled).toBe(false);
  // Only servers of the files are found. The server hands over its own entries as it has them now.
  expect(Object.fromEntries(heldBackServers({ mcp }))).toEqual({ program, remote, off });
  expect(asWritten(mcp.cloud ?? {})).toEqual(remote);
  // The mark "of files, off" brings `enabled: false` back.
  expect(asWritten(mcp.off ?? {})).toEqual(off);
});

it("tells whether the engine has held back servers even if all are off", () => {
  const config: JsonRecord = { mcp: { program: { ...program, enabled: false } } };
  expect(startsByItself(config)).toBe(true);
  holdBackServers(config, config);
  expect(startsByItself(config)).toBe(false);
  expect(heldBackServers(config).size).toBe(0);
});

it("doesn't let a folder switch on by a mark what is off there", () => {
  const config: JsonRecord = { mcp: { program } };
  holdBackServers(config, {});
  // The second call drops the first mark but keeps `enabled: false`, so the new mark ends in ",
  // off".
  holdBackServers(config, {});
  expect([...heldBackServers(config)]).toEqual([["program", { ...program, enabled: false }]]);
});
