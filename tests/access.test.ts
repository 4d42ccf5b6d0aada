/*
 * Checks over HTTP who may call which route of the server and what becomes of a token during its
 * life. A test starts a server with startTestServer or startProgram and sends its requests through
 * call, whose "as" option picks the caller. To show what outlives a process, or what two servers
 * share, a test starts another server on the first one's server.json, so that both work with the
 * same tokens.json in one home folder. Where it matters what is forwarded, a small HTTP server
 * inside the test plays the engine or the remote workspace, and records or holds back the
 * requests.
 */
import { once } from "node:events";
import { mkdir, readFile, rm, rmdir, writeFile } from "node:fs/promises";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startProgram } from "./support/program.ts";
import { startTestServer, temporaryFolder, until } from "./support/server.ts";

test("everybody may read the server's health, and clients also its status", async () => {
  const { call, folder, id } = await startTestServer();
  const health = await call("GET", "/health", { as: "nobody" });
  expect(health.status).toBe(200);
  // The list of keys is compared whole and in order, so an extra field in this answer, which
  // anyone may read, makes the test fail.
  expect(Object.keys(health.body)).toEqual(["ok", "version", "opencodeVersion", "uptimeMs"]);

  expect((await call("GET", "/status", { as: "nobody" })).status).toBe(401);
  const { body: status } = await call("GET", "/status");
  expect(status).toMatchObject({ activeWorkspaceId: id, workspaceCount: 1, workspace: { path: folder } });
  expect((await call("GET", `/w/${id}/workspaces`)).body.items).toHaveLength(1);
  expect((await call("GET", "/capabilities")).body.schemaVersion).toBe(1);
  // Without "as" the call is a client's. It counts as a remote actor with the scope
  // "collaborator", which is the scope that the viewer token lacks in a later test.
  expect((await call("GET", "/whoami")).body.actor).toMatchObject({ type: "remote", scope: "collaborator" });
});

// "%ZZ" is no valid percent escape, so the path can't be decoded and the answer is 400 instead of
// 404. A trailing slash and the method HEAD both miss the health route. OPTIONS gets 204 even on a
// path that doesn't exist for GET.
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
  expect(answer.headers.get("cache-control")).toBe("no-store");
  // An answer to HEAD never carries a body, so the JSON is compared for the other rows with 404
  // alone.
  if (status === 404 && method !== "HEAD") {
    expect(answer.body).toEqual({ code: "not_found", message: "Not found" });
  }
  if (status === 400) expect(answer.body).toEqual({ code: "invalid_path", message: "Invalid URL path" });
});

test("only listed origins may read the answers", async () => {
  // With a list of origins, the header repeats the one that matches instead of the "*" above. For
  // another origin the header is absent, and a browser then keeps the answer from the page.
  const { call } = await startTestServer({ corsOrigins: ["http://app.example"] });
  const allowed = await call("GET", "/health", { headers: { Origin: "http://app.example" } });
  expect(allowed.headers.get("access-control-allow-origin")).toBe("http://app.example");
  const other = await call("GET", "/health", { headers: { Origin: "http://other.example" } });
  expect(other.headers.get("access-control-allow-origin")).toBeNull();
});

test("an issued token works until it is revoked, also after a restart, and stands nowhere on disk", async () => {
  const first = await startTestServer();
  // The spaces around the scope must be trimmed, and a label of nothing but spaces counts as none:
  // toEqual below would fail if the answer had a label with text.
  const scope = " viewer ";
  const issued = await first.call("POST", "/tokens", { as: "host", body: { scope, label: "  " } });
  expect(issued.status).toBe(201);
  const { id, token } = issued.body;
  expect(issued.body).toEqual({ id, token, scope: "viewer", createdAt: expect.any(Number) });
  // Looks for the token without its first four characters. A file with the whole token would
  // contain this part too, so the check covers both.
  expect(await readFile(join(first.home, "tokens.json"), "utf8")).not.toContain(token.slice(4));
  await first.stop();

  // The first server has stopped, so whatever this one knows about the token comes from the files
  // in the first one's home folder.
  const second = await startTestServer({ configPath: join(first.home, "server.json") });
  expect((await second.call("GET", "/status", { as: token })).status).toBe(200);
  // The same token could read the status, but a write needs more. The body is empty, so the
  // expected 403 also shows that the scope decides before the content does.
  const write = await second.call("POST", `/workspace/${second.id}/commands`, { as: token, body: {} });
  expect(write).toMatchObject({
    status: 403,
    body: { code: "forbidden", details: { required: "collaborator", scope: "viewer" } },
  });
  expect((await second.call("DELETE", `/tokens/${id}`, { as: "host" })).status).toBe(200);
  expect((await second.call("GET", "/status", { as: token })).status).toBe(401);
  // Revoking the same token again finds nothing, so a repeated call gives 404 and no second
  // success.
  expect((await second.call("DELETE", `/tokens/${id}`, { as: "host" })).status).toBe(404);
});

test("a revoked token ends its streams at once, even when that cannot be stored yet", async () => {
  // Keeps the answers to POST requests open, so that a write stays under way until the test
  // finishes it by hand.
  const held: ServerResponse[] = [];
  const engine = createServer((request, response) => {
    if (request.method === "POST") return void held.push(response);
    // Every other request gets a stream with one event and no end. Reading it to the end can
    // therefore finish only when somebody breaks the connection.
    response.writeHead(200, { "Content-Type": "text/event-stream" }).write("data: {}\n\n");
  });
  await once(engine.listen(0, "127.0.0.1"), "listening");
  // Vitest runs these callbacks in reverse order: the engine first stops listening, and then its
  // open streams are cut, which would otherwise keep it from closing.
  onTestFinished(() => engine.closeAllConnections());
  onTestFinished(() => void engine.close());
  const opencodeBaseUrl = `http://127.0.0.1:${(engine.address() as AddressInfo).port}`;
  const { call, home, id, url, stop } = await startTestServer({ opencodeBaseUrl });
  const issue = async () =>
    (await call("POST", "/tokens", { as: "host", body: { scope: "collaborator" } })).body;
  const openStream = (token: string) =>
    fetch(`${url}/workspace/${id}/opencode/event`, { headers: { Authorization: `Bearer ${token}` } });
  // The stream also ends when another server revokes the token.
  const shared = await issue();
  const watched = await openStream(shared.token);
  // Both servers run at the same time. The revocation goes to this one, so the server that holds
  // the stream has to learn of it through what they share.
  const other = await startTestServer({ configPath: join(home, "server.json") });
  expect((await other.call("DELETE", `/tokens/${shared.id}`, { as: "host" })).status).toBe(200);
  // The stream must break off. After an orderly end, text() would resolve with the first event
  // instead of rejecting.
  await expect(watched.text()).rejects.toThrow();

  const issued = await issue();
  const as = issued.token;
  const stream = await openStream(as);
  const write = call("POST", `/workspace/${id}/opencode/session`, { as, body: {} });
  // The revocation has to come after the engine has the write. Earlier, the write itself might be
  // refused, and the test would say nothing about work already under way.
  await until("the write has reached the engine", () => held.length === 1);

  const file = join(home, "tokens.json");
  const stored = await readFile(file, "utf8");
  // A folder in the place of tokens.json makes storing fail. The text read before still lists the
  // new token and is put back later.
  await rm(file);
  await mkdir(file);
  const revoke = async () => (await call("DELETE", `/tokens/${issued.id}`, { as: "host" })).status;
  expect(await revoke()).toBeGreaterThanOrEqual(400);
  // Although the revocation was answered with an error, it already counts in this server: the
  // stream breaks and the token gets 401.
  await expect(stream.text()).rejects.toThrow();
  expect((await call("GET", "/status", { as })).status).toBe(401);
  // Revoking cuts streams but doesn't drop a write that the engine has already taken, so its
  // answer still reaches the client.
  held[0]?.writeHead(200, { "Content-Type": "application/json" }).end('{"id":"made"}');
  expect((await write).body).toEqual({ id: "made" });

  await rmdir(file);
  await writeFile(file, stored);
  // The restored file lists the token again, so the next attempt has something to remove and gives
  // 200, and the one after it 404. The restart below shows that the removal was stored this time.
  expect([await revoke(), await revoke()]).toEqual([200, 404]);
  await stop();
  const next = await startTestServer({ configPath: join(home, "server.json") });
  expect((await next.call("GET", "/status", { as })).status).toBe(401);
});

test("no engine sees a client's login, and no remote workspace that of the engine", async () => {
  const seen: string[] = [];
  const remote = createServer((request, response) => {
    // Each entry is the URL and the headers of one request as a single text, so a login is found
    // in whichever header it stands.
    seen.push(JSON.stringify([request.url, request.headers]));
    response.setHeader("Content-Type", "application/json").end("[]");
  });
  await once(remote.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void remote.close());
  const home = await temporaryFolder();
  const baseUrl = `http://127.0.0.1:${(remote.address() as AddressInfo).port}`;
  // One local workspace and one remote one, so that the same requests below go through both ways
  // of forwarding.
  const workspaces = [{ path: "work" }, { workspaceType: "remote", path: "far", baseUrl }];
  await writeFile(join(home, "server.json"), JSON.stringify({ workspaces }));
  const { call, ids, engines, engineCalls } = await startProgram({ home, args: [] });
  for (const id of ids) {
    for (const path of ["opencode/session", "opencode/permission", "config", "commands"]) {
      await call("GET", `/workspace/${id}/${path}`);
    }
    await call("POST", `/workspace/${id}/opencode/session`, { body: {} });
    await call("POST", `/workspace/${id}/engine/reload`);
  }

  const [engine] = await engines();
  const password = engine?.env.OPENCODE_SERVER_PASSWORD ?? "";
  // Basic authentication sends "name:password" in base64. A leaked header would show this form,
  // which is why the checks look for it as well as for the plain password.
  const login = Buffer.from(`${engine?.env.OPENCODE_SERVER_USERNAME}:${password}`).toString("base64");
  const calls = (await engineCalls()).map((request) => JSON.stringify(request));
  // This proves that the search finds the login where it belongs. Without it, the empty list for
  // the remote server could also come from a wrong search text.
  expect(calls.filter((text) => text.includes(login)).length).toBeGreaterThan(3);
  // Ignore the requests that only ask whether the other server is there.
  expect(seen.filter((text) => !text.includes("/health"))).toHaveLength(3);
  expect(seen.filter((text) => text.includes(login) || text.includes(password))).toEqual([]);
  expect([...seen, ...calls].filter((text) => /client-token|host-token/.test(text))).toEqual([]);
});

test("the host's routes accept the host token or an owner, and some of them the host token only", async () => {
  const { call } = await startTestServer();
  const owner = (await call("POST", "/tokens", { as: "host", body: { scope: "owner" } })).body.token;
  // Asks as five callers at once. The statuses come back in the order of the list, so the owner is
  // the second: 200 for the tokens, but 401 for the environment.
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
  // If each request read the file, added its token and wrote it back without regard to the others,
  // later writes would drop earlier tokens and fewer than 12 would be left.
  await Promise.all(Array.from({ length: 12 }, issue));
  const stored = JSON.parse(await readFile(join(home, "tokens.json"), "utf8"));
  expect(stored.tokens).toHaveLength(12);

  await writeFile(join(home, "tokens.json"), "{ damaged");
  // A new server has to read the damaged file itself, while the first may still know the tokens
  // from before.
  const other = await startTestServer({ configPath: join(home, "server.json") });
  // Storing a token would mean writing the file anew, so the server refuses with 409. Listing
  // still answers, with no tokens, and the file keeps its text.
  expect((await other.call("POST", "/tokens", { as: "host", body: { scope: "viewer" } })).status).toBe(409);
  expect((await other.call("GET", "/tokens", { as: "host" })).body.items).toEqual([]);
  expect(await readFile(join(home, "tokens.json"), "utf8")).toBe("{ damaged");
});
