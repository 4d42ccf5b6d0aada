// Tests that a folder with several names counts as one folder.
import { existsSync } from "node:fs";
import { lchown, mkdir, rename, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { cloudEntry } from "../apps/server/organisation/cloud/cloud.fixture.ts";
import { attachCopy } from "./support/attach.ts";
import { startCloud } from "./support/cloud.ts";
import { type RunningProgram, startProgram } from "./support/program.ts";
import { startTestServer, type TestServer, temporaryFolder } from "./support/server.ts";

/**
 * Keys are paths relative to root. The ".." takes off the file name, so "first/in/a.txt" first
 * makes first/in. Folders that exist already are no error, and an empty text still gives a file,
 * which is a way to get a folder.
 */
async function put(root: string, files: Record<string, string>): Promise<void> {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(join(root, path, ".."), { recursive: true });
    await writeFile(join(root, path), text);
  }
}

test("what the agent sends and makes belongs to the workspace in which it works, also behind a link or inside another", async () => {
  const cloud = await startCloud();
  const home = await temporaryFolder();
  // The same file name stands in two workspaces with texts of different length, 7 and 8
  // characters, so a size tells which file was read. The folder first/in has no report.txt of its
  // own.
  await put(home, {
    "first/report.txt": "private",
    "disk/linked/report.txt": "harmless",
    "first/in/a.txt": "",
  });
  await symlink(join(home, "disk/linked"), join(home, "linked"));
  const folders = ["first", "linked", "first/in"].map((name) => join(home, name));
  // Each folder becomes a pair of arguments. The ids are taken apart below in this same order.
  const program = await startProgram({
    home,
    args: folders.flatMap((folder) => ["--workspace", folder]),
    env: {
      TIDEWELL_APPROVAL_MODE: "auto",
      TIDEWELL_OPENAI_IMAGE_API_BASE: `${cloud.origin}/openai`,
      OPENAI_API_KEY: "sk-test-1234567890",
    },
  });
  const [first, linked, inner] = program.ids;
  await program.call("POST", `/workspace/${first}/mcp/tidewell-cloud/reconcile`, {
    body: { config: cloudEntry(cloud.origin) },
  });
  const listed = (await program.call("GET", "/workspaces")).body.items;
  // A workspace keeps the path it was given, here that of the link, while its engine directory is
  // the real folder behind it.
  expect(listed.map(({ path }: { path: string }) => path)).toEqual(folders);
  const directory = listed[1].opencode.directory;
  expect(directory).toBe(join(home, "disk/linked"));

  // No workspace id is sent, only a folder, so the server itself has to work out which workspace
  // the call belongs to.
  const act = async (extensionId: string, action: string, args: object, folder: string) =>
    program.call("POST", "/experimental/extensions/call", {
      body: { extensionId, action, args, context: { directory: folder } },
    });
  const upload = (folder: string) =>
    act("tidewell-cloud-uploads", "drive_upload_file", { path: "report.txt" }, folder);
  // The size is 8, the length of "harmless"; the file in the first workspace would give 7.
  expect((await upload(directory)).body).toMatchObject({ size: "harmless".length });
  // Only the workspace around this one has such a file.
  expect(await upload(join(home, "first/in"))).toMatchObject({
    status: 404,
    body: { code: "file_not_found" },
  });

  const draw = async (folder: string) =>
    (await act("openai-image-generation", "image_generate", { prompt: "a cat" }, folder)).body.result
      .workspaceId;
  // The folder sent is the real one, which differs from the path the workspace was given, and must
  // still lead to the linked workspace.
  expect(await draw(directory)).toBe(linked);
  // This folder lies in two workspaces, first and first/in, and the inner one has to win.
  expect(await draw(join(home, "first/in"))).toBe(inner);
});

test("a project that was moved, with a link left in its place, keeps its conversations and their files", async () => {
  const home = await temporaryFolder();
  await put(home, { "project/a.txt": "", "disk/b.txt": "" });
  // Both starts name the same path, although a real folder stands there the first time and a link
  // the second.
  const start = () => startProgram({ home, args: ["--workspace", join(home, "project")] });
  const converse = async ({ call, ids }: RunningProgram) => {
    // The list is fetched anew on each call, so it can be polled while folders change on the disk.
    const sessions = `/workspace/${ids[0]}/opencode/session`;
    const { id } = (await call("POST", sessions, { body: {} })).body;
    return { id, list: async () => (await call("GET", sessions)).body.map((one: { id: string }) => one.id) };
  };
  const before = await start();
  const old = await converse(before);
  // The path of the copy is kept to check at the end that the file goes away with its
  // conversation.
  const { path, part } = await attachCopy(before, new File(["Tulips"], "plan.txt"));
  const session = `/workspace/${before.ids[0]}/opencode/session/${old.id}`;
  await before.call("POST", `${session}/message`, { body: { parts: [part] } });
  before.kill("SIGTERM");
  // The folder is moved only after the first program has ended, so the two never run at the same
  // time.
  await before.exit;
  await rename(join(home, "project"), join(home, "disk/project"));
  // A relative target counts from the folder that holds the link, so this leads to disk/project
  // inside home.
  await symlink("disk/project", join(home, "project"));
  const after = await start();
  const fresh = await converse(after);
  // The newer conversation comes first. The old one, begun before the move, must be listed beside
  // it.
  expect(await fresh.list()).toEqual([fresh.id, old.id]);
  // It comes back while the server runs.
  await rm(join(home, "project"));
  // Removing the link left the real folder alone, so the name is free for it again.
  await rename(join(home, "disk/project"), join(home, "project"));
  await expect.poll(fresh.list).toContain(old.id);
  // The address was built with the id from the first run, so it works only if the workspace has
  // the same id after the restart.
  await after.call("DELETE", session);
  expect(existsSync(path)).toBe(false);
});

// Only the administrator can make links of others.
test.runIf(process.getuid?.() === 0)("somebody else's link in a folder's place opens nothing", async () => {
  const home = await temporaryFolder();
  const folder = join(home, "shared/work");
  await put(home, { "private/notes.md": "SECRET", "shared/work/notes.md": "work" });
  // Both servers share one configuration file and one folder, so the second start meets the same
  // workspace.
  const start = () => startTestServer({ configPath: join(home, "server.json"), workspaces: [folder] });
  const read = async ({ call, id }: TestServer) =>
    (await call("GET", `/workspace/${id}/files/content?path=notes.md`)).body;
  const before = await start();
  expect(await read(before)).toMatchObject({ content: "work" });
  await rename(folder, join(home, "away"));
  await symlink(join(home, "private"), folder);
  // Here lchown changes the owner of the link itself, whereas chown would follow it and change the
  // private folder. The test runs as user 0, so 1234 is somebody else.
  await lchown(folder, 1234, 1234);
  const refusal = { code: "workspace_inaccessible", message: expect.stringContaining("another user") };
  // The running server is polled, as it may take a moment to answer with the refusal.
  await expect.poll(() => read(before)).toMatchObject(refusal);
  await before.stop();
  const after = await start();
  // After a restart the very first answer has to be the refusal, so nothing is polled.
  expect(await read(after)).toMatchObject(refusal);
  // This removes only the link, which frees the name for the real folder.
  await rm(folder);
  await rename(join(home, "away"), folder);
  await expect.poll(() => read(after)).toMatchObject({ content: "work" });
});

test("a link that is pointed elsewhere changes no workspace before the next start", async () => {
  const home = await temporaryFolder();
  await put(home, { "one/notes.md": "one", "two/notes.md": "two" });
  const link = join(home, "current");
  await symlink("one", link);
  // Each call starts a program of its own, while content sends a new request to that same program
  // every time.
  const read = async () => {
    const program = await startProgram({ home, args: ["--workspace", link] });
    const answer = () => program.call("GET", `/workspace/${program.ids[0]}/files/content?path=notes.md`);
    return { program, content: async () => (await answer()).body.content };
  };
  const before = await read();
  expect(await before.content()).toBe("one");
  await symlink("two", join(home, "new"));
  // Renaming replaces the old link in one step, so the path is never missing in between. Making a
  // link directly under a name that is taken would fail.
  await rename(join(home, "new"), link);
  // The running program must stay with the folder that the link led to at its start.
  expect(await before.content()).toBe("one");
  before.program.kill("SIGTERM");
  await before.program.exit;
  const after = await read();
  expect(await after.content()).toBe("two");
  // The id stays the same though the content is now that of another folder, as the path given at
  // the start hasn't changed.
  expect(after.program.ids).toEqual(before.program.ids);
});
