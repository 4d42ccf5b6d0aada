/*
 * Requests a workspace's session list through a proxy server, with a fake engine behind it and
 * real folders and links on disk. One test gives the engine a session noted under a project's
 * former path and expects it in the list. The other has a session in a second workspace, whose
 * drive hangs, and limits the time that the list may take.
 */
import { mkdir, symlink } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { HAS_DRIVES, plugIn } from "../../../../tests/support/drive.ts";
import { FakeEngine, sendJson, startProxyServer } from "./proxy.fixture.ts";

/** `place` is how the engine has noted the former folder: from the top of its repository, else from the root. */
test.each([
  {
    what: "whose home is a link",
    folders: ["disk/project"],
    links: { home: "var", "var/project": "../disk/project" },
    opened: "home/project",
    former: "var/project",
  },
  {
    what: "that is a part of a repository",
    folders: ["disk/.git", "disk/part"],
    links: { repository: "disk" },
    opened: "repository/part",
    former: "repository/part",
    place: "part",
  },
])("a project $what keeps its conversations in the list when it is moved", async (scene) => {
  const engine = await FakeEngine.start();
  const server = await startProxyServer(engine);
  const at = (name: string) => join(server.folder, name);
  for (const folder of scene.folders) await mkdir(at(folder), { recursive: true });
  // Targets count from the link's own folder: "../disk/project" in "var" leads to "disk/project".
  // "home" may point to "var" before that exists.
  for (const [link, target] of Object.entries(scene.links)) {
    await mkdir(dirname(at(link)), { recursive: true });
    await symlink(target, at(link));
  }
  const [a, ...others] = server.config.workspaces;
  const path = at(scene.folders.at(-1) ?? "");
  // `path` has to be the real folder, as a found session is kept only if its folder resolves to
  // exactly this.
  if (a) server.config.workspaces = [{ ...a, path, namedPath: at(scene.opened) }, ...others];
  const noted = [{ id: "old", directory: at(scene.former) }];
  // Following "home/project" gives "home/project", then "var/project"; only the query for the
  // second, without its leading slash, gets the session.
  engine.on.set("/session", ({ query }, response) =>
    sendJson(response, query.get("path") === (scene.place ?? at(scene.former).slice(1)) ? noted : []),
  );
  const listed = await server.request("/workspace/a/opencode/session");
  expect(await listed.json()).toEqual(noted);
  await server.stop();
});

test.runIf(HAS_DRIVES)("the list doesn't wait for another workspace's drive", async () => {
  const engine = await FakeEngine.start();
  const server = await startProxyServer(engine);
  const path = join(server.folder, "drive/clone");
  const drive = await plugIn(join(server.folder, "drive"), "clone/");
  const [a, b] = server.config.workspaces.map((one) => ({ ...one, namedPath: join(server.folder, "link") }));
  if (a && b) server.config.workspaces = [a, { ...b, path }];
  await mkdir(join(server.folder, "a/.git"));
  // This folder is served as workspace b, so the session is dropped before its real path is looked
  // up, which would touch the hanging drive.
  engine.on.set("/session", (_, response) => sendJson(response, [{ id: "other", directory: path }]));
  await drive.hang();
  const begin = performance.now();
  await server.request("/workspace/a/opencode/session");
  expect(performance.now() - begin).toBeLessThan(10_000);
  await drive.unplug();
  await server.stop();
});
