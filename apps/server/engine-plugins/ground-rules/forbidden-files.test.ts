/*
 * Writes real settings into temporary folders and asks `refuseForbiddenFile` whether a tool may
 * touch a file. `useSettings` has to run before the first such call, as it points the environment
 * at the temporary home, where the person's own settings are then found. `banOn` turns a refusal
 * into the pattern of the rule behind it, and `isRefused` reduces that to yes or no. The first and
 * the last test repeat their calls with other tops of the repository, since a pattern can count
 * from the top as well as from the opened folder.
 */
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { workspaceConversationFilesDir } from "@tidewell/paths";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import type { EngineFolder } from "./folder-settings.ts";
import { refuseForbiddenFile } from "./forbidden-files.ts";

async function useSettings(home: string, settings: object): Promise<void> {
  await mkdir(join(home, "opencode/agent"), { recursive: true });
  await writeFile(join(home, "opencode/opencode.json"), JSON.stringify(settings));
  vi.stubEnv("XDG_CONFIG_HOME", home);
  vi.stubEnv("XDG_DATA_HOME", "");
  vi.stubEnv("HOME", home);
  // Takes the variables back even if the test fails, as later tests in this process would
  // otherwise look into this home.
  onTestFinished(() => void vi.unstubAllEnvs());
}

/** Returns the pattern of the rule that the refusal names. */
function banOn(
  tool: string,
  args: object,
  folder: EngineFolder,
  agent = "build",
): Promise<string | undefined> {
  const read = async () => [{ info: { agent } }];
  // An error with other words gives undefined too, so a pattern is returned only where a rule was
  // the reason.
  return refuseForbiddenFile(tool, { ...args }, { ...folder, read }, "ses_1").then(
    () => undefined,
    ({ message }) => /^The user has forbidden this file by the rule "(.*)": /.exec(message)?.[1],
  );
}

async function isRefused(...call: Parameters<typeof banOn>): Promise<boolean> {
  return (await banOn(...call)) !== undefined;
}

test("a ban holds however it names the file, in a plain folder, in a repository and in a part of one", async () => {
  const home = await temporaryFolder();
  const permission = {
    read: {
      "private/*": "deny",
      "private/open/*": "allow",
      "part/docs/*": "deny",
      "docs/*": "allow",
      "~/keys/*": "deny",
      [`${home}/site/*.pem`]: "deny",
      // As "tmp/", which doesn't mean the system's folder.
      [`${home.split("/")[1]}/`]: "deny",
    },
    edit: { "private/*": "deny" },
  };
  const site = join(home, "site");
  const part = join(site, "part");
  await Promise.all([part, join(home, "vault")].map((one) => mkdir(one, { recursive: true })));
  await symlink(join(home, "vault"), join(home, "keys"));
  await symlink(join(home, "vault/id"), join(part, "notes.md"));
  await writeFile(join(home, "vault/id"), "");
  await useSettings(home, { permission });

  // Only the target of the move differs between the two patches below, so the refusal must come
  // from it.
  const patch = (name: string) => ({
    patchText: `*** Begin Patch\n*** Update File: a\n*** Move to: ${name}\n`,
  });
  // The opened folder stays `site/part`, while the top moves from the root to `site` and then to
  // the opened folder itself.
  for (const worktree of ["/", site, part]) {
    const refused = (tool: string, args: object) => isRefused(tool, args, { directory: part, worktree });
    const read = (filePath: string) => refused("read", { filePath });
    const names = ["private/a", "private/open/a", "a", "../a.pem", "~/keys/id", "notes.md"];
    const outcomes = names.map((name) => read(name.replace("~", home)));
    expect([worktree, await Promise.all(outcomes)]).toEqual([
      worktree,
      [true, false, false, true, true, true],
    ]);
    // What is allowed in the opened folder lifts no ban that counts from the repository's top.
    expect(await read("docs/a")).toBe(worktree === site);
    expect(await refused("write", { filePath: "private/open/a" })).toBe(true);
    expect(await refused("apply_patch", patch("private/a"))).toBe(true);
    expect(await refused("apply_patch", patch("b"))).toBe(false);
  }
});

test("a ban ends where the person's later rules, or those for one agent, allow the file", async () => {
  const home = await temporaryFolder();
  const free = { "private/*": "allow" };
  // Later patterns win within a tool's rules: `"*": "ask"` after the ban lets `private/a` be
  // written, and `vault/open` is free although `vault` covers what lies in it.
  await useSettings(home, {
    permission: {
      "*": "allow",
      read: {
        ...{ "private/*": "deny", "part/private/*": "allow", "Büro/*": "deny", "~/.*": "deny" },
        ...{ vault: "deny", "vault/open": "allow" },
      },
      edit: { "private/*": "deny", "*": "ask" },
    },
    agent: { keeper: { permission: { read: free } } },
  });
  await writeFile(join(home, "opencode/agent/filed.md"), "---\npermission:\n  read: allow\n---\n");
  const refused = (tool: string, filePath: string, agent?: string, directory = home) =>
    isRefused(tool, { filePath }, { directory, worktree: home }, agent);
  const read = (agent: string) => refused("read", "private/a", agent);
  expect(await Promise.all(["build", "keeper", "filed"].map(read))).toEqual([true, false, false]);
  expect(await refused("write", "private/a")).toBe(false);
  expect([await refused("read", "vault/a"), await refused("read", "vault/open/a")]).toEqual([true, false]);
  // Seen from `part`, the file is `private/a` and banned, but from the top it is `part/private/a`,
  // which the later rule allows. For `other`, no such rule fits.
  expect(await refused("read", "private/a", "build", join(home, "part"))).toBe(false);
  expect(await refused("read", "private/a", "build", join(home, "other"))).toBe(true);
  // Attached files and long answers of tools are kept in hidden folders.
  const hidden = [
    join(home, ".tidewell/a"),
    join(workspaceConversationFilesDir(home), "1/copy/a"),
    join(home, ".local/share/opencode/tool-output/tool_1"),
  ];
  // `~/.*` fits the last of these as well, yet the agent must be able to read it.
  expect(await Promise.all(hidden.map((file) => refused("read", file)))).toEqual([true, false, false]);
  // A Mac writes such letters in another form.
  expect(await refused("read", "Büro/a".normalize("NFD"))).toBe(true);
});

const OWN = "opencode/opencode.json";
const OF_PART = "site/part/opencode.json";

test.each([
  [OWN, "private/*", { "site/part/private/a": true, "site/private/a": true, "site/part/b/private/a": false }],
  [OWN, "~/keys/*", { "keys/a": true, "site/part/keys/a": false }],
  [OWN, "*test*", { "site/part/latest/a": true, "site/part/a": false }],
  [OF_PART, "private/*", { "site/part/private/a": true, "site/private/a": true, "site/b/private/a": false }],
  ["site/part/.opencode/opencode.jsonc", "private/*", { "site/part/private/a": true }],
  [
    "site/opencode.json",
    "part/private/*",
    { "site/part/private/a": true, "site/part/part/private/a": false },
  ],
  ["site/opencode.json", "private/*", { "site/private/a": true, "site/part/private/a": false }],
  ["site/opencode.json", "*site*", { "site/part/website/a": true, "site/part/a": false }],
  // As people write them for other programs.
  [OWN, "~/keys", { "keys/a": true, keys: true, "keys-old/a": false }],
  [OWN, "private/", { "site/part/private/a/b": true, "site/part/privateer/a": false }],
  [OWN, "*.js", { "site/part/a.js": true, "site/part/chart.js/a.md": false }],
  [OWN, "**/site", { "site/part/site/a": true, "site/part/a": false }],
  [OWN, "**/private/", { "site/part/private/a": true, "site/part/b/private/a": true }],
  [OF_PART, "**/private/**", { "site/part/private/a": true, "site/part/b/private/a": true }],
  [OF_PART, "**/private", { "site/part/private/a": true, "site/part/unprivate/a": false }],
  ["site/opencode.json", "**/*.pem", { "site/a.pem": true, "site/part/a.pem": true, "site/pem": false }],
  [
    "site/opencode.json",
    "part/**/a",
    { "site/part/a": true, "site/part/b/c/a": true, "site/part/ba": false },
  ],
])(
  "a ban in %s on %s counts from that folder or the opened one, and from the top",
  async (file, pattern, expected) => {
    const home = await temporaryFolder();
    // Sets the environment and makes the folder for `OWN`, whose empty settings a row may then
    // replace.
    await useSettings(home, {});
    const directory = join(home, "site/part");
    // With `/` as the worktree, only this `.git` shows that `site` is a top.
    await Promise.all(
      [".git", "part/.opencode"].map((one) => mkdir(join(home, "site", one), { recursive: true })),
    );
    await writeFile(
      join(home, file),
      JSON.stringify({ permission: { "*": "allow", read: { [pattern]: "deny" } } }),
    );
    // A choice for the opened folder lifts no ban.
    await writeFile(join(directory, "opencode.jsonc"), '{ "permission": "allow" }');
    // Of a repository that belongs to another user, the engine doesn't know the top.
    for (const worktree of [join(home, "site"), "/"]) {
      const bans = Object.keys(expected).map((name) =>
        banOn("read", { filePath: join(home, name) }, { directory, worktree }),
      );
      // A refusal by another rule than the row's own would count as none here.
      const found = (await Promise.all(bans)).map((ban) => ban === pattern);
      expect([worktree, found]).toEqual([worktree, Object.values(expected)]);
    }
  },
);
