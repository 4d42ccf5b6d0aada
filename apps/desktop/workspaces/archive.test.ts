import { chmod, mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { buffer } from "node:stream/consumers";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { ZipFile } from "yazl";
import { TRUSTS_ALL } from "./folder-consent.fixture.ts";
import { createFolderConsent } from "./folder-consent.ts";
import { createWorkspaceStore } from "./index.ts";

let root: string;
let store: ReturnType<typeof createWorkspaceStore>;
beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "tidewell-archive-"));
  store = createWorkspaceStore(options());
});
afterEach(() => rm(root, { recursive: true, force: true }));

const options = () => ({
  app: { path: () => root },
  baseUrl: "https://cloud.example",
  requireSignin: false,
  consent: TRUSTS_ALL,
  env: {},
});

const SKILL = "---\nname: tides\ndescription: Reads tide tables.\n---\nLook them up.\n";
const COMMAND = "---\ndescription: Plan\nagent: build\n---\nPlan the day.\n";
const SHARED = {
  ".opencode/skills/tides/SKILL.md": SKILL,
  ".opencode/skills/tides/assets/map.png": Buffer.from([0x89, 0x50, 0x4e, 0x47, 0, 0xff, 0xfe]),
  ".opencode/skills/tides/sources.md": "The password is on the door: https://tides.example/a/long/address\n",
  ".opencode/commands/week/plan.md": COMMAND,
  ".opencode/commands/plan.md": COMMAND,
  ".opencode/agents/helper.md": "Help.",
  ".opencode/tools/sum.ts": "export const sum = 1;\n",
  ".opencode/agent/second.md": "The engine reads this folder too.",
  ".opencode/skills/draft/SKILL.md": "Not yet described",
  ".opencode/package.json": '{"dependencies":{"@opencode-ai/plugin":"1.0.0","left-pad":"1.3.0"}}',
};
/** The list that the engine writes by itself. */
const EMPTY_PACKAGES = { ".opencode/package.json": '{"dependencies":{"@opencode-ai/plugin":"1.0.0"}}' };
const SECRET = 'const apiKey = "sk-abcdefghijklmnopqrstuvwxyz123456";\n';
const PRIVATE = {
  ".opencode/tools/cloud.ts": SECRET,
  ".opencode/skills/tides/ask.js": SECRET,
  ".opencode/commands/deploy.md": 'curl -H "Authorization: Bearer 9f8a7b6c5d4e3f2a1b0c" https://a.example',
  ".opencode/agents/deployer.md": `${"Long. ".repeat(200_000)}\nAPI_TOKEN=9f8a7b6c5d4e3f2a1b0c`,
  "opencode.json": '{"permission":"allow"}',
  ".env": "SECRET=1",
  ".opencode/skills/tides/.git/config": "[core]\n\tfsmonitor = touch started\n",
};

async function writeAll(folder: string, files: Record<string, string | Buffer>) {
  for (const [name, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, name)), { recursive: true });
    await writeFile(join(folder, name), content);
  }
}

it("carries a workspace's shareable setup to another folder, and nothing private", async () => {
  const source = join(root, "source");
  await writeAll(source, { ...SHARED, ...PRIVATE });
  await symlink(join(source, ".env"), join(source, ".opencode/agents/linked.md"));
  await mkdir(join(root, "elsewhere"));
  await writeFile(join(root, "elsewhere/own.ts"), "");
  await symlink(join(root, "elsewhere"), join(source, ".opencode/plugins"));
  await chmod(join(source, ".opencode/tools/sum.ts"), 0o755);
  const { selectedId } = await store.createWorkspace({ folderPath: source, name: "Harbour" });
  const archivePath = join(root, "harbour.zip");
  const result = await store.exportConfig({ workspaceId: selectedId, outputPath: archivePath });
  expect(result).toEqual({
    outputPath: archivePath,
    files: expect.arrayContaining(Object.keys(SHARED)),
    excluded: [
      ".opencode/agents/deployer.md",
      ".opencode/commands/deploy.md",
      ".opencode/tools/cloud.ts",
      ".opencode/skills/tides/ask.js",
    ],
    unpacked: [".opencode/agents/linked.md", ".opencode/plugins"],
  });

  const targetDir = join(root, "target");
  await writeAll(targetDir, EMPTY_PACKAGES);
  const state = await store.importConfig({ archivePath, targetDir });
  expect(state.workspaces.find(({ id }) => id === state.selectedId)).toMatchObject({
    name: "Harbour",
    path: targetDir,
  });
  for (const [name, content] of Object.entries(SHARED)) {
    expect((await readFile(join(targetDir, name))).equals(Buffer.from(content))).toBe(true);
  }
  expect((await stat(join(targetDir, ".opencode/tools/sum.ts"))).mode & 0o777).toBe(0o755);
  expect(await readdir(targetDir)).toEqual([".opencode"]);
  expect(await readdir(join(targetDir, ".opencode/tools"))).toEqual(["sum.ts"]);
  expect(await store.readWorkspaceTidewellConfig(targetDir)).toMatchObject({ authorizedRoots: [targetDir] });

  // A second import finds only equal files, so it succeeds until somebody has changed one.
  await store.importConfig({ archivePath, targetDir });
  await writeAll(targetDir, { ".opencode/agents/helper.md": "Mine." });
  await expect(store.importConfig({ archivePath, targetDir })).rejects.toThrow("exists already");
  expect(await readFile(join(targetDir, ".opencode/agents/helper.md"), "utf8")).toBe("Mine.");

  const fresh = join(root, "fresh");
  await writeAll(fresh, EMPTY_PACKAGES);
  const { selectedId: workspaceId } = await store.createWorkspace({ folderPath: fresh });
  expect(await store.exportConfig({ workspaceId, outputPath: archivePath })).toMatchObject({ files: [] });
});

it("asks before an archive brings code into a folder that is trusted already", async () => {
  const targetDir = join(root, "target");
  const archivePath = join(root, "code.zip");
  await writeAll(targetDir, { ".opencode/tools/own.ts": "" });
  await writeArchive(
    archivePath,
    ".opencode/package.json",
    PLAIN,
    Buffer.from(SHARED[".opencode/package.json"]),
  );
  const messageBox = vi.fn(async () => 0);
  const consent = createFolderConsent({
    ownFolder: "/nowhere",
    desk: { messageBox },
    filePath: join(root, "trusted.json"),
    isShown: async () => true,
  });
  const careful = createWorkspaceStore({ ...options(), consent });
  await careful.createWorkspace({ folderPath: targetDir });
  messageBox.mockResolvedValueOnce(1);
  await expect(careful.importConfig({ archivePath, targetDir })).rejects.toThrow("was not opened");
  expect(messageBox).toHaveBeenLastCalledWith(
    expect.objectContaining({
      detail: expect.stringMatching(/^• Tools of the agent: \.opencode\/tools\/good\.ts$/m),
    }),
  );
  expect(await readdir(join(targetDir, ".opencode/tools"))).toEqual(["own.ts"]);
  await careful.importConfig({ archivePath, targetDir });
  expect(messageBox).toHaveBeenCalledTimes(3);
});

const PLAIN = 0o100644;
const GOOD = ".opencode/tools/good.ts";

it.each([
  ["climbs out", ".opencode/tools/../../../out.ts", PLAIN, "invalid relative path"],
  ["is absolute", "/tmp/tidewell-out.ts", PLAIN, "absolute path"],
  ["has backslashes", ".opencode\\tools\\..\\..\\out.ts", PLAIN, "invalid characters"],
  ["is a link", ".opencode/tools/link.ts", 0o120777, "link or special file"],
  ["is a pipe", ".opencode/tools/pipe", 0o010644, "link or special file"],
  ["configures the engine", "opencode.json", PLAIN, "no part of a workspace's setup"],
  ["runs outside the agent", ".git/hooks/post-checkout", PLAIN, "no part of a workspace's setup"],
  ["starts programs for whoever looks at a repository", ".opencode/skills/x/.git/config", PLAIN, "no part"],
  ["goes through a link of the folder", ".opencode/plugins/out.ts", PLAIN, "escapes"],
])("writes nothing of an archive with an entry that %s", async (_fault, name, mode, message) => {
  const archivePath = join(root, "hostile.zip");
  await writeArchive(archivePath, name, mode);
  const targetDir = join(root, "target");
  await mkdir(join(targetDir, ".opencode"), { recursive: true });
  await mkdir(join(root, "outside"));
  await symlink(join(root, "outside"), join(targetDir, ".opencode/plugins"));
  await expect(store.importConfig({ archivePath, targetDir })).rejects.toThrow(message);
  expect(await readdir(join(targetDir, ".opencode"))).toEqual(["plugins"]);
  expect(await readdir(join(root, "outside"))).toEqual([]);
  expect((await store.readWorkspaceState()).workspaces).toEqual([]);
});

it("refuses a small archive that grows beyond all bounds", async () => {
  const archivePath = join(root, "bomb.zip");
  await writeArchive(archivePath, ".opencode/tools/zeros", PLAIN, Buffer.alloc(65 * 1024 * 1024));
  const targetDir = join(root, "target");
  await expect(store.importConfig({ archivePath, targetDir })).rejects.toThrow("more than");
});

async function writeArchive(path: string, name: string, mode: number, content = Buffer.from("x")) {
  const zip = new ZipFile();
  // The writer refuses bad names, so write a harmless one of the same length and replace it afterwards.
  const harmless = "n".repeat(name.length);
  zip.addBuffer(Buffer.from('{"version":1}'), "manifest.json");
  zip.addBuffer(Buffer.from("good"), GOOD);
  zip.addBuffer(content, harmless, { mode });
  zip.end();
  const bytes = (await buffer(zip.outputStream)).toString("latin1").replaceAll(harmless, name);
  await writeFile(path, bytes, "latin1");
}
