/*
 * Exercises skills on real folders: reading and writing front matter, listing, saving and
 * deleting. Each test gets a fresh tree with a workspace two levels inside a repository, so that
 * folders of the workspace, of the repository above it and outside both can be told apart. Tests
 * plant SKILL.md files there, call the functions and compare the paths returned with what is on
 * disk.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { homedir, tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { buildFrontmatter, changeFrontmatter, parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { processorTime } from "../../../../tests/support/processor-time.ts";
import {
  buildSkillContent,
  deleteSkill,
  listSkills,
  renderSkillContentForResponse,
  upsertSkill,
} from "./skills.ts";

let outer: string;
let repository: string;
let root: string;

beforeEach(() => {
  // The temporary folder may itself be reached through a link. Its real path is taken so that the
  // paths expected below equal those returned.
  outer = realpathSync(mkdtempSync(join(tmpdir(), "skills-")));
  repository = join(outer, "repository");
  root = join(repository, "packages", "app");
  // An empty ".git" folder is enough to mark where the repository begins.
  mkdirSync(join(repository, ".git"), { recursive: true });
  mkdirSync(root, { recursive: true });
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(outer, { recursive: true, force: true });
  rmSync(join(homedir(), ".claude"), { recursive: true, force: true });
});

/**
 * The default text has no name, so the skill goes by its folder's name. The folder is returned for
 * use in links and expectations.
 */
function addSkill(folder: string, text = "---\ndescription: about it\n---\nBody\n"): string {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "SKILL.md"), text);
  return folder;
}

describe("front matter", () => {
  // Front matter counts only from the very start, after an optional byte order mark: a blank line
  // before it makes everything body. A closing "---" may have text behind it, which stays in the
  // body. Values such as "Notes: new" or "{x: y", which strict YAML would refuse, are read as
  // plain text.
  test.each([
    ["---\na: 1\n---\nBody", { a: 1 }, "Body"],
    ["---\r\na: 1\r\nb: x\r\n---\r\nBody", { a: 1, b: "x" }, "Body"],
    ["---\na: 1\n--- same line", { a: 1 }, " same line"],
    ["---\n\n---", {}, ""],
    ["---\n---\nBody\n---\n", {}, "---\n---\nBody\n---\n"],
    ["\n---\na: 1\n---\n", {}, "\n---\na: 1\n---\n"],
    ["---\n- a list\n---\nBody", {}, "Body"],
    ["---\nnever closed", {}, "---\nnever closed"],
    ["\uFEFF---\na: 1\n---\nBody", { a: 1 }, "Body"],
    ["---\r\na: Notes: new  \r\nb: {x: y\nc: [1]\n---\n", { a: "Notes: new", b: "{x: y", c: [1] }, ""],
  ])("of %j", (text, data, body) => {
    expect(parseFrontmatter(text)).toEqual({ data, body });
  });

  test.each([
    ["32,000 keys", Array.from({ length: 32_000 }, (_, index) => `key${index}: 1`).join("\n")],
    ["a repeated key", "a: 1\na: 2"],
  ])("with %s fails, and at once", async (_name, yaml) => {
    // The expectation sits inside the measured function, so the limit covers the failure too.
    const parse = () => expect(() => parseFrontmatter(`---\n${yaml}\n---\n`)).toThrow();
    expect(await processorTime(parse)).toBeLessThan(1_000);
  });

  // The result is the front matter block alone, without the body. A change to undefined removes a
  // key. If nothing differs, the block comes back untouched, even with an unquoted "x: y"; once
  // something does, it is written anew with that value quoted, while comments and line endings
  // stay.
  test.each([
    [
      "---\r\na: 1\r\nb: [1] # note\r\n---\r\nBody",
      { a: "x: y", b: [1] },
      '---\r\na: "x: y"\r\nb: [ 1 ] # note\r\n---\r\n',
    ],
    ["---\na: x: y\nb:   2\n---\nBody", { a: "x: y", c: undefined }, "---\na: x: y\nb:   2\n---\n"],
    ["---\na: x: y\nb: 2\n---\nBody", { b: undefined, c: "3" }, '---\na: "x: y"\nc: "3"\n---\n'],
    ["Body", { a: undefined }, ""],
    ["Body", { a: 1 }, "---\na: 1\n---\n"],
  ])("of %j, changed by %j", (text, changes, block) => {
    expect(changeFrontmatter(text, changes)).toBe(block);
  });

  test("that was written reads back the same", () => {
    // Each value could be misread when written plainly: a text long enough to be folded, "---"
    // within a text or as all of it, the word "true" as a string, and null beside an empty string.
    const mapping = {
      description: `x: y # z ${"word ".repeat(60)}`,
      when: "first\n---\nsecond\n\n",
      trigger: "---",
      yes: "true",
      nested: { list: [1, null, ""] },
    };
    const text = buildFrontmatter(mapping);
    expect(parseFrontmatter(`${text}Body`)).toEqual({ data: mapping, body: "Body" });
  });
});

test("skills are listed once, from the nearest folder up to the repository's root", async () => {
  const nearest = addSkill(join(root, ".opencode/skills/one"));
  // Has the same name as the one before, in the same root. The one in ".opencode" wins, so this
  // one must not be listed.
  addSkill(join(root, ".claude/skills/one"));
  const domain = addSkill(join(root, ".claude/skills/bundle/two"));
  const top = addSkill(join(repository, ".opencode/skills/three"));
  // Lies above the folder with ".git", where the search has to stop.
  addSkill(join(outer, ".opencode/skills/above"));
  // This and the next two are left out: a name that isn't in kebab case, a name that differs from
  // its folder's, and a missing description.
  addSkill(join(root, ".opencode/skills/Not_Kebab"));
  addSkill(join(root, ".opencode/skills/renamed"), "---\nname: other\ndescription: d\n---\n");
  addSkill(join(root, ".opencode/skills/undescribed"), "# Only a body\n");
  const ofOthers = addSkill(join(root, ".agents/skills/four"));
  const linked = join(root, ".opencode/skill/linked");
  // Works without `recursive` only because the first skill has already created ".opencode".
  mkdirSync(dirname(linked));
  symlinkSync(addSkill(join(outer, "shared/linked")), linked, "junction");
  // A linked skill folder is listed, but a SKILL.md that is itself a link to a file outside is
  // not, though its text has a description.
  writeFileSync(join(outer, "key"), "---\ndescription: secret\n---\n");
  mkdirSync(join(root, ".opencode/skills/key"));
  symlinkSync(join(outer, "key"), join(root, ".opencode/skills/key/SKILL.md"));
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // The project already has a "one", so with the global skills included only "mine" is added.
  addSkill(join(homedir(), ".claude/skills/one"));
  const own = addSkill(join(homedir(), ".claude/skills/mine"));

  const paths = async (includeGlobal: boolean) =>
    (await listSkills(root, includeGlobal)).map(({ path, scope }) => [scope, dirname(path)]);
  // The order is part of the check: within the workspace ".opencode" comes before ".claude" and
  // ".agents", and the repository's root follows last.
  const project = [nearest, linked, domain, ofOthers, top].map((path) => ["project", path]);
  expect(await paths(false)).toEqual(project);
  expect(await paths(true)).toEqual([...project, ["global", own]]);
});

// "trigger" goes before "when", and both go before the body. In the body the heading may have any
// case and another level; the first list item below it counts, so "  2. On **Mondays**" loses its
// number but keeps its asterisks. The next heading ends the section, which leaves undefined in the
// last row.
test.each([
  ["trigger: ' when asked '\nwhen: never", "", "when asked"],
  ["when: later", "## When to use\nnot this", "later"],
  ["x: 1", "intro\n# Other\n- no\n### WHEN to use\r\n\r\n  2. On **Mondays**\r\n- more", "On **Mondays**"],
  ["x: 1", "## When to use\n## Next\nno", undefined],
])("the trigger comes from %j, else from the body", async (lines, body, trigger) => {
  addSkill(join(root, ".opencode/skills/one"), `---\ndescription: d\n${lines}\n---\n${body}`);
  expect((await listSkills(root, false))[0]?.trigger).toBe(trigger);
});

test("a skill whose front matter does not parse is listed with its error", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  addSkill(join(root, ".opencode/skills/good"));
  // Text after a closed list is an error here, not plain text.
  const text = "---\nname: bad\ndescription: [a] b\n---\nBody\n";
  addSkill(join(root, ".opencode/skills/bad"), text);
  const items = await listSkills(root, false);
  expect(items.map(({ name }) => name).sort()).toEqual(["bad", "good"]);
  const bad = items.find(({ name }) => name === "bad");
  expect(bad?.description).toMatch(/^ERROR: Invalid skill frontmatter: \S.*$/);
  // One warning for the broken skill, none for the good one.
  expect(warn).toHaveBeenCalledTimes(1);
  const shown = bad && renderSkillContentForResponse(bad, text);
  expect(shown).toMatch(/^ERROR: This skill has invalid YAML frontmatter/);
  expect(shown?.endsWith(`\n\nOriginal SKILL.md:\n\n${text}`)).toBe(true);
});

describe("a skill file", () => {
  test("keeps its front matter's order, other keys and description", () => {
    const content = "---\nlicense: MIT\ndescription: old\n---\n\nBody";
    // The description in the content wins over the one passed along. The name is trimmed and,
    // being absent, goes to the end of the block; the blank line before the body is dropped and a
    // final line break added.
    expect(buildSkillContent({ name: " one ", content, description: "new" })).toEqual({
      name: "one",
      content: "---\nlicense: MIT\ndescription: old\nname: one\n---\nBody\n",
    });
  });

  test("gets front matter when it has none", () => {
    // An empty block doesn't count as front matter. It stays as part of the body, below the new
    // block.
    const { content } = buildSkillContent({ name: "one", content: "---\n\n---\nBody\n", description: "d" });
    expect(content).toBe("---\nname: one\ndescription: d\n---\n---\n\n---\nBody\n");
  });

  // A bad name or empty content gives 400, a name that contradicts the front matter included.
  // Front matter that can't be read, or has no description, gives 422.
  test.each([
    [
      { name: "../up", content: "x" },
      { status: 400, code: "invalid_skill_name" },
    ],
    [
      { name: "one", content: "" },
      { status: 400, code: "invalid_skill_content" },
    ],
    [
      { name: "one", content: "---\nname: two\n---\n" },
      { status: 400, code: "invalid_skill_name" },
    ],
    [
      { name: "one", content: "no description" },
      { status: 422, code: "invalid_description" },
    ],
    [
      { name: "one", content: "---\ndescription: [a] b\n---\n" },
      { status: 422, code: "invalid_front_matter" },
    ],
  ])("is refused: %j", async (payload, refusal) => {
    await expect(upsertSkill(root, payload)).rejects.toMatchObject(refusal);
    // The checks come before any folder is made, so a refusal leaves no trace.
    expect(existsSync(join(root, ".opencode"))).toBe(false);
  });

  test("never replaces a file that no list shows", async () => {
    // The name differs from the folder's, so no list shows this skill, yet saving "one" would land
    // on the same file.
    const path = join(
      addSkill(join(root, ".opencode/skills/one"), "---\nname: two\n---\nTheirs"),
      "SKILL.md",
    );
    const payload = { name: "one", content: "Body", description: "d" };
    await expect(upsertSkill(root, payload)).rejects.toMatchObject({ status: 409, code: "name_taken" });
    expect(readFileSync(path, "utf8")).toContain("Theirs");
  });

  test("is added, then updated", async () => {
    const path = join(root, ".opencode/skills/one/SKILL.md");
    const payload = { name: "one", content: "Body", description: "d" };
    expect(await upsertSkill(root, payload)).toEqual({ path, action: "added" });
    expect(await upsertSkill(root, { ...payload, content: "New" })).toEqual({ path, action: "updated" });
    expect(readFileSync(path, "utf8")).toContain("New");
  });
});

// Where a skill is saved depends on where its name is found. In a bundle inside the workspace the
// file is updated in place; one from the repository above is left alone, and the workspace gets
// its own, which is nearer and so wins.
test("a plugin's skill is changed where it lies, one of a folder above only for the workspace", async () => {
  const ofPlugin = addSkill(join(root, ".opencode/skills/bundle/one"));
  const above = addSkill(join(repository, ".claude/skills/two"));
  const own = join(root, ".opencode/skills/two/SKILL.md");
  const save = (name: string) => upsertSkill(root, { name, content: "Mine", description: "d" });
  expect(await save("one")).toEqual({ path: join(ofPlugin, "SKILL.md"), action: "updated" });
  expect(await save("two")).toEqual({ path: own, action: "added" });
  expect(readFileSync(join(above, "SKILL.md"), "utf8")).not.toContain("Mine");
});

describe("deleting", () => {
  test("finds the folder, asks about that one and removes it", async () => {
    const path = addSkill(join(repository, ".claude/skills/bundle/one"));
    // The expectation inside shows that the folder still exists while the question is asked.
    const confirm = vi.fn(async () => expect(existsSync(path)).toBe(true));
    expect(await deleteSkill(root, "one", { confirm })).toEqual({ path });
    expect(confirm).toHaveBeenCalledWith(path);
    expect(existsSync(path)).toBe(false);
    await expect(deleteSkill(root, "one", { confirm })).rejects.toMatchObject({ code: "skill_not_found" });
    // Still one call: a name that isn't found fails before anyone is asked.
    expect(confirm).toHaveBeenCalledTimes(1);
  });

  test("removes nothing when it is denied, or when another folder took the name meanwhile", async () => {
    const path = addSkill(join(repository, ".claude/skills/one"));
    const denied = new Error("denied");
    await expect(deleteSkill(root, "one", { confirm: () => Promise.reject(denied) })).rejects.toBe(denied);
    const nearer = join(root, ".opencode/skills/one");
    // Creates a nearer "one" while the question is open. The answer was given for the other
    // folder, so neither may be removed.
    const confirm = async () => void addSkill(nearer);
    await expect(deleteSkill(root, "one", { confirm })).rejects.toMatchObject({ code: "skill_not_found" });
    expect([existsSync(path), existsSync(nearer)]).toEqual([true, true]);
  });

  test("stays within the repository, or the workspace without one, and the authorized roots", async () => {
    rmSync(join(repository, ".git"), { recursive: true });
    const above = addSkill(join(repository, ".claude/skills/one"));
    const linked = addSkill(join(outer, "elsewhere/two"));
    mkdirSync(join(root, ".opencode"));
    // The whole skills folder is a link, so "two" seems to lie in the workspace while its files
    // are outside. Only the resolved path shows that.
    symlinkSync(dirname(linked), join(root, ".opencode/skills"), "junction");
    const confirm = vi.fn(async () => {});
    for (const name of ["one", "two"]) {
      const options = { authorizedRoots: [root, ""], confirm };
      // Both are refused with 403, not reported as missing.
      await expect(deleteSkill(root, name, options)).rejects.toMatchObject({ status: 403 });
    }
    expect(confirm).not.toHaveBeenCalled();
    expect([existsSync(above), existsSync(linked)]).toEqual([true, true]);
    // The same skill can be deleted once the folder above is among the authorized roots, even
    // without a ".git".
    await deleteSkill(root, "one", { authorizedRoots: [repository] });
    expect(existsSync(above)).toBe(false);
  });
});
