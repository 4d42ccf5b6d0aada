import { appendFile, mkdir, readFile, rename, stat, writeFile } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { hashToken } from "@tidewell/base/digests.ts";
import { expect, test } from "vitest";
import { testHome } from "../../platform/store/store.fixture.ts";
import { auditLogPath, legacyAuditLogPath, readAuditEntries, readLastAudit, recordAudit } from "./audit.ts";

test.each([
  ["ws_0123456789ab", "ws_0123456789ab.jsonl"],
  ["rem_../../etc/x", "rem_..%2F..%2Fetc%2Fx.jsonl"],
  ["a%2F\\\u0000\u0085", "a%252F%5C%00%C2%85.jsonl"],
])("the log of %j is %s, whoever chose the id", (id, name) => {
  expect(basename(auditLogPath(id))).toBe(name);
});

test("reads the newest entries first, past damaged lines, and keeps no credential", async () => {
  const { folder } = testHome();
  const entry = {
    workspaceId: "",
    actor: { type: "host" as const },
    action: "workspace.create",
    summary: "",
  };
  for (const id of ["1", "2", "3"]) {
    await recordAudit(folder, { ...entry, id, target: `https://me:secret@${id}.example`, timestamp: 1 });
  }
  await appendFile(legacyAuditLogPath(folder), "{ damaged\n");
  const entries = await readAuditEntries(folder, "", 3);
  expect(entries.map(({ id }) => id)).toEqual(["3", "2"]);
  expect(entries[0]?.target).toBe("https://[redacted]@3.example");
  expect(await readLastAudit(folder, "")).toBeNull();
});

test("a log is for its owner alone, and tells tokens apart without giving a weak one away", async () => {
  const { folder } = testHome();
  const id = `private-${basename(folder)}`;
  const path = auditLogPath(id);
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, "", { mode: 0o644 });
  const entry = { id: "", workspaceId: id, action: "a", target: "", summary: "", timestamp: 1 };
  for (const token of ["changeme", "other", "changeme"]) {
    await recordAudit(folder, { ...entry, actor: { type: "remote", tokenHash: hashToken(token) } });
  }
  const marks = (await readAuditEntries(folder, id)).map(({ actor }) => actor.tokenHash);
  expect([marks[0] === marks[2], marks[0] === marks[1]]).toEqual([true, false]);
  expect(await readFile(path, "utf8")).not.toContain(hashToken("changeme"));
  if (process.platform !== "win32") expect((await stat(path)).mode & 0o777).toBe(0o600);
});

test("a log that has grown large becomes the older one, and reads go on into it", async () => {
  const { folder } = testHome();
  const id = `grown-${basename(folder)}`;
  const path = auditLogPath(id);
  await mkdir(dirname(path), { recursive: true });
  const entry = {
    id: "",
    workspaceId: id,
    actor: { type: "host" as const },
    action: "a",
    target: "",
    timestamp: 1,
  };
  const line = (summary: string) => `${JSON.stringify({ ...entry, summary })}\n`;
  await writeFile(path, `${"x".repeat(8 * 1024 * 1024)}\n${line("1")}${line("2")}`);
  for (const summary of ["3", "4"]) await recordAudit(folder, { ...entry, summary });
  expect((await stat(path)).size).toBeLessThan(1_000);
  const summaries = (await readAuditEntries(folder, id, 3)).map(({ summary }) => summary);
  expect(summaries).toEqual(["4", "3", "2"]);
  expect((await readLastAudit(folder, id))?.summary).toBe("4");
  // After the log was moved, and before the next entry, there is only the older file.
  await rename(path, `${path}.1`);
  expect((await readLastAudit(folder, id))?.summary).toBe("4");
});

test("no entry takes the place of others, whatever its writer has called things", async () => {
  const { folder } = testHome();
  const id = `long-${basename(folder)}`;
  const long = "\u0001\ud800界".repeat(10_000);
  const entry = { workspaceId: id, actor: { type: "remote" as const }, action: "a", timestamp: 1 };
  for (let index = 0; index < 50; index++) {
    await recordAudit(folder, { ...entry, id: `${index}`, target: long, summary: long });
  }
  expect(await readAuditEntries(folder, id, 50)).toHaveLength(50);
});
