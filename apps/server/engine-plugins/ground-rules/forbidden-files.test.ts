import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { refuseForbiddenFile } from "./forbidden-files.ts";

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
    },
    edit: { "private/*": "deny" },
  };
  const site = join(home, "site");
  const part = join(site, "part");
  await Promise.all(
    [join(home, "opencode"), part, join(home, "vault")].map((one) => mkdir(one, { recursive: true })),
  );
  await symlink(join(home, "vault"), join(home, "keys"));
  await symlink(join(home, "vault/id"), join(part, "notes.md"));
  await writeFile(join(home, "vault/id"), "");
  await writeFile(join(home, "opencode/opencode.json"), JSON.stringify({ permission }));
  vi.stubEnv("XDG_CONFIG_HOME", home);
  vi.stubEnv("HOME", home);
  onTestFinished(() => void vi.unstubAllEnvs());

  const patch = (name: string) => ({
    patchText: `*** Begin Patch\n*** Update File: a\n*** Move to: ${name}\n`,
  });
  for (const worktree of ["/", site, part]) {
    const refused = async (tool: string, args: object) =>
      refuseForbiddenFile(tool, { ...args }, { directory: part, worktree }).then(
        () => false,
        ({ message }) => message.startsWith("The user has forbidden"),
      );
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
