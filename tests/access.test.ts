import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startTestServer } from "./support/server.ts";

test("tells what it is, to everybody its health and to clients the rest", async () => {
  const { call, folder, id } = await startTestServer();
  const health = await call("GET", "/health", { as: "nobody" });
  expect(health.status).toBe(200);
  expect(Object.keys(health.body)).toEqual(["ok", "version", "opencodeVersion", "uptimeMs"]);

  expect((await call("GET", "/status", { as: "nobody" })).status).toBe(401);
  const { body: status } = await call("GET", "/status");
  expect(status).toMatchObject({ activeWorkspaceId: id, workspaceCount: 1, workspace: { path: folder } });
  expect((await call("GET", `/w/${id}/workspaces`)).body.items).toHaveLength(1);
  expect((await call("GET", "/capabilities")).body.schemaVersion).toBe(1);
  expect((await call("GET", "/whoami")).body.actor).toMatchObject({ type: "remote", scope: "collaborator" });
});

test.each([
  ["HEAD", "/health", 404],
  ["GET", "/health/", 404],
  ["GET", "/nothing", 404],
  ["POST", "/nothing", 404],
  ["GET", "/w/%ZZ/status", 400],
  ["GET", "/workspace/%ZZ/config", 400],
  ["GET", "/w/ws_a/workspace/ws_b/config", 404],
  ["OPTIONS", "/nothing", 204],
])("%s %s answers %i with CORS headers", async (method, path, status) => {
  const { call } = await startTestServer();
  const answer = await call(method, path);
  expect(answer.status).toBe(status);
  expect(answer.headers.get("access-control-allow-origin")).toBe("*");
  if (status === 404 && method !== "HEAD") {
    expect(answer.body).toEqual({ code: "not_found", message: "Not found" });
  }
  if (status === 400) expect(answer.body).toEqual({ code: "invalid_path", message: "Invalid URL path" });
});

test("only listed origins may read the answers", async () => {
  const { call } = await startTestServer({ corsOrigins: ["http://app.example"] });
  const allowed = await call("GET", "/health", { headers: { Origin: "http://app.example" } });
  expect(allowed.headers.get("access-control-allow-origin")).toBe("http://app.example");
  const other = await call("GET", "/health", { headers: { Origin: "http://other.example" } });
  expect(other.headers.get("access-control-allow-origin")).toBeNull();
});

test("an issued token works until it is revoked, also after a restart, and stands nowhere on disk", async () => {
  const first = await startTestServer();
  const scope = " viewer ";
  const issued = await first.call("POST", "/tokens", { as: "host", body: { scope, label: "  " } });
  expect(issued.status).toBe(201);
  const { id, token } = issued.body;
  expect(issued.body).toEqual({ id, token, scope: "viewer", createdAt: expect.any(Number) });
  expect(await readFile(join(first.home, "tokens.json"), "utf8")).not.toContain(token.slice(4));
  await first.stop();

  const second = await startTestServer({ configPath: join(first.home, "server.json") });
  expect((await second.call("GET", "/status", { as: token })).status).toBe(200);
  const write = await second.call("POST", `/workspace/${second.id}/commands`, { as: token, body: {} });
  expect(write).toMatchObject({
    status: 403,
    body: { code: "forbidden", details: { required: "collaborator", scope: "viewer" } },
  });
  expect((await second.call("DELETE", `/tokens/${id}`, { as: "host" })).status).toBe(200);
  expect((await second.call("GET", "/status", { as: token })).status).toBe(401);
  expect((await second.call("DELETE", `/tokens/${id}`, { as: "host" })).status).toBe(404);
});

test("the host's routes take the host token or an owner, its own routes the host token alone", async () => {
  const { call } = await startTestServer();
  const owner = (await call("POST", "/tokens", { as: "host", body: { scope: "owner" } })).body.token;
  const statuses = async (path: string) =>
    Promise.all(
      ["host", owner, "client", "host-token", "nobody"].map(
        async (as) => (await call("GET", path, { as })).status,
      ),
    );
  expect(await statuses("/tokens")).toEqual([200, 200, 401, 401, 401]);
  expect(await statuses("/env")).toEqual([200, 401, 401, 401, 401]);
});

test("parallel issues are all kept, and a damaged token file is never overwritten", async () => {
  const { call, home } = await startTestServer();
  const issue = () => call("POST", "/tokens", { as: "host", body: { scope: "viewer" } });
  await Promise.all(Array.from({ length: 12 }, issue));
  const stored = JSON.parse(await readFile(join(home, "tokens.json"), "utf8"));
  expect(stored.tokens).toHaveLength(12);

  await writeFile(join(home, "tokens.json"), "{ damaged");
  const other = await startTestServer({ configPath: join(home, "server.json") });
  expect((await other.call("POST", "/tokens", { as: "host", body: { scope: "viewer" } })).status).toBe(500);
  expect((await other.call("GET", "/tokens", { as: "host" })).body.items).toEqual([]);
  expect(await readFile(join(home, "tokens.json"), "utf8")).toBe("{ damaged");
});
