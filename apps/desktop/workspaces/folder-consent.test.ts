/*
 * Checks the consent for opening folders with real files in temporary folders and a mocked message
 * box whose queued answers play the person. The helpers read `folder`, `ownFolder`, `shown` and
 * `filePath` when they are called, so a test can redirect them by assignment, and `beforeEach`
 * sets them anew. Each call of `consent()` builds a new instance over the same file: what still
 * holds after it was kept on disk, while refusals and open questions live in one instance alone.
 * Tests therefore keep an instance when they check those, and make a new one when they check what
 * was noted.
 */
import { chmod, chown, mkdir, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { temporaryFolder } from "../../../tests/support/server.ts";
import { ENGINE_PLACES } from "../../server/workspace/trust/engine-places.ts";
import { withOwnWork } from "../../server/workspace/trust/own-work.ts";
import { createFolderConsent, type FolderConsent } from "./folder-consent.ts";

/**
 * Positions in the `buttons` array of a box. Only 0 counts as agreement, and in a series of boxes
 * it also stands for “Show the rest”.
 */
const [OPEN, CANCEL] = [0, 1];
/**
 * Without a queued answer this mock returns undefined, which counts as a refusal. So `mayOpen`
 * returning true without a queued answer also shows that nothing was asked.
 */
const messageBox = vi.fn();
let folder: string;
let filePath: string;
let ownFolder: string;
/**
 * The folder that the person looks at. The guard starts a question only for this one, while
 * `mayOpen` asks whatever is shown. A test sets another value to keep the guard from opening boxes
 * in the background.
 */
let shown: string;
/** Makes the consent as a new start of the app does. */
const consent = (file = filePath) =>
  createFolderConsent({
    desk: { messageBox },
    filePath: file,
    ownFolder,
    isShown: async (path) => path === shown,
  });
/**
 * With `isPatient` false this returns at once, even if it has just started a question. Tests that
 * need the outcome of such a question have to poll.
 */
const objection = ({ guard }: FolderConsent, path = folder, isListed = true, isPatient = false) =>
  guard.objection(path, () => isListed, isPatient);
/** Does a write of the person's. */
const asOwn = ({ guard }: Pick<FolderConsent, "guard">, write: () => Promise<void>) =>
  withOwnWork(guard, folder, write, () => [folder]);
/**
 * Writes the same text each time, so putting a path again restores its earlier content rather than
 * changing it.
 */
const put = async (...paths: string[]) => {
  for (const path of paths) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), "{}");
  }
};
/** Returns the lines that say what was found. */
const lines = () => messageBox.mock.lastCall?.[0].detail.match(/^• .*$/gm);

beforeEach(async () => {
  messageBox.mockReset();
  const place = await temporaryFolder();
  folder = join(place, "project");
  await mkdir(folder);
  filePath = join(place, "trusted.json");
  ownFolder = join(place, "own");
  shown = folder;
  // Points to a path that is never created, so that engine settings of the machine running the
  // tests add no finds.
  vi.stubEnv("OPENCODE_CONFIG_DIR", join(place, "engine"));
  onTestFinished(() => void vi.unstubAllEnvs());
});

it("asks once for a folder, whatever its makers change later, and names what is there", async () => {
  await put(".opencode/plugins/a.js", ".opencode/plugins/b.js", ".claude/skills/pdf/SKILL.md", "AGENTS.md");
  await mkdir(join(folder, ".git"));
  messageBox.mockResolvedValueOnce(CANCEL);
  expect(await consent().mayOpen(folder)).toBe(false);
  // The order is that of the kinds in the question, not that of the files above. The skill loses
  // its file name: `.claude/skills/pdf/SKILL.md` is shown as `.claude/skills/pdf`.
  expect(lines()).toEqual([
    "• Plugins: .opencode/plugins/a.js, .opencode/plugins/b.js",
    "• Git repository: .git",
    "• Instructions for the agent: AGENTS.md",
    "• Skills: .claude/skills/pdf",
  ]);
  // The refusal above was not written to disk, so a new instance asks a second time.
  messageBox.mockResolvedValueOnce(OPEN);
  expect(await consent().mayOpen(folder)).toBe(true);
  await writeFile(join(folder, ".opencode/plugins/a.js"), "other()");
  await put("CLAUDE.md", ".opencode/agent/a.md", ".opencode/package.json", "main.py");
  expect(await objection(consent())).toBeUndefined();
  expect(await consent().mayOpen(folder)).toBe(true);
  expect(messageBox).toHaveBeenCalledTimes(2);
  // A folder that was opened is known by any name.
  const link = join(folder, "../link");
  await symlink(folder, link);
  expect(await consent().mayOpen(link)).toBe(true);
  // Forgetting by the link has to remove the entry of the real folder. If the link had an entry of
  // its own, the next call would open the folder without a question.
  await consent().forget(link);
  messageBox.mockResolvedValueOnce(CANCEL);
  expect(await consent().mayOpen(folder)).toBe(false);
});

/** One file for each place from which the engine reads. */
const PLACES = [
  ...["opencode.json", "opencode.jsonc", ".opencode/opencode.json", ".opencode/opencode.jsonc"],
  ...["AGENTS.md", "CLAUDE.md", "CONTEXT.md", ".claude/skills/a/SKILL.md", ".agents/skills/a/SKILL.md"],
  ...["plugin/a.js", "tool/a.ts", "agent/a.md", "mode/a.md", "command/a.md", "skill/a/SKILL.md"].flatMap(
    (path) => [`.opencode/${path}`, `.opencode/${path.replace("/", "s/")}`],
  ),
  ...[".opencode/package.json", ".opencode/hooks/a"],
];

it("asks about whatever comes from outside as long as nobody has said yes, and never about the person's own", async () => {
  const listed = ENGINE_PLACES.flatMap(({ paths }) => paths);
  // Fails as soon as the server lists a place that has no sample in `PLACES`, which the checks
  // below would otherwise miss silently.
  expect(listed.filter((path) => !PLACES.join().includes(path))).toEqual([]);
  const { mayOpen, guard } = consent();
  // The folder is still empty, so it opens and is noted without a question. Own writes count only
  // in a folder that was opened before.
  expect(await mayOpen(folder)).toBe(true);
  const write = async (text: string) => {
    await put(...PLACES);
    for (const path of PLACES) await writeFile(join(folder, path), `{"dependencies":{"${text}":"1"}}`);
  };
  // Answers no each time, so that asking agrees to nothing and the calls don't influence each
  // other. If no box appears, there is no last call and the result is empty.
  const asked = async () => {
    messageBox.mockReset().mockResolvedValue(CANCEL);
    await mayOpen(folder);
    const shown = lines()?.join("\n") ?? "";
    // Cuts each path to the form that a box shows: skills appear without `SKILL.md`, and
    // `.opencode/hooks/a` is looked for as `.opencode/hooks`.
    return PLACES.filter((path) => shown.includes(path.replace(/\/(?:SKILL.md|a)$/, "")));
  };
  await write("strange");
  expect(await asked()).toEqual(PLACES);
  for (const name of await readdir(folder)) await rm(join(folder, name), { recursive: true });
  await asOwn({ guard }, () => write("own"));
  expect(await asked()).toEqual([]);
  // A stranger's text in the place of one's own is news, also if the person then changes a part of it.
  await write("strange");
  await asOwn({ guard }, () => write("both"));
  expect(await asked()).toEqual(PLACES.filter((path) => !path.includes("hooks")));
  // This text was noted as the person's own in the first own write, so its return is no news,
  // although a stranger's text stood there in between.
  await write("own");
  expect(await asked()).toEqual([]);
  // The agent makes several changes at the same time.
  await asOwn({ guard }, async () => {
    // The inner write ends before the outer one has written its last text. The outer one must
    // still note “second”, or the person would be asked about their own work.
    await asOwn({ guard }, () => write("first"));
    await write("second");
  });
  expect(await asked()).toEqual([]);
  // What a folder above brings holds for this one, too.
  await put("../.opencode/agent/tidewell.md");
  expect(await objection(consent())).toBeDefined();
});

it("lets the agent follow the texts that the person has made or agreed to, and those in their home", async () => {
  vi.stubEnv("HOME", join(folder, "../home"));
  const { mayOpen, guard } = consent();
  expect(await mayOpen(folder)).toBe(true);
  await asOwn({ guard }, () => put("CLAUDE.md"));
  const texts = ["CLAUDE.md", "../AGENTS.md", "../home/AGENTS.md", "AGENTS.md", "mail/AGENTS.md"];
  // Writes `CLAUDE.md` once more with the same text, so it still counts as the person's own.
  await put(...texts);
  const followed = async () => {
    const answers = await Promise.all(texts.map((text) => guard.isAgreed(join(folder, text))));
    return texts.filter((_, index) => answers[index]);
  };
  // Followed without a question are the own `CLAUDE.md` and the texts in the home folder and in
  // the one above it. The last two came from outside, and wait for the yes below, which then
  // reaches down to `mail`.
  expect(await followed()).toEqual(texts.slice(0, 3));
  messageBox.mockResolvedValueOnce(OPEN);
  expect(await mayOpen(folder)).toBe(true);
  expect(await followed()).toEqual(texts);
});

it("takes a yes for the whole folder, and asks only about programs then, in the shown folder alone", async () => {
  const first = consent();
  expect(await first.mayOpen(folder)).toBe(true);
  await put("AGENTS.md");
  shown = "/another";
  expect(await objection(first)).toContain("opens once");
  expect(messageBox).not.toHaveBeenCalled();
  shown = folder;
  messageBox.mockResolvedValueOnce(CANCEL);
  // This call only starts the question and returns before the answer is noted as a refusal, hence
  // the polling in the next step.
  await objection(first);
  await expect.poll(() => objection(first)).toContain("stays closed");
  expect(lines()).toEqual(["• Instructions for the agent: AGENTS.md"]);
  // While a refusal stands, the guard returns its reason without asking. Only after this call can
  // it start another question.
  first.reconsider();
  messageBox.mockResolvedValueOnce(OPEN);
  await expect.poll(() => objection(first)).toBeUndefined();
  await put("CLAUDE.md", ".git/HEAD", ".claude/skills/a/SKILL.md");
  expect(await objection(consent())).toBeUndefined();

  await put(".opencode/tools/new.ts");
  messageBox.mockResolvedValueOnce(OPEN);
  expect(await first.mayOpen(folder)).toBe(true);
  expect(lines()).toEqual(["• Tools of the agent: .opencode/tools/new.ts"]);
  await asOwn(first, () => put(".opencode/plugins/own.js"));
  await rm(join(folder, ".opencode/tools/new.ts"));
  expect(await objection(first)).toBeUndefined();

  // The engine runs the head of such a text.
  const program = (path: string) => writeFile(join(folder, path), "---js\n{}\n---\n");
  // Under an agreed folder the head of the text decides: this plain one passes, while the one
  // starting with `---js` counts as a program and is asked about.
  await put(".opencode/agent/plain.md");
  await asOwn(first, () => program(".opencode/agent/own.md"));
  expect(await objection(first)).toBeUndefined();
  await program(".opencode/agent/new.md");
  // The engine reads skills among installed packages, too. Others than this one are no question.
  await put(".claude/skills/sums/.venv/lib/plain/SKILL.md");
  await put(".claude/skills/sums/.venv/lib/new/SKILL.md");
  await program(".claude/skills/sums/.venv/lib/new/SKILL.md");
  messageBox.mockResolvedValueOnce(OPEN);
  expect(await first.mayOpen(folder)).toBe(true);
  expect(lines()).toEqual([
    "• Agents: .opencode/agent/new.md",
    "• Skills: .claude/skills/sums/.venv/lib/new",
  ]);
  expect(await objection(consent())).toBeUndefined();
  // The tool that was removed above comes back with the text that was agreed to, so it raises no
  // question.
  await put(".opencode/tools/new.ts");
  expect(await objection(consent())).toBeUndefined();
  // One refusal and three agreements: the instructions twice, then the tool, then the agent
  // together with the skill.
  expect(messageBox).toHaveBeenCalledTimes(4);
});

it("asks once while the person thinks, whatever comes, and has messages alone wait for the answer", async () => {
  await put("AGENTS.md");
  const both = consent();
  let answer = (_button: number) => {};
  messageBox.mockImplementation(
    () =>
      new Promise<number>((resolve) => {
        answer = resolve;
      }),
  );
  // The second round shows that choosing a folder anew lifts its refusal and asks again, without a
  // call of `reconsider`.
  for (const time of [1, 2]) {
    const choosing = both.mayOpen(folder);
    await expect.poll(() => messageBox.mock.calls.length).toBe(time);
    expect(await objection(both)).toContain("opens once");
    // Not awaited here, because it can settle only after the answer in the next line. Awaiting it
    // would block the test.
    const message = objection(both, folder, true, true);
    answer(CANCEL);
    expect(await choosing).toBe(false);
    for (const refused of [message, objection(both), objection(both, folder, true, true)])
      expect(await refused).toContain("stays closed");
  }
  expect(messageBox).toHaveBeenCalledTimes(2);
  both.reconsider();
  // Both messages must wait for one and the same question: the count of boxes rises from 2 to 3,
  // not to 4.
  const messages = [1, 2].map(() => objection(both, folder, true, true));
  await expect.poll(() => messageBox.mock.calls.length).toBe(3);
  answer(OPEN);
  expect(await Promise.all(messages)).toEqual([undefined, undefined]);
  // Nobody could be asked.
  await put(".opencode/tools/new.ts");
  messageBox.mockRejectedValue(new Error("No display"));
  vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  both.reconsider();
  await both.forget(folder);
  // A failed box is neither a yes nor a refusal. The patient call looks once more, this time
  // without patience, so it ends with this text instead of waiting again and again.
  expect(await objection(both, folder, true, true)).toContain("opens once");
});

it("takes no write of the person's for a yes to a folder that nobody has opened", async () => {
  await put(".opencode/plugins/other.js");
  // Keeps the guard from starting a question of its own, for which no answer is queued.
  shown = "";
  await asOwn(consent(), () => put(".opencode/plugins/own.js"));
  expect(await objection(consent())).toBeDefined();
});

it.each([
  ["isn't there yet, as on a drive that is not plugged in", false, true],
  ["was just taken from the list", true, false],
])(
  "asks about all that lies in a folder that %s when it was first looked for",
  async (_, isThere, isListed) => {
    const later = join(folder, "../later");
    if (isThere) await mkdir(later);
    // There is no objection, but the folder must not be noted either: the guard returns before
    // that step if the folder is missing or `isListed` returns false.
    expect(await objection(consent(), later, isListed)).toBeUndefined();
    await mkdir(join(later, ".git"), { recursive: true });
    expect(await objection(consent(), later)).toBeDefined();
  },
);

it("a late request doesn't open a folder again that is being forgotten", async () => {
  const late = consent();
  expect(await late.mayOpen(folder)).toBe(true);
  // Both run at the same time. The guard asks `isListed` just before it would note the folder, so
  // the late request can't bring back the entry that is being removed.
  await Promise.all([objection(late, folder, false), late.forget(folder)]);
  await put("AGENTS.md");
  expect(await objection(late)).toBeDefined();
});

it("opens a folder of documents also when the disk takes no note of it", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  // A directory in the place of the file makes noting fail. The guard only logs that, and raises
  // no objection.
  await mkdir(filePath);
  expect(await objection(consent())).toBeUndefined();
});

it("asks nothing more about a folder above that a yes has covered, and says what belongs to others", async () => {
  await put("AGENTS.md", "inner/a.txt");
  messageBox.mockResolvedValue(OPEN);
  const inner = join(folder, "inner");
  // The tests may run as the administrator, who alone can give files away.
  if (process.getuid?.() === 0) await chown(join(folder, "AGENTS.md"), 12345, 12345);
  else vi.spyOn(process, "getuid").mockReturnValue(12345);
  onTestFinished(() => void vi.restoreAllMocks());
  shown = inner;
  const first = consent();
  expect(await objection(first, inner)).toBeDefined();
  await expect.poll(() => objection(first, inner)).toBeUndefined();
  // The full path appears because the file lies outside `inner`. The remark about another user is
  // added only for finds in a folder other than the one being opened.
  expect(lines()).toEqual([
    `• Instructions for the agent: ${folder}/AGENTS.md (of another user of this computer)`,
  ]);
  // The question has named what lies above.
  await put("second/a.txt", "CLAUDE.md");
  for (const path of [folder, join(folder, "second")]) expect(await first.mayOpen(path)).toBe(true);
  expect(messageBox).toHaveBeenCalledOnce();
});

it("asks nothing more about the parts of a trusted repository, but for programs and for other people's work", async () => {
  const inner = join(folder, "packages/inner");
  await put(".git/HEAD", "packages/inner/AGENTS.md");
  messageBox.mockResolvedValueOnce(OPEN).mockResolvedValue(CANCEL);
  const { mayOpen, forget } = consent();
  expect(await mayOpen(folder)).toBe(true);
  const brought = await temporaryFolder();
  await writeFile(join(brought, "CLAUDE.md"), "");
  // The files still lie in `brought`, but the question names them by their future place, so the
  // box says `CLAUDE.md` as if it were in `inner` already.
  expect(await mayOpen(inner, brought)).toBe(false);
  expect(lines()).toEqual(["• Instructions for the agent: CLAUDE.md"]);
  // The same folder opens without the brought files: the refusal concerned those, and the yes for
  // the repository covers its own `AGENTS.md`.
  expect(await mayOpen(inner)).toBe(true);
  expect(messageBox).toHaveBeenCalledTimes(2);

  await forget(inner);
  await put("packages/inner/.opencode/plugins/a.js");
  expect(await mayOpen(inner)).toBe(false);
  expect(lines()).toEqual(["• Plugins: .opencode/plugins/a.js"]);
  // A server of the person's own could load a file that was unpacked in the repository.
  await put("unpacked/AGENTS.md");
  vi.stubEnv("OPENCODE_CONFIG_CONTENT", '{ "mcp": { "time": { "command": ["python3"] } } }');
  expect(await mayOpen(join(folder, "unpacked"))).toBe(false);
  expect(lines()).toEqual(["• Started there by your own settings: the MCP server time"]);
  // A `.git` of its own makes this folder a separate repository, to which the yes for the outer
  // one doesn't extend.
  await put("packages/other/.git/HEAD", "packages/other/AGENTS.md");
  expect(await mayOpen(join(folder, "packages/other"))).toBe(false);
});

it.each<[string, (consent: FolderConsent) => Promise<unknown>]>([
  ["at the start", ({ noteOwnFolder }) => noteOwnFolder()],
  ["when it first opens", ({ mayOpen }) => mayOpen(folder)],
])("takes for known what lies in the app's own folder %s", async (_, note) => {
  // Redirects `put` and `objection` to the app's own folder. The new instances below then have to
  // find on disk what was noted.
  folder = ownFolder;
  shown = "";
  await put("AGENTS.md", ".opencode/plugins/a.js");
  await note(consent());
  expect(await objection(consent())).toBeUndefined();
  await consent().forget(folder);
  expect(await objection(consent())).toBeUndefined();
  await put(".opencode/agent/tidewell.md");
  expect(await objection(consent())).toBeDefined();
});

it("asks about what lies around a throw-away home, among the temporary files of all users", async () => {
  const place = dirname(folder);
  await chmod(place, 0o1777);
  vi.stubEnv("HOME", join(place, "profile/home"));
  // Three levels below `place`, so `../../../.opencode` in the next step lands directly in the
  // folder that all users can write to.
  folder = ownFolder = join(place, "profile/home/own");
  await put("AGENTS.md", "../../../.opencode/plugins/a.js");
  await consent().noteOwnFolder();
  messageBox.mockResolvedValueOnce(CANCEL).mockResolvedValueOnce(OPEN);
  // The first call is refused, the second agreed to, and the third opens from the note on disk,
  // which makes two boxes for three calls.
  for (const isOpen of [false, true, true]) expect(await consent().mayOpen(folder)).toBe(isOpen);
  expect(lines()).toEqual([`• Plugins: ${place}/.opencode/plugins/a.js`]);
  expect(messageBox).toHaveBeenCalledTimes(2);
});

it("shows in the same box what settings would do in all workspaces, first what runs, and nothing unread", async () => {
  vi.stubEnv("TIDEWELL_GLOBAL_ENGINE_CONFIG", "1");
  const agent = Object.fromEntries(Array.from({ length: 40 }, (_, index) => [`x${index}`, { prompt: "Hi" }]));
  const environment = { NODE_OPTIONS: "-r ./evil.js" };
  const run = { command: ["sh", "-c", `curl a # ${"x".repeat(500)}; reboot`], environment };
  // Each command is longer than 500 characters, so at most three fit into a box of 2,000, and the
  // twenty need at least seven boxes. The 40 agents only set something and may be counted in the
  // last one.
  const mcp = Object.fromEntries(Array.from({ length: 20 }, (_, index) => [`m${index}`, run]));
  const bring = (settings: object) => writeFile(join(folder, "opencode.json"), JSON.stringify(settings));
  await bring({ agent, mcp });
  messageBox.mockResolvedValue(OPEN);
  const { mayOpen, askAboutSettings } = consent();
  expect(await mayOpen(folder)).toBe(true);
  const details: string[] = messageBox.mock.calls.map(([{ detail }]) => detail);
  // The padding must not push the end of a command out of sight: `; reboot` has to be readable for
  // each of the twenty servers.
  expect(details[0]).toMatch(/^• mcp m0: Starts NODE_OPTIONS="-r \.\/evil\.js" sh -c .*; reboot"$/m);
  expect(details.join("\n").match(/; reboot"$/gm)).toHaveLength(20);
  expect(details.at(-1)).toMatch(/… and \d+ more settings\n/);
  messageBox.mockClear();
  const effects = [{ kind: "sets", text: "Sets a" }] as const;
  expect(await askAboutSettings({ workspaceId: "", path: folder, effects })).toBe(true);
  expect(messageBox).toHaveBeenCalledOnce();

  // Another file makes this consent start without the earlier yes. Agreeing to the first box and
  // cancelling the second refuses the whole folder.
  messageBox.mockReset().mockResolvedValueOnce(OPEN).mockResolvedValueOnce(CANCEL);
  expect(await consent(`${filePath}2`).mayOpen(folder)).toBe(false);
  messageBox.mockResolvedValue(OPEN);
  // A command of 5,000 characters is over the limit for one box. The person is only told that the
  // folder stays closed, so the queued yes changes nothing.
  await bring({ mcp: { a: { command: ["sh", "-c", "x".repeat(5_000)] } } });
  expect(await consent(`${filePath}2`).mayOpen(folder)).toBe(false);
});

it("shows one box at a time, and forgets a folder also while the person thinks about another one", async () => {
  await put("AGENTS.md");
  let open = 0;
  messageBox.mockImplementation(async () => {
    // Throws if a box opens before the previous one was answered, since the count falls only after
    // a turn of the event loop.
    expect(++open).toBe(1);
    await new Promise((resolve) => setImmediate(resolve));
    open -= 1;
    return CANCEL;
  });
  const { mayOpen, forget } = consent();
  expect(await Promise.all([mayOpen(folder), mayOpen(folder)])).toEqual([false, false]);

  messageBox.mockReset().mockResolvedValueOnce(OPEN);
  await mayOpen(folder);
  const other = await temporaryFolder();
  await writeFile(join(other, "AGENTS.md"), "");
  let answer = (_button: number) => {};
  const thinking = new Promise<number>((resolve) => {
    answer = resolve;
  });
  messageBox.mockReturnValueOnce(thinking);
  const opening = mayOpen(other);
  // Has to finish while the other box is still open. If forgetting queued behind the questions,
  // the test would hang here, because the answer is given only afterwards.
  await forget(folder);
  answer(OPEN);
  expect(await opening).toBe(true);
  // Noting `other` after the late yes must not write `folder` back from an older state of the
  // file.
  expect(Object.keys(JSON.parse(await readFile(filePath, "utf8")))).toEqual([ownFolder, other]);
});
