/*
 * Checks which conversations a workspace lists when its folder is opened through a link. Real
 * folders and links are made on disk, because the server follows them to find the paths a folder
 * may have had before. The fake engine answers "/experimental/session" with a fixed list, so
 * filtering and cutting are left to the server. The recorded requests then show whether the list
 * of all folders was asked for.
 */
import { mkdir, symlink } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { FakeEngine, sendJson, startProxyServer } from "./proxy.fixture.ts";

/** `links` were left where folders had been. `former` is the folder's real path of that time. */
test.each([
  {
    what: "whose home is a link",
    folder: "disk/project",
    links: { home: "var", "var/project": "../disk/project" },
    opened: "home/project",
    former: "var/project",
  },
  {
    what: "that is a part of another one",
    folder: "disk/part",
    links: { repository: "disk" },
    opened: "repository/part",
    former: "repository/part",
  },
])("a project $what keeps its conversations in the list when it is moved", async (scene) => {
  const engine = await FakeEngine.start();
  const server = await startProxyServer(engine);
  const at = (name: string) => join(server.folder, name);
  await mkdir(at(scene.folder), { recursive: true });
  for (const [link, target] of Object.entries(scene.links)) {
    await mkdir(dirname(at(link)), { recursive: true });
    // A relative target counts from the link's own folder: "../disk/project" in "var" leads to
    // "disk/project".
    await symlink(target, at(link));
  }
  const [a, b] = server.config.workspaces;
  if (!a || !b) throw new Error("missing workspaces");
  // `path` is the real place, `namedPath` the one through the link. Only a workspace with a
  // `namedPath` is searched for former paths.
  server.config.workspaces = [{ ...a, path: at(scene.folder), namedPath: at(scene.opened) }, b];
  const session = (directory: string) => ({ id: directory, directory });
  const own = [session(at(scene.folder)), session(at(scene.former))];
  // The first and last entries belong to the other workspace and to the parent folder. Both have
  // to be dropped.
  engine.on.set("/experimental/session", (_, response) =>
    sendJson(response, [session(b.path), ...own, session(at("disk"))]),
  );
  const list = async (query: string) =>
    (await server.request(`/workspace/a/opencode/session${query}`)).json();
  // The limit of 1 applies after the filter. Applied by the engine, it would have left only the
  // foreign first entry.
  expect([await list(""), await list("?search=x&limit=1")]).toEqual([own, own.slice(0, 1)]);
  // The client's limit is replaced, since own conversations may come late in the list of all
  // folders.
  expect(`${engine.requests[1]?.query}`).toBe("search=x&limit=1000000&archived=true");
  expect(engine.requests[1]?.headers["x-opencode-directory"]).toBe(at(scene.folder));
  await server.stop();
});

test("without a moved conversation, the list of all folders is asked for once", async () => {
  const engine = await FakeEngine.start();
  const server = await startProxyServer(engine);
  const [a] = server.config.workspaces;
  if (!a) throw new Error("missing workspace");
  const [path, namedPath] = [join(server.folder, "project"), join(server.folder, "link")];
  await mkdir(path);
  await symlink(path, namedPath);
  server.config.workspaces = [{ ...a, path, namedPath }];
  // The project's place may be that of another clone.
  const project = { worktree: "/elsewhere" };
  engine.on.set("/experimental/session", (_, response) =>
    sendJson(response, [{ id: "own", directory: path, project }]),
  );
  // A search proves nothing about conversations it leaves out. The plain list then shows that none
  // has a former path, so only the third request names the folder.
  for (const query of ["?search=x", "", ""]) {
    const answer = await server.request(`/workspace/a/opencode/session${query}`);
    expect(await answer.json()).toEqual([{ id: "own", directory: path }]);
  }
  expect(engine.requests.map(({ query }) => query.get("directory"))).toEqual([null, null, path]);
  await server.stop();
});
