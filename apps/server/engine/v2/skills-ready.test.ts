/*
 * Checks that the wait ends as soon as the engine's catalog agrees with the skill files and the
 * organisation's skills, and that it throws if this doesn't happen. The tests write real files to
 * a temporary folder and pass scripted catalog answers in place of the engine. The number of reads
 * shows at which answer the wait ended. Pauses between reads run in real time, so each further
 * answer costs an interval.
 */
import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { buildTideWellV2Instructions } from "./instructions.ts";
import { nativeSkillBody, waitForTideWellV2Skills } from "./skills-ready.ts";

let folder: string;

beforeEach(async () => {
  // The system's temporary folder can lie behind a link, as on macOS, so it is resolved before
  // paths are built from it.
  folder = await realpath(await mkdtemp(join(tmpdir(), "engine-skills-")));
});

afterEach(() => rm(folder, { recursive: true, force: true }));

async function put(path: string, content: string): Promise<string> {
  const file = join(folder, path);
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, content);
  return file;
}

/** Returns the given catalogs in turn, then the last one each time, and counts the reads. */
function catalogs(...answers: Record<string, string>[]) {
  const reader = {
    reads: 0,
    read: async () => {
      // The index stops at the last answer: two answers are read as 0, 1, 1 and so on. Without any
      // answer the catalog is empty.
      const entries = answers[Math.min(reader.reads++, answers.length - 1)] ?? {};
      return { data: Object.entries(entries).map(([location, content]) => ({ location, content })) };
    },
  };
  return reader;
}

describe("waiting for the engine's skills", () => {
  it("takes the files that the engine takes", async () => {
    const named = await put(".opencode/skills/a/SKILL.md", "---\nname: Another\n---\nfirst\n");
    const nested = await put(".claude/skills/deep/er/SKILL.md", "second");
    const quick = await put(".opencode/skill/quick.md", "---\ndescription: Quick\n---\nthird");
    await put(".opencode/skills/a/notes.md", "no skill");
    await put(".opencode/skills/broken/SKILL.md", "---\nname: [\n---\nskipped");
    const plugin = join(folder, ".opencode/plugins/p/SKILL.md");
    // `notes.md` lies below the root under another name, so it is no skill and may be missing
    // here. `broken` has invalid front matter, so no text is expected for it. The plugin's file is
    // outside the skill roots and doesn't count as outdated. Texts are compared after trimming,
    // which makes "\nfirst\n" equal to "first".
    const catalog = catalogs({ [named]: "\nfirst\n", [nested]: "second", [quick]: "third", [plugin]: "x" });
    await waitForTideWellV2Skills(folder, catalog.read);
    expect(catalog.reads).toBe(1);
  });

  it.skipIf(process.platform === "win32")("passes over what is no file of a skill's size", async () => {
    await put(".opencode/skills/huge/SKILL.md", "x".repeat(1024 * 1024 + 1));
    // The scan lists the pipe because of its name, but an ordinary read of a pipe without a writer
    // would block. Neither entry yields a text, so the empty catalog matches at once.
    execFileSync("mkfifo", [join(folder, ".opencode/skills/SKILL.md")]);
    await waitForTideWellV2Skills(folder, catalogs({}).read);
  });

  it("waits for changed and deleted files", async () => {
    const kept = await put(".opencode/skills/kept/SKILL.md", "new");
    const gone = join(folder, ".opencode/skills/gone/SKILL.md");
    // The first answer fails on both entries and the second only on `gone`, whose file doesn't
    // exist on disk.
    const catalog = catalogs(
      { [kept]: "old", [gone]: "x" },
      { [kept]: "new", [gone]: "x" },
      { [kept]: "new" },
    );
    await waitForTideWellV2Skills(folder, catalog.read);
    expect(catalog.reads).toBe(3);
  });

  it("is not held up by a file that changes while it waits", async () => {
    const skill = await put(".opencode/skills/a/SKILL.md", "old");
    const catalog = catalogs({ [skill]: "new" });
    // The files are scanned before the catalog is read, so the first pass compares "old" with
    // "new". The second pass scans again and matches; with a single scan up front, the wait would
    // run to its limit.
    await waitForTideWellV2Skills(folder, async () => {
      await put(".opencode/skills/a/SKILL.md", "new");
      return catalog.read();
    });
    expect(catalog.reads).toBe(2);
  });

  it("waits for the organisation's skills, and until none is left when there are none", async () => {
    const root = join(folder, "cloud");
    const old = join(root, "old/s/SKILL.md");
    const location = join(root, "now/s/SKILL.md");
    const skills = [{ id: "s", uri: "", location, content: "---\nname: S\n---\ncurrent" }];
    // `old` lies under the cloud root but isn't among the skills, so it is outdated; the next
    // answer has the right path with the wrong text.
    const catalog = catalogs({ [old]: "x" }, { [location]: "previous" }, { [location]: "current" });
    await waitForTideWellV2Skills(folder, catalog.read, { root, state: { root, skills } });
    expect(catalog.reads).toBe(3);
    const emptied = catalogs({ [location]: "current" }, {});
    // The outer `root` still marks the folder whose entries must vanish, although the state lists
    // no skills.
    await waitForTideWellV2Skills(folder, emptied.read, { root, state: { root: null, skills: [] } });
    expect(emptied.reads).toBe(2);
  });

  it("gives up", async () => {
    // The text never appears, so this wait lasts the full five seconds. The bare list below has no
    // `data` and is refused at the first read.
    await put(".opencode/skills/a/SKILL.md", "never shown");
    await expect(waitForTideWellV2Skills(folder, catalogs({}).read)).rejects.toThrow(
      "Native skills did not reach the current workspace contents",
    );
    await expect(waitForTideWellV2Skills(folder, async () => [])).rejects.toThrow(
      "Native skill catalog is unavailable",
    );
  });
});

// A null description is refused because a default replaces only undefined, and the quoted "yes" is
// text, not a boolean. Unknown keys such as `other` are ignored.
it.each([
  ["plain", "plain"],
  ["---\nname: 3\n---\nx", undefined],
  ["---\ndescription: null\n---\nx", undefined],
  ['---\nslash: "yes"\n---\nx', undefined],
  ["---\nslash: true\nother: 1\n---\n\n x \n", "x"],
])("publishes of %j: %j", (content, body) => {
  expect(nativeSkillBody(content)).toBe(body);
});

it("claims no remote capability while Connect is not connected", () => {
  // The phrase must appear in one state and be absent in the other, so a fixed text can't satisfy
  // both checks.
  expect(buildTideWellV2Instructions(false).connect).toContain("not connected");
  expect(buildTideWellV2Instructions(true).connect).not.toContain("not connected");
});
