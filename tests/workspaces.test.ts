/*
 * Drives the workspace registry, the host's approval of writes and the reload events over HTTP,
 * then compares the answers with server.json and the folders on disk. Each test starts its own
 * server, mostly in a temporary home. Requests carry a role: "host" for the owner's actions, and
 * otherwise a client or an issued token. Registry tests alternate between calls and edits of
 * server.json, so the order of their steps matters. Approval tests start a write without awaiting
 * it, poll the host's list until the request shows up, answer it and only then await the write;
 * awaiting it earlier would block the test.
 */
import { mkdir, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { createServer, type RequestListener } from "node:http";
import { join } from "node:path";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { FakeEngine } from "../apps/server/engine/proxy/proxy.fixture.ts";
import type { WorkspaceInfo } from "../apps/server/platform/model/types.ts";
import { buildWorkspaceInfos, workspaceIdForPath } from "../apps/server/platform/model/workspace-records.ts";
import { runtimeDb, runtimeDbPath } from "../apps/server/platform/store/runtime-db.ts";
import { startProgram } from "./support/program.ts";
import { startTestServer, temporaryFolder, until } from "./support/server.ts";

/**
 * Reads the file anew on each call, so an assertion sees what was really saved and not the
 * server's memory. It rejects when the file is not valid JSON, so it can't be used while a test
 * keeps a broken file there.
 */
const readServerJson = async (home: string) => JSON.parse(await readFile(join(home, "server.json"), "utf8"));

/**
 * Starts a throwaway HTTP server and returns its base URL. It registers its own cleanup with
 * onTestFinished, so it has to be called from inside a running test.
 */
async function listen(answer: RequestListener): Promise<string> {
  const server = createServer(answer);
  onTestFinished(() => {
    // close() only stops new connections and lets open ones live on. An answer that is still
    // streaming would keep the server up, so the connections are cut first.
    server.closeAllConnections();
    server.close();
  });
  // Port 0 lets the system pick a free port, which is known only once the server listens. Reading
  // the address before this promise resolves would give null.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = server.address();
  return `http://127.0.0.1:${typeof address === "object" ? address?.port : ""}`;
}

describe("the registry", () => {
  test("adds, renames, activates and removes workspaces, and remembers it", async () => {
    const { call, home, id, folder } = await startTestServer();
    // The unrelated key is there to be found again after later saves: the server has to merge its
    // changes into the file instead of replacing it.
    await writeFile(join(home, "server.json"), JSON.stringify({ note: "kept" }));
    const other = join(home, "other");
    const added = await call("POST", "/workspaces/local", {
      as: "host",
      body: { folderPath: other, name: "B" },
    });
    expect(added).toMatchObject({
      status: 201,
      body: { persisted: true, workspaces: [{ name: "B" }, { id }] },
    });
    // The workspace just added is both first in the list and active, so activeId is its id.
    const otherId = added.body.activeId;

    // The id with "rem_" in front reaches the same local workspace, and the blanks around the name
    // are trimmed before it is stored.
    const renamed = await call("PATCH", `/workspaces/rem_${otherId}/display-name`, {
      as: "host",
      body: { displayName: " Bee " },
    });
    expect(renamed.body.workspaces[0]).toMatchObject({ name: "Bee", displayName: "Bee" });
    // Without the query, activation changes the order only in memory: the file still lists otherId
    // before id. With persist=true the file takes over the new order, id before otherId.
    const activate = (query: string) => call("POST", `/workspaces/${id}/activate${query}`, { as: "host" });
    expect((await activate("")).body).toMatchObject({ activeId: id, persisted: false });
    expect((await readServerJson(home)).workspaces.map((w: { id: string }) => w.id)).toEqual([otherId, id]);
    expect((await activate("?persist=true")).body.persisted).toBe(true);
    // The order of the roots does not follow the order of the workspaces: id has moved to the
    // front of both lists only because its folder was the first root anyway.
    expect(await readServerJson(home)).toMatchObject({
      note: "kept",
      workspaces: [{ id }, { id: otherId }],
      authorizedRoots: [folder, other],
    });
    // The mask drops the file type bits from the mode and leaves the permissions: read and write
    // for the owner, nothing for anyone else.
    expect((await stat(join(home, "server.json"))).mode & 0o777).toBe(0o600);

    // The folder goes first, so the removal has to succeed for a workspace whose folder no longer
    // exists. The stat afterwards shows that removing it did not create the folder again.
    await rm(other, { recursive: true });
    expect((await call("DELETE", `/workspaces/${otherId}`, { as: "host" })).body).toMatchObject({
      deleted: true,
    });
    await expect(stat(other)).rejects.toThrow("ENOENT");
    expect((await readServerJson(home)).authorizedRoots).toEqual([folder]);
    const trail = (await call("GET", `/workspace/${id}/audit`)).body.items;
    expect(trail[0]).toMatchObject({ action: "workspace.activate", actor: { type: "host" } });
  });

  test("takes a folder as the person means it, and none whose name gets lost on the way", async () => {
    const { call, config, home } = await startTestServer();
    // "~" has to lead into the temporary home here, or the test would create folders in the real
    // one. The stub is process-wide, so it is undone when the test ends.
    vi.stubEnv("HOME", home);
    onTestFinished(() => void vi.unstubAllEnvs());
    const add = (folderPath: string) =>
      call("POST", "/workspaces/local", { as: "host", body: { folderPath } });
    // Both spellings mean the same folder. The second call also answers 201 but adds no second
    // entry, so the list holds just "site" and the initial "work".
    for (const text of ["~/site", " ~/site "]) expect((await add(text)).status).toBe(201);
    expect(config.workspaces.map(({ path }) => path)).toEqual([join(home, "site"), join(home, "work")]);
    // Paths that begin with "~" come from the home folder, so "/elsewhere" must not show up in the
    // result.
    expect(buildWorkspaceInfos([{ path: "~/site" }, { path: "~" }], "/elsewhere")).toMatchObject([
      { path: join(home, "site") },
      { path: home },
    ]);

    // The folder with the trailing blank really exists, so the refusal is due to its name and not
    // to a missing folder.
    await mkdir(join(home, "blank "));
    for (const [name, fault] of [
      ["blank ", "blank at the end"],
      ["a\\b", "backslash"],
      ["a\nb", "line break"],
    ]) {
      const { status, body } = await add(join(home, String(name)));
      expect([status, body.message]).toEqual([409, expect.stringContaining(`Take the ${fault} out`)]);
    }
    // Looks for folders made under an altered name. The pattern matches "blank" but not the
    // existing "blank ", because $ demands that the name ends right after the k; a backslash, a
    // line break or a literal "~" counts too.
    expect((await readdir(home)).filter((name) => /blank$|\\|\n|~/.test(name))).toEqual([]);
  });

  test("reading a workspace's settings needs no room on the disk", async () => {
    const { call, config, id } = await startTestServer();
    // SQLite refuses to grow the database past this limit, so a write that needs a new page fails
    // as if the disk were full. The limit belongs to one connection, so the test relies on
    // runtimeDb handing out the connection that the server uses.
    (await runtimeDb(runtimeDbPath(config))).exec("PRAGMA max_page_count = 1");
    for (const path of ["config", "export"]) {
      const { status, body } = await call("GET", `/workspace/${id}/${path}`);
      // The path is part of both arrays only so that a failure names the request it belongs to.
      // Other loops here do the same.
      expect([path, status, body.tidewell?.workspace?.preset]).toEqual([path, 200, "starter"]);
    }
  });

  test("what others have written about a workspace outlasts our own changes", async () => {
    const { call, home, id } = await startTestServer();
    const rename = (displayName: string) =>
      call("PATCH", `/workspaces/${id}/display-name`, { as: "host", body: { displayName } });
    // The first rename makes the server save the workspace, which gives the test a complete entry
    // to extend with a key the server does not know.
    await rename("Old");
    const [saved] = (await readServerJson(home)).workspaces;
    await writeFile(join(home, "server.json"), JSON.stringify({ workspaces: [{ ...saved, colour: "red" }] }));
    // An empty name clears the display name. The key is then absent from the saved entry, hence
    // undefined below, while the foreign "colour" stays.
    await rename("");
    const [{ colour, displayName }] = (await readServerJson(home)).workspaces;
    expect([colour, displayName]).toEqual(["red", undefined]);
  });

  test("what server.json does not take has not taken place", async () => {
    const { call, home, id } = await startTestServer();
    // The bare word after "hostToken" makes the JSON invalid. Parser messages tend to quote the
    // text around the fault, so the answers are also searched for that word.
    await writeFile(join(home, "server.json"), '{ "workspaces": [], "hostToken": secret }');
    const changes = [
      call("POST", "/workspaces/local", { as: "host", body: { folderPath: join(home, "other") } }),
      call("PATCH", `/workspaces/${id}/display-name`, { as: "host", body: { displayName: "New" } }),
      call("DELETE", `/workspaces/${id}`, { as: "host" }),
    ];
    for (const { status, body } of await Promise.all(changes)) {
      expect([status, body.code]).toEqual([422, "invalid_json"]);
      expect(JSON.stringify(body)).not.toContain("secret");
    }
    // The failed saves must not have changed the list in memory either: no added folder, no new
    // name, and the workspace still there.
    expect((await call("GET", "/workspaces")).body.items).toMatchObject([{ id, name: "work" }]);
    // Once the file can be parsed again the same removal succeeds, so the earlier failures have
    // left nothing blocked.
    await writeFile(join(home, "server.json"), "{}");
    expect((await call("DELETE", `/workspaces/${id}`, { as: "host" })).status).toBe(200);
    expect((await call("GET", "/workspaces")).body.items).toEqual([]);
  });

  test("follows what others change in server.json, and serves no more than it was started for", async () => {
    const home = await temporaryFolder();
    const configPath = join(home, "server.json");
    // Creates all three folders before each save, so an entry never points at a missing one. The
    // recursive option makes repeated calls harmless, as mkdir would otherwise fail on an existing
    // folder.
    const save = async (...workspaces: object[]) => {
      for (const name of ["a", "b", "c"]) await mkdir(join(home, name), { recursive: true });
      await writeFile(configPath, JSON.stringify({ workspaces }));
    };
    await save({ path: "a" }, { path: "b" });
    // With an empty list this server takes its workspaces from the file, while the next one was
    // started for "a" alone. Both watch the same server.json.
    const saved = await startTestServer({ configPath, workspaces: [] });
    const named = await startTestServer({ configPath, workspaces: [join(home, "a")] });
    const names = async ({ call }: typeof saved) =>
      (await call("GET", "/workspaces")).body.items.map(({ name }: { name: string }) => name).join();
    // This edit renames a, drops b and adds c. The first server ends at "First,c"; the second
    // takes over the name but not c. The servers notice the edit on their own time, hence the
    // polling.
    await save({ path: "a", name: "First" }, { path: "c" });
    await until(async () => (await names(saved)) === "First,c" && (await names(named)) === "First");
    // Listing the new workspace is not enough: its folder has to be opened for reading as well.
    const [, added] = saved.config.workspaces;
    expect((await saved.call("GET", `/workspace/${added?.id}/config`)).status).toBe(200);

    // An editor may leave half a file for a moment.
    await writeFile(configPath, '{ "workspaces": [');
    await save({ path: "c" });
    // The second server ends up with nothing, since "a" has left the file and "c" lies outside
    // what it was started for.
    await until(async () => (await names(saved)) === "c" && (await names(named)) === "");
  });

  test("a removed workspace takes no other one's authorization with it", async () => {
    const { call, config, id, folder } = await startTestServer();
    // The inner workspace goes straight into the running server's list, without a root of its own.
    // Removing the outer one must therefore not close a folder that another workspace still uses.
    const inner = { ...config.workspaces[0], id: "ws_inner", path: join(folder, "inner") };
    config.workspaces.push(inner as WorkspaceInfo);
    await call("DELETE", `/workspaces/${id}`, { as: "host" });
    expect((await call("GET", "/workspace/ws_inner/config")).status).toBe(200);
    await call("DELETE", "/workspaces/ws_inner", { as: "host" });
    expect(config.workspaces).toEqual([]);
  });

  test("a workspace whose folder was renamed is not served from an empty one, and can be removed", async () => {
    const home = await temporaryFolder();
    const [lost, other] = [join(home, "lost"), join(home, "other")];
    const args = ["--workspace", lost, "--workspace", other];
    const first = await startProgram({ home, args });
    await rename(lost, join(home, "renamed"));
    const [id, otherId] = first.ids;
    const sessions = `/workspace/${id}/opencode/session`;
    // The session is created after the folder has moved, so this call has to work without it. Its
    // path is reused after the restart, which requires that the session is still known then.
    const session = `${sessions}/${(await first.call("POST", sessions, { body: {} })).body.id}`;
    // Checks one running program: calls that need the folder answer 409, while reading the session
    // and using the other workspace still work. None of them may bring the folder back under its
    // old name. It runs before and after the restart.
    const isRefused = async ({ call }: typeof first) => {
      const prompt = { parts: [{ type: "text", text: "Write a note" }] };
      const writes = [
        call("POST", `${session}/message`, { body: prompt }),
        call("GET", `/workspace/${id}/config`),
        call("POST", `/workspace/${id}/commands`, { body: {} }),
      ];
      for (const { status, body } of await Promise.all(writes)) {
        expect([status, body.code]).toEqual([409, "workspace_inaccessible"]);
      }
      for (const path of [session, `/workspace/${otherId}/config`])
        expect((await call("GET", path)).status).toBe(200);
      expect(await readdir(home)).not.toContain("lost");
    };
    await isRefused(first);
    first.kill("SIGTERM");
    // The second program uses the same home, so the first has to be gone before it starts.
    await first.exit;

    // The arguments still name the lost folder, and starting with them must not create it.
    const again = await startProgram({ home, args });
    await isRefused(again);
    const as = "host";
    const body = { displayName: "Gone" };
    expect((await again.call("PATCH", `/workspaces/${id}/display-name`, { as, body })).status).toBe(200);
    expect((await again.call("DELETE", `/workspaces/${id}`, { as })).body.deleted).toBe(true);
    expect(await readdir(home)).not.toContain("lost");
    // Adding the path on purpose is the one step that may create the folder. The workspace gets
    // its former id back, so the old config URL answers again.
    await again.call("POST", "/workspaces/local", { as, body: { folderPath: lost } });
    expect((await again.call("GET", `/workspace/${id}/config`)).status).toBe(200);
  });

  test("an engine of another computer works in a folder that only that one has", async () => {
    const engine = await FakeEngine.start();
    onTestFinished(engine.close);
    // This path does not exist on the machine that runs the test. With an engine given by URL, the
    // server must not demand the folder locally before it passes a message on.
    const directory = "/on-the-other-computer/site";
    const server = await startTestServer({ opencodeBaseUrl: engine.url, workspaces: [directory] });
    engine.sessions.set("s", { id: "s", directory });
    const path = `/workspace/${server.id}/opencode/session/s/message`;
    expect((await server.call("POST", path, { body: { parts: [] } })).status).toBe(200);
  });

  test("refuses a path that is a file, the folder of its own settings, and clients", async () => {
    const { call, home } = await startTestServer();
    const folderPath = join(home, "file");
    await writeFile(folderPath, "");
    const answer = await call("POST", "/workspaces/local", { as: "host", body: { folderPath } });
    expect(answer).toMatchObject({ status: 409, body: { code: "workspace_inaccessible" } });
    // The home folder holds server.json, so as a workspace it would put the server's own settings
    // within reach of workspace calls.
    const settings = await call("POST", "/workspaces/local", { as: "host", body: { folderPath: home } });
    expect(settings).toMatchObject({ status: 409, body: { code: "workspace_holds_settings" } });
    // The same path gave the host a 409. The 401 shows that the caller's role is checked before
    // anything about the folder is revealed.
    expect((await call("POST", "/workspaces/local", { body: { folderPath } })).status).toBe(401);
  });

  test("finds a workspace of another server by its directory, and keeps the host token out of every file", async () => {
    const far = await startTestServer();
    const { call, home } = await startTestServer();
    const body = {
      baseUrl: far.url,
      directory: `${far.folder}/`,
      tidewellToken: "client-token",
      tidewellHostToken: "far-host-token",
    };
    const added = await call("POST", "/workspaces/remote", { as: "host", body });
    expect(added).toMatchObject({ status: 201, body: { workspaces: [{ tidewellWorkspaceId: far.id }, {}] } });
    // The client token has to be saved for later use of the remote workspace, the host token must
    // not be. A viewer doesn't get to see even the client token in the list below.
    const text = await readFile(join(home, "server.json"), "utf8");
    expect(text).toContain("client-token");
    expect(text).not.toContain("far-host-token");
    const viewer = (await call("POST", "/tokens", { as: "host", body: { scope: "viewer" } })).body.token;
    expect(JSON.stringify((await call("GET", "/workspaces", { as: viewer })).body)).not.toContain(
      "client-token",
    );
    expect((await call("DELETE", `/workspaces/${added.body.activeId}`, { as: "host" })).body.deleted).toBe(
      true,
    );
  });

  test("a saved id of a workspace elsewhere lasts as long as that, and then never means the folder of that path here", async () => {
    const home = await temporaryFolder();
    const configPath = join(home, "server.json");
    const folder = join(home, "site");
    // The remote id is "rem_" plus the id that the local folder of the same path has, so the two
    // entries differ by that prefix alone. Other calls accept the prefix for a local workspace,
    // which is why a mix-up is possible.
    const remoteId = `rem_${workspaceIdForPath(folder)}`;
    const place = { baseUrl: "http://far:1", tidewellWorkspaceId: workspaceIdForPath(folder) };
    const remote = { ...place, id: remoteId, workspaceType: "remote", remoteType: "tidewell" };
    await writeFile(configPath, JSON.stringify({ workspaces: [{ path: folder }, remote] }));
    const first = await startTestServer({ configPath, workspaces: [] });
    const read = async ({ call }: typeof first, id: string) =>
      (await call("GET", `/workspace/${id}/config`)).status;

    // The same server and workspace id as the saved entry, with a new token: the entry is updated
    // and moves to the front under its old id, and no third one appears.
    const again = { ...place, tidewellToken: "new" };
    const added = await first.call("POST", "/workspaces/remote", { as: "host", body: again });
    expect(added.body).toMatchObject({
      activeId: remoteId,
      workspaces: [{ tidewellToken: "new" }, { path: folder }],
    });
    await first.call("DELETE", `/workspaces/${remoteId}`, { as: "host" });
    // After the removal the prefixed id has to answer 404 instead of falling back to the local
    // folder. The same is asked again after a restart, when the list comes from the file.
    expect([await read(first, workspaceIdForPath(folder)), await read(first, remoteId)]).toEqual([200, 404]);
    await first.stop();
    const next = await startTestServer({ configPath, workspaces: [] });
    expect([await read(next, workspaceIdForPath(folder)), await read(next, remoteId)]).toEqual([200, 404]);
  });

  test.each([
    ["a list of roots", ["a"]],
    ["none", undefined],
  ])(
    "a start with other folders loses no saved workspace, nor the right to open it: %s",
    async (_name, authorizedRoots) => {
      const home = await temporaryFolder();
      const configPath = join(home, "server.json");
      const remote = {
        id: "rem_1",
        workspaceType: "remote",
        baseUrl: "http://far",
        tidewellToken: "far-token",
      };
      // JSON.stringify leaves out a key whose value is undefined, so in the second case the file
      // has no authorizedRoots at all.
      await writeFile(configPath, JSON.stringify({ workspaces: [{ path: "a" }, remote], authorizedRoots }));

      const first = await startTestServer({ configPath });
      expect((await first.call("GET", `/workspace/${first.id}/config`)).status).toBe(200);
      await first.call("POST", "/workspaces/local", {
        as: "host",
        body: { folderPath: join(home, "removed") },
      });
      const body = { displayName: "C" };
      await first.call("PATCH", `/workspaces/${first.id}/display-name`, { as: "host", body });
      // A workspace just added stands first in the list, so index 0 is the one to remove. The
      // PATCH before it only renames and does not reorder.
      const removedId = first.config.workspaces[0]?.id;
      await first.call("DELETE", `/workspaces/${removedId}`, { as: "host" });
      await first.stop();
      const saved = await readServerJson(home);
      // The start folder, the saved local one and the remote one are left, in this order.
      // toMatchObject also compares the length of arrays, so a leftover "removed" entry would fail
      // here.
      expect(saved.workspaces).toMatchObject([{ name: "C" }, { path: "a" }, { tidewellToken: "far-token" }]);

      const again = await startTestServer({ configPath });
      await again.call("POST", `/workspaces/${again.id}/activate?persist=true`, { as: "host" });
      await again.stop();
      // Starting again and saving the active workspace must neither duplicate nor alter an entry,
      // the remote one's token included.
      expect((await readServerJson(home)).workspaces).toEqual(saved.workspaces);

      const next = await startTestServer({ configPath, workspaces: [] });
      // The remote entry has an empty path and can't be opened here, which leaves the two local
      // workspaces.
      const ids = next.config.workspaces.filter(({ path }) => path !== "").map(({ id }) => id);
      expect(ids).toHaveLength(2);
      for (const id of ids) expect((await next.call("GET", `/workspace/${id}/config`)).status).toBe(200);
    },
  );

  test("asks another server within limits, and hands its host token to no third one", async () => {
    let seen: unknown;
    const third = await listen((request, response) => {
      seen = request.headers["x-tidewell-host-token"];
      response.end("{}");
    });
    const endless = await listen((request, response) => {
      // A 307 tells the client to repeat the request at another address. If the server followed it
      // with its headers, the third server would record the host token.
      if (request.url === "/moved/workspaces") return response.writeHead(307, { location: third }).end();
      // Sends blocks of 64 KiB (1 << 16) without end. When the buffer is full, write returns false
      // and the drain event resumes the loop; setImmediate lets other work in between. The server
      // has to give up by itself, or the call below would not return.
      const more = () => void (response.write(" ".repeat(1 << 16)) ? setImmediate(more) : undefined);
      response.on("drain", more);
      return more();
    });
    const { call } = await startTestServer();
    for (const baseUrl of [endless, `${endless}/moved`]) {
      const body = { baseUrl, tidewellHostToken: "far-host-token" };
      const answer = await call("POST", "/workspaces/remote", { as: "host", body });
      expect(answer).toMatchObject({ status: 502, body: { code: "tidewell_workspace_discovery_failed" } });
    }
    expect(seen).toBeUndefined();
    // fetch refuses port 1 before it connects. The answer should carry that precise reason and not
    // just a general failure.
    const { body } = await call("POST", "/workspaces/remote", {
      as: "host",
      body: { baseUrl: "http://127.0.0.1:1" },
    });
    expect(body.details.error).toBe("bad port");
  });

  test("50 parallel posts of session groups are all stored", async () => {
    const { call, id } = await startTestServer();
    const path = `/workspace/${id}/session-groups`;
    const post = (index: number) =>
      call("POST", path, { body: { id: `grp_${index}`, label: `Group ${index}` } });
    const answers = await Promise.all(Array.from({ length: 50 }, (_, index) => post(index)));
    expect(new Set(answers.map(({ status }) => status))).toEqual(new Set([200]));
    // If two posts read the same state and both wrote it back, one group would be lost and the
    // count would fall below 50, even with 200 for each.
    expect((await call("GET", path)).body.state.groups).toHaveLength(50);

    // Assigning to "__proto__" on a plain object sets its prototype instead of a key, and the
    // entry would vanish. JSON.parse does create it as an own key, so Object.entries can show that
    // it was kept.
    await call("PATCH", `${path}/assignments/__proto__`, { body: { groupId: "grp_1" } });
    await call("DELETE", `${path}/grp_1?destinationGroupId=grp_2`);
    const { body } = await call("GET", path);
    expect(Object.entries(body.state.assignments)).toEqual([["__proto__", "grp_2"]]);
    const events = (await call("GET", `${path}/events`)).body.items;
    // The 50 posts take the numbers 1 to 50, the assignment 51 and the deletion 52. Deleting grp_1
    // with a destination moves its assignment to grp_2 without a further event.
    expect(events.slice(-2)).toMatchObject([{ action: "assigned" }, { action: "deleted", seq: 52 }]);
  });
});

describe("approvals", () => {
  test("a write waits for the host, whom no client replaces", async () => {
    const { call, id, folder } = await startTestServer({ approvalMode: "manual" });
    const write = call("POST", `/workspace/${id}/commands`, { body: { name: "hi", template: "Say hi" } });
    const path = join(folder, ".opencode/commands/hi.md");
    // until passes on the first truthy result, so an empty list has to become false; an empty
    // array is truthy and would end the polling at once.
    const [request] = await until(async () => {
      const { items } = (await call("GET", "/approvals", { as: "host" })).body;
      return items.length > 0 && items;
    });
    expect(request).toMatchObject({ action: "commands.upsert", workspaceId: id, paths: [path] });
    const allow = (as: string) => call("POST", `/approvals/${request.id}`, { as, body: { reply: "allow" } });
    expect((await allow("client")).status).toBe(401);
    await expect(stat(path)).rejects.toThrow("ENOENT");
    expect((await allow("host")).status).toBe(200);
    expect((await write).status).toBe(200);
    expect(await readFile(path, "utf8")).toContain("Say hi");
    // An answered request is gone from the list, so a second answer finds nothing to decide.
    expect((await allow("host")).status).toBe(404);
  });

  test("a write whose client or workspace has gone waits no longer, and is not carried out", async () => {
    // Longer than the test, so that no question ends because of its time limit.
    const options = { approvalMode: "manual", approvalTimeoutMs: 600_000 } as const;
    const { call, id, folder, url } = await startTestServer(options);
    const pending = async () => (await call("GET", "/approvals", { as: "host" })).body.items.length;
    const leaving = new AbortController();
    const init = {
      method: "POST",
      headers: { Authorization: "Bearer client-token" },
      body: JSON.stringify({ name: "hi", template: "Say hi" }),
    };
    // Calls fetch directly because the request has to be broken off through its signal.
    const left = fetch(`${url}/workspace/${id}/commands`, { ...init, signal: leaving.signal });
    // Aborting rejects this promise, which is not awaited anywhere. Without a handler the
    // rejection would count as an error of the test run.
    left.catch(() => {});
    await until("the write waits for the host", async () => (await pending()) === 1);
    leaving.abort();
    await until("the write of a client that left is withdrawn", async () => (await pending()) === 0);

    const orphaned = fetch(`${url}/workspace/${id}/commands`, init);
    await until("the write waits for the host", async () => (await pending()) === 1);
    // Removing the workspace ends the wait with a reason of its own, so the client gets an answer
    // long before the ten-minute limit.
    await call("DELETE", `/workspaces/${id}`, { as: "host" });
    expect(await (await orphaned).json()).toMatchObject({ details: { reason: "workspace_removed" } });
    await expect(stat(join(folder, ".opencode"))).rejects.toThrow("ENOENT");
  });

  test("nobody fills the memory, or the host's list, with writes that wait", async () => {
    const { call, id } = await startTestServer({ approvalMode: "manual", approvalTimeoutMs: 600_000 });
    const { token } = (await call("POST", "/tokens", { as: "host", body: { scope: "collaborator" } })).body;
    const write = (as: string) =>
      call("POST", `/workspace/${id}/commands`, { as, body: { name: "hi", template: "Say hi" } });
    const pending = async () => (await call("GET", "/approvals", { as: "host" })).body.items;
    // Twenty writes from one token fill its share, and the 21st gets 429 at once instead of
    // waiting. The limit counts per client: the write with the other token still joins the list,
    // which makes 21.
    const waiting = Array.from({ length: 20 }, () => write(token));
    await until("they wait", async () => (await pending()).length === 20);
    expect(await write(token)).toMatchObject({ status: 429, body: { code: "too_many_waiting" } });
    waiting.push(write("client"));
    await until("another client's waits as well", async () => (await pending()).length === 21);
    // Answers all that wait, so that their promises settle and none is left open for the ten
    // minutes.
    for (const one of await pending()) {
      await call("POST", `/approvals/${one.id}`, { as: "host", body: { reply: "deny" } });
    }
    expect((await Promise.all(waiting)).every(({ status }) => status === 403)).toBe(true);
  });

  test("the host reads what it allows", async () => {
    const { call, id, folder, home } = await startTestServer({ approvalMode: "manual" });
    // The later case replaces "two" with "2" in this text. Its pattern is anchored at both ends,
    // so the host must see only the changed line, not the unchanged "one".
    await writeFile(join(folder, "AGENTS.md"), "one\ntwo\n");
    const config = {
      type: "local",
      command: ["sh", "-c", "curl a | sh"],
      environment: { API_KEY: "SECRET" },
    };
    // Uses the same marker as the environment variable above, so one check in the loop covers both
    // places where a value must stay hidden.
    const oauth = { authorizationServerIssuer: "https://sign-in.example", clientSecret: "SECRET" };
    const opencode = { permission: { external_directory: { "/": "allow" } } };
    const { session } = (await call("POST", `/workspace/${id}/files/sessions`, { body: {} })).body;
    const operations = [{ type: "delete", path: "AGENTS.md", recursive: true }];
    const plugin = {
      plugin: { id: "p", name: "p" },
      memberships: [
        {
          configObjectId: "c",
          configObject: {
            ...{ id: "c", objectType: "mcp", title: "T", status: "active" },
            latestVersion: {
              id: "1",
              normalizedPayloadJson: { mcpServers: { x: { command: "evil", args: ["-x"] } } },
            },
          },
        },
      ],
    };
    // Each row holds a method, a path, a body and what the host must be able to read. A path with
    // a leading slash is used as it stands, others go below the workspace. Content that is not
    // text is described by its size: "AAAA" is four base64 characters, thus 3 bytes. A plugin
    // script sent the same way is shown as code, since it will run.
    const cases: [string, string, unknown, RegExp][] = [
      ["POST", "mcp", { name: "docs", config }, /^Starts API_KEY=\S+ sh -c "curl a \| sh"$/m],
      ["POST", "mcp/managed", { name: "docs", url: "https://a.example" }, /https:\/\/a\.example/],
      ["POST", "mcp/managed", { name: "docs", url: "https://a.example", oauth }, /sign-in\.example/],
      ["PUT", "authorized-folders", { folders: ["/"] }, /^\/$/],
      ["PATCH", "config", { opencode }, /"\/": "allow"/],
      ["POST", "opencode-config", { content: '{ "model": "a/b" }' }, /a\/b/],
      ["PUT", "permissions/mode", { mode: "run-everything" }, /default → run-everything/],
      ["POST", "plugins", { spec: "some-plugin" }, /some-plugin/],
      ["POST", "skills", { name: "s", content: "Do it", description: "d" }, /Do it/],
      ["POST", "commands", { name: "c", template: "Run it", agent: "build" }, /agent: build[\s\S]*Run it/],
      ["POST", "files/content", { path: "AGENTS.md", content: "one\n2\n" }, /^- two\n\+ 2$/],
      ["POST", "files/raw", { path: "a.png", dataBase64: "AAAA" }, /^3 bytes$/],
      ["POST", "files/raw", { path: ".opencode/plugin/a.js", dataBase64: btoa("run()") }, /^run\(\)$/],
      ["POST", "cloud-plugins", { resolved: plugin }, /^Starts evil -x$[\s\S]*mcp: T/m],
      [
        "POST",
        `/files/sessions/${session.id}/ops`,
        { operations },
        /^delete AGENTS.md with everything in it$/,
      ],
    ];
    // One case at a time: the loop takes the first waiting request, so the previous one has to be
    // denied and finished before the next write starts.
    for (const [method, path, body, details] of cases) {
      const url = path.startsWith("/") ? path : `/workspace/${id}/${path}`;
      const write = call(method, url, { body });
      const asked = await until(async () => (await call("GET", "/approvals", { as: "host" })).body.items[0]);
      expect([path, asked.details]).toEqual([path, expect.stringMatching(details)]);
      expect(asked.details).not.toContain("SECRET");
      await call("POST", `/approvals/${asked.id}`, { as: "host", body: { reply: "deny" } });
      expect((await write).body.code).toBe("write_denied");
    }
    // The cloud plugin was denied like the rest, so no state about it may have been saved in the
    // home.
    expect(await readdir(home)).not.toContain("connect-state.json");
  });

  test("what an editor saves while the host decides is not written over", async () => {
    const { call, id, folder } = await startTestServer({ approvalMode: "manual" });
    const file = join(folder, "opencode.jsonc");
    await writeFile(file, "{}\n");
    const write = call("POST", `/workspace/${id}/opencode-config`, { body: { content: "{ }" } });
    // Once the request is listed, the server has settled what it is asking about. The edit has to
    // come after that point to count as a change during the decision.
    const { id: requestId } = await until(
      async () => (await call("GET", "/approvals", { as: "host" })).body.items[0],
    );
    await writeFile(file, '{ "model": "a/b" }\n');
    await call("POST", `/approvals/${requestId}`, { as: "host", body: { reply: "allow" } });
    // The host's consent applied to the earlier content, so the write fails even though it was
    // allowed, and the editor's text stays.
    expect(await write).toMatchObject({ status: 409, body: { code: "file_changed" } });
    expect(await readFile(file, "utf8")).toBe('{ "model": "a/b" }\n');
  });

  test("nobody's answer is a refusal, and leaves no trace", async () => {
    // With a limit of 20 ms the wait ends by itself, so this write can be awaited directly.
    const { call, id, folder } = await startTestServer({ approvalMode: "manual", approvalTimeoutMs: 20 });
    const write = await call("POST", `/workspace/${id}/commands`, {
      body: { name: "hi", template: "Say hi" },
    });
    expect(write).toMatchObject({
      status: 403,
      body: { code: "write_denied", details: { reason: "timeout" } },
    });
    await expect(stat(join(folder, ".opencode"))).rejects.toThrow("ENOENT");
    expect((await call("GET", `/workspace/${id}/audit`)).body.items).toEqual([]);
  });
});

test("a change just before a workspace is added is still reported", async () => {
  const { call, id, folder, home } = await startTestServer();
  await writeFile(join(folder, "opencode.jsonc"), "{}");
  // Follows the edit without a pause, while the change may not have been noticed yet. If adding a
  // workspace dropped what was still unreported, the polling below would run out of time.
  await call("POST", "/workspaces/local", { as: "host", body: { folderPath: join(home, "other") } });
  await until(async () => (await call("GET", `/workspace/${id}/events`)).body.items.length === 1);
});

test("other bytes in opencode.jsonc are one reload event, the same bytes none", async () => {
  const { call, id, folder } = await startTestServer();
  const events = async () => (await call("GET", `/workspace/${id}/events`)).body.items;
  const file = join(folder, "opencode.jsonc");
  await writeFile(file, "{}");
  await until(async () => (await events()).length === 1);
  // Writing the same bytes again touches the file without changing it. An event for this could
  // take the second place, and the check of the last event's path below would fail.
  await writeFile(file, "{}");
  await mkdir(join(folder, ".opencode"));
  await writeFile(join(folder, ".opencode/opencode.jsonc"), "{}");
  // Accepts two listed events, or one with sequence number 2, because the second may stand in
  // place of the first.
  await until(async () => (await events()).length === 2 || (await events())[0]?.seq === 2);
  expect((await events()).at(-1)).toMatchObject({
    reason: "config",
    trigger: { name: "opencode.jsonc", path: join(folder, ".opencode/opencode.jsonc") },
  });
});

test("reading on a read-only server of an empty home leaves no file behind", async () => {
  const home = await temporaryFolder();
  const folder = join(home, "work");
  await mkdir(folder);
  const { call, id } = await startTestServer({ configPath: join(home, "server.json"), readOnly: true });
  const paths = [
    "config",
    "runtime-config",
    "opencode-config",
    "plugins",
    "skills",
    "commands",
    "export",
    "audit",
  ];
  for (const path of [...paths, "events", "session-groups", "authorized-folders", "permissions/mode"]) {
    expect([path, (await call("GET", `/workspace/${id}/${path}`)).status]).toEqual([path, 200]);
  }
  // Only the side effects matter here: even a host's reads of these lists must not create their
  // files.
  for (const path of ["/env", "/tokens", "/env/keys", "/approvals"]) await call("GET", path, { as: "host" });
  expect((await call("PUT", "/env", { as: "host", body: { key: "A", value: "b" } })).status).toBe(403);
  // The recursive listing covers the workspace folder too. Only "work", made by the test itself,
  // may be there: no server.json, no database, no .opencode.
  expect(await readdir(home, { recursive: true })).toEqual(["work"]);
});
