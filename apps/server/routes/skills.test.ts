import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { until } from "../../../tests/support/until.ts";
import type { ApprovalMode } from "../platform/model/types.ts";
import { readAuditEntries } from "../workspace/changes/audit.ts";
import { CLIENT, serveRoutes } from "./routes.fixture.ts";
import { registerSkillRoutes } from "./skills.ts";

let root: string;

beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "skill-routes-")));
  mkdirSync(join(root, ".git"));
});
afterEach(() => {
  vi.restoreAllMocks();
  return rm(root, { recursive: true, force: true, maxRetries: 20 });
});

function start(mode: ApprovalMode = "auto") {
  const workspace = {
    id: "ws_1",
    name: "app",
    path: root,
    preset: "starter",
    workspaceType: "local" as const,
  };
  const approval = { mode, timeoutMs: 10_000 };
  const server = serveRoutes(
    { approval, workspaces: [workspace], authorizedRoots: [root] },
    registerSkillRoutes,
  );
  return {
    ...server,
    call: (method: string, path: string, body?: unknown) =>
      server.call(method, `/workspace/ws_1/skills${path}`, { body, headers: CLIENT }),
  };
}

test("a client writes, reads and deletes a skill, and each write leaves its traces", async () => {
  const { call, reloadEvents } = start();
  const folder = join(root, ".opencode/skills/one");
  const path = join(folder, "SKILL.md");
  const posted = { name: "one", content: "Body", description: "about it" };
  expect(await call("POST", "", posted)).toEqual({
    status: 200,
    body: { name: "one", path, description: "about it", scope: "project" },
  });
  const item = { name: "one", description: "about it", path, scope: "project" };
  expect((await call("GET", "")).body).toEqual({ items: [item] });
  expect((await call("GET", "/one")).body).toEqual({ item, content: readFileSync(path, "utf8") });
  expect((await call("DELETE", "/one")).body).toEqual({ ok: true, name: "one", path: folder });
  expect(await call("GET", "/one")).toMatchObject({ status: 404, body: { code: "skill_not_found" } });

  expect(await readAuditEntries(root, "ws_1")).toMatchObject([
    { action: "skills.delete", target: folder, summary: "Deleted skill one" },
    { action: "skills.upsert", target: path, summary: "Upserted skill one" },
  ]);
  expect(reloadEvents.list("ws_1")).toMatchObject([
    { reason: "skills", trigger: { type: "skill", name: "one", action: "added", path } },
    { reason: "skills", trigger: { type: "skill", name: "one", action: "removed", path: folder } },
  ]);
});

test("the host is asked about the folder that would really go, and can refuse", async () => {
  const { approvals, call } = start("manual");
  const folder = join(root, ".claude/skills/bundle/one");
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "SKILL.md"), "---\ndescription: d\n---\n");
  const answer = call("DELETE", "/one");
  const [request] = await until(() => (approvals.pending().length ? approvals.pending() : undefined));
  expect(request).toMatchObject({ action: "skills.delete", summary: "Delete skill one", paths: [folder] });
  approvals.respond(request?.id ?? "", "deny");
  expect(await answer).toMatchObject({ status: 403, body: { code: "write_denied" } });
  expect(existsSync(folder)).toBe(true);
  expect(await call("DELETE", "/unknown")).toMatchObject({ status: 404 });
});

test("the host is told where a linked skill would be written, and nothing is when the link changes", async () => {
  const { approvals, call } = start("manual");
  const first = join(root, "first");
  const second = join(root, "second");
  const link = join(root, ".opencode");
  for (const folder of [first, second]) mkdirSync(folder);
  symlinkSync(first, link, "junction");
  const answer = call("POST", "", { name: " one ", content: "Body", description: "d" });
  const [request] = await until(() => (approvals.pending().length ? approvals.pending() : undefined));
  expect(request?.paths).toEqual([join(root, "first/skills/one/SKILL.md")]);
  rmSync(link);
  symlinkSync(second, link, "junction");
  approvals.respond(request?.id ?? "", "allow");
  expect(await answer).toMatchObject({ status: 409, body: { code: "write_target_changed" } });
  expect(existsSync(join(root, "second/skills"))).toBe(false);
});

test("posted front matter that does not parse is refused, and nothing is written", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const content = "---\ndescription: [a] b\n---\n";
  const answer = await start().call("POST", "", { name: "one", content });
  expect(answer).toMatchObject({ status: 422, body: { code: "invalid_front_matter" } });
  expect(existsSync(join(root, ".opencode/skills"))).toBe(false);
});
