/*
 * Checks the synchronisation of skills from the development cloud to real files, with a `register`
 * callback that plays the engine and notes the folders it is told. The callbacks look at `entry`
 * and `engineRuns` at each call, so a test changes the account or stops the engine by assigning to
 * them. The tests then compare three things that must agree: the returned state, the files below
 * `folder`, and the last folder told to the engine. Two tests make a second synchroniser on the
 * same `root`, for a slow cloud and for another engine.
 */
import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { type DevCloud, startCloud } from "../../../../../tests/support/cloud.ts";
import { testHome } from "../../../platform/store/store.fixture.ts";
import { cloudEntry } from "../cloud.fixture.ts";
import { cloudNativeSkillScopeKey, createCloudNativeSkillSync } from "./native-skills.ts";

const NOTES = "skill://release-notes/SKILL.md";
let cloud: DevCloud;
let root: string;
/** The folder of the only engine. */
let folder: string;
let entry: ReturnType<typeof cloudEntry> | null;
/** The folders that the engine was told, and whether the engine still runs. */
let folders: (string | null)[];
let engineRuns: boolean;
let skills: ReturnType<typeof createCloudNativeSkillSync>;

beforeEach(async () => {
  cloud = await startCloud();
  root = join(testHome().folder, "cloud-skills");
  folder = join(root, "engine");
  entry = cloudEntry(cloud.origin);
  folders = [];
  engineRuns = true;
  skills = createCloudNativeSkillSync({
    root,
    readCloudConfig: async () => entry,
    register: async (directory) => {
      if (!engineRuns) throw new Error("No engine");
      folders.push(directory);
    },
  });
  // Sets the engine's folder. Before the first reset, a synchroniser would write to a folder
  // called "none", and the paths below would not match.
  await skills.reset("engine");
  folders = [];
});

/**
 * Asks whether the folder itself is gone; an empty folder still counts as present.
 */
const isGone = () =>
  readdir(folder).then(
    () => false,
    () => true,
  );
/**
 * Masks out the file type, so that a mode of 0o100600 is compared as 0o600.
 */
const modeOf = async (path: string) => (await stat(path)).mode & 0o777;

it("keeps the files as the cloud has the skills, and tells the engine once", async () => {
  const first = await skills.sync();
  const scope = join(folder, cloudNativeSkillScopeKey(entry) ?? "");
  expect(first).toMatchObject({
    root: scope,
    skills: [{ id: expect.stringMatching(/^tidewell-cloud-[0-9a-f]{16}$/) }, {}],
  });
  for (const { location, content } of first.skills) {
    await expect(readFile(location, "utf8")).resolves.toBe(content);
    await expect(Promise.all([modeOf(location), modeOf(join(location, ".."))])).resolves.toEqual([
      0o600, 0o700,
    ]);
  }
  const notes = first.skills.find(({ uri }) => uri === NOTES);
  const before = await stat(notes?.location ?? "");
  await skills.sync();
  // A changed skill is published by renaming a new file into place, so an equal inode number shows
  // that an unchanged one was not written again.
  expect((await stat(notes?.location ?? "")).ino).toBe(before.ino);

  cloud.control("set", {
    skills: { [NOTES]: { text: "changed" }, "skill://customer-briefing/SKILL.md": null },
  });
  // The list is always the cloud's present one, but a text may be half a minute old.
  await expect(skills.sync()).resolves.toMatchObject({ skills: [{ id: notes?.id }] });
  // Moves the date only. Timers and `performance.now()` stay real, so requests and the time limit
  // for reading work as usual.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 30_000 });
  onTestFinished(() => void vi.useRealTimers());
  await expect(skills.sync()).resolves.toMatchObject({ skills: [{ id: notes?.id, content: "changed" }] });
  await expect(readFile(notes?.location ?? "", "utf8")).resolves.toBe("changed");
  await expect(readdir(folder)).resolves.toHaveLength(1);
  await expect(readdir(scope)).resolves.toEqual([notes?.id]);
  // One entry after four calls of `sync`, as the engine is told only when the folder differs from
  // the one last registered.
  expect(folders).toEqual([scope]);
});

it("does not keep a prompt waiting for a slow cloud; what comes later is there for the next one", async () => {
  // The promise runs its callback at once, so `answer` is the real release function before the
  // first request is made.
  let answer = () => {};
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  const readCloudConfig = async () => entry;
  const slow = createCloudNativeSkillSync({
    ...{ root, readCloudConfig, register: async () => {} },
    async fetcher(input, init) {
      if (String(init?.body).includes("skill://new")) await answered;
      return fetch(input, init);
    },
  });
  await slow.sync();
  const added = { name: "new", type: "skill-md", description: "", text: "new" };
  cloud.control("set", { skills: { "skill://new/SKILL.md": added } });
  cloud.control("forget");
  // The third skill isn't included, as its text never arrives.
  expect((await slow.sync()).skills).toHaveLength(2);
  // Session, notice and list were read, but no text, as all were read just before.
  expect(cloud.calls).toHaveLength(3);
  answer();
  // The held read outlives the call that gave up on it. Polling is needed because the text arrives
  // some time after the release.
  await expect.poll(async () => (await slow.sync()).skills).toHaveLength(3);
});

// The broken connection carries no code of its own, so it is reported as a failed session. The
// sizes lie just above the limits: one byte over 1 MiB, and 201 skills where 200 are allowed. The
// last index names an address without a text.
it.each([
  ["cloud_skill_session_failed", { rpc: "initialize", status: 401 }],
  ["cloud_skill_session_failed", { rpc: "resources/read", reset: true }],
  ["cloud_skill_index_unavailable", { rpc: "resources/read", status: 503 }],
  ["cloud_skill_index_malformed", indexAnswer("no json")],
  [
    "cloud_skill_index_malformed",
    indexAnswer('{"skills":[{"name":"a","type":"skill-md","url":"https://x"}]}'),
  ],
  ["cloud_skill_index_too_large", indexAnswer(" ".repeat(1024 * 1024 + 1))],
  ["cloud_skill_index_too_large", indexAnswer(indexOf(201))],
  ["cloud_skill_body_unavailable", indexAnswer(indexOf(1))],
])("leaves no skill when the cloud fails with %s", async (code, failure) => {
  // Puts files and a registration in place first, so that the failure has something to remove.
  await skills.sync();
  cloud.control("fail", { path: "/mcp/agent", ...failure });
  await expect(skills.sync()).rejects.toMatchObject({ code });
  expect([folders.at(-1), skills.current(), await isGone()]).toEqual([
    null,
    { root: null, skills: [] },
    true,
  ]);
});

it("takes the skills away with the account, before the next turn", async () => {
  await skills.sync();
  await skills.reconcileScope();
  // Nothing new was told, as the same endpoint and credential give the same scope.
  expect(folders).toHaveLength(1);
  entry = cloudEntry(cloud.origin, "tw_mcp_at_member_2");
  await skills.reconcileScope();
  expect([folders.at(-1), await isGone()]).toEqual([null, true]);
  entry = null;
  cloud.control("forget");
  await expect(skills.sync()).resolves.toEqual({ root: null, skills: [] });
  // Without an account the attempt ends before the cloud is asked.
  expect(cloud.calls).toEqual([]);
});

it("never shows skills of an account that signs out while they are read", async () => {
  const before = skills.generation();
  cloud.control("hold", { path: "/mcp/agent", rpc: "resources/read" });
  const reading = skills.sync();
  // The third call is the held read of the list, so the attempt is now under way with the old
  // account.
  await expect.poll(() => cloud.calls).toHaveLength(3);
  entry = null;
  // Not awaited yet: its clean-up queues behind the running `sync`, which itself waits for the
  // release below.
  const signedOut = skills.reconcileScope();
  // The release must come after this increase, as the attempt finds out that it is stale by
  // comparing generations.
  await expect.poll(() => skills.generation()).toBe(before + 1);
  cloud.control("release");
  await signedOut;
  // The stale attempt is dropped, and the next one finds no account and returns the empty state.
  await expect(reading).resolves.toEqual({ root: null, skills: [] });
  expect(folders).toEqual([]);
});

it("removes the files also when the engine can't be told", async () => {
  await skills.sync();
  engineRuns = false;
  cloud.control("fail", { path: "/mcp/agent", status: 401 });
  // Telling the engine fails during the clean-up, so that error replaces the one from the cloud.
  // The files go nevertheless.
  await expect(skills.sync()).rejects.toThrow("No engine");
  await expect(isGone()).resolves.toBe(true);
  // The next engine begins without skills, and gets them again.
  engineRuns = true;
  await skills.reset("next");
  await skills.sync();
  // One entry for each engine's folder. The reset adds none, as it forgets the registration before
  // it clears.
  expect(folders).toHaveLength(2);
});

it("leaves the skills alone that another server's engine reads", async () => {
  const { skills: known } = await skills.sync();
  const readCloudConfig = async () => entry;
  // Both share `root`, but each clears only the subfolder named by its own engine id.
  const other = createCloudNativeSkillSync({ root, readCloudConfig, register: async () => {} });
  await other.reset("other");
  await other.sync();
  cloud.control("fail", { path: "/mcp/agent", status: 503 });
  await expect(other.sync()).rejects.toMatchObject({ code: "cloud_skill_session_failed" });
  for (const { location, content } of known) {
    await expect(readFile(location, "utf8")).resolves.toBe(content);
  }
});

it("names an account without telling anything of it", () => {
  const key = cloudNativeSkillScopeKey(entry);
  expect(key).toMatch(/^[0-9a-f]{16}$/);
  expect(cloudNativeSkillScopeKey(cloudEntry(cloud.origin, "other"))).not.toBe(key);
  // No entry, a disabled one, and one with a blank credential.
  const unusable = [null, { ...entry, enabled: false }, { ...entry, headers: { authorization: " " } }];
  expect(unusable.map(cloudNativeSkillScopeKey)).toEqual([null, null, null]);
});

function indexOf(count: number): string {
  // The addresses differ, as repeated ones would be merged and count as one skill.
  const urls = Array.from({ length: count }, (_, number) => `skill://none-${number}`);
  return JSON.stringify({ skills: urls.map((url) => ({ name: "a", type: "skill-md", url })) });
}

function indexAnswer(text: string) {
  // The address must equal the one that was asked for, or the text would be ignored and the index
  // reported as unavailable.
  const result = { contents: [{ uri: "skill://index.json", text }] };
  return { rpc: "resources/read", status: 200, body: { jsonrpc: "2.0", id: "$id", result } };
}
