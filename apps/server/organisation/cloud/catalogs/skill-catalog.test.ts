/*
 * Checks how the remote skills are read and how they are written into the prompt. The reading
 * tests store entries in a fresh home, call the catalog against a local development cloud, and
 * count its "initialize" calls to tell a cached answer from a new session. Fake clocks make the
 * cached list old without waiting. The prompt tests need no cloud: they render hand-made skills
 * and look at single lines of the result.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { type DevCloud, startCloud } from "../../../../../tests/support/cloud.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { testHome } from "../../../platform/store/store.fixture.ts";
import { cloudEntry, storeCloudEntry } from "../cloud.fixture.ts";
import { readConnectCloudMcp, writeConnectCloudMcp } from "../entry/connect-state.ts";
import { removeTidewellCloudMcpDesiredConfig } from "../stored-entry.ts";
import {
  forgetSkillCatalogs,
  type RemoteSkill,
  readTideWellConnectSkillCatalog,
  renderTideWellConnectSkillInstruction,
} from "./skill-catalog.ts";

/**
 * Its id is the row under which the tests store an entry for one workspace alone.
 */
const workspace: WorkspaceInfo = {
  id: "w",
  name: "w",
  path: "/w",
  preset: "starter",
  workspaceType: "local",
};

describe("reading the catalog", () => {
  let cloud: DevCloud;
  let config: ServerConfig;
  // A null catalog becomes undefined here, while a working connection without skills gives an
  // empty list. The tests depend on this difference.
  const names = async () => (await readTideWellConnectSkillCatalog(config))?.map(({ name }) => name);
  const sessions = () => cloud.calls.filter(({ rpc }) => rpc === "initialize").length;

  // The cache belongs to the module, so without this a list from one test could answer the next.
  beforeEach(async () => {
    forgetSkillCatalogs();
    cloud = await startCloud();
    ({ config } = testHome({ workspaces: [workspace] }));
  });

  // The revoked entry is stored in two places, yet it is one connection. With the working one that
  // makes two sessions, although two reads run at the same time.
  it("takes the first stored connection that works, and asks each once", async () => {
    const revoked = cloudEntry(cloud.origin, "tw_mcp_at_old");
    await storeCloudEntry(config, revoked);
    await writeConnectCloudMcp(config, revoked);
    await storeCloudEntry(config, cloudEntry(cloud.origin), "w");
    const both = ["customer-briefing", "release-notes"];
    await expect(Promise.all([names(), names()])).resolves.toEqual([both, both]);
    expect(sessions()).toBe(2);
    // An entry that worked for one workspace now belongs to the whole server.
    await expect(readConnectCloudMcp(config)).resolves.toEqual(cloudEntry(cloud.origin));
    // The working connection is now left only where the first read has stored it for the whole
    // server.
    await storeCloudEntry(config, null, "w");
    await expect(names()).resolves.toEqual(both);
  });

  it("asks again after half a minute, also when the clock was set back", async () => {
    vi.useFakeTimers({ toFake: ["Date", "performance"] });
    onTestFinished(() => void vi.useRealTimers());
    await storeCloudEntry(config, cloudEntry(cloud.origin));
    await names();
    // This moves Date back by an hour, but not the monotonic clock. The list is therefore no older
    // than before, and no second session may begin.
    vi.setSystemTime(Date.now() - 3_600_000);
    await names();
    expect(sessions()).toBe(1);
    // Exactly the cache's lifetime: a list that is 30,000 ms old already counts as too old.
    vi.advanceTimersByTime(30_000);
    await names();
    expect(sessions()).toBe(2);
  });

  // Each later read comes after the cache's lifetime, so the cloud is asked again and its failure
  // matters.
  it("keeps the list while the cloud fails, for this connection alone", async () => {
    vi.useFakeTimers({ toFake: ["performance"] });
    onTestFinished(() => void vi.useRealTimers());
    const later = () => {
      vi.advanceTimersByTime(30_000);
      return names();
    };
    const both = ["customer-briefing", "release-notes"];
    await storeCloudEntry(config, cloudEntry(cloud.origin));
    await expect(names()).resolves.toEqual(both);
    cloud.control("fail", { path: "/mcp/agent", times: 0, status: 503 });
    await expect(later()).resolves.toEqual(both);

    // Another token makes another connection, even at the same address. The list read with the
    // first token must not appear for it.
    await storeCloudEntry(config, cloudEntry(cloud.origin, "tw_mcp_at_other"));
    await expect(later()).resolves.toBeUndefined();
    // Without any stored connection there is nothing whose last list could be used.
    await removeTidewellCloudMcpDesiredConfig(config);
    await expect(later()).resolves.toBeUndefined();

    await storeCloudEntry(config, cloudEntry(cloud.origin));
    cloud.control("release");
    // An empty list is an answer as good as any other. It replaces the two remembered names, and
    // is itself what remains when the cloud fails again.
    cloud.state.skills = {};
    await expect(later()).resolves.toEqual([]);
    cloud.control("fail", { path: "/mcp/agent", times: 0, status: 503 });
    await expect(later()).resolves.toEqual([]);
  });

  // The member signs out between the moment the stored connections are read and the moment the
  // working one would be stored for the whole server.
  it("stores nothing of a member who has signed out while the cloud answered", async () => {
    await storeCloudEntry(config, cloudEntry(cloud.origin), "w");
    cloud.control("hold", { path: "/mcp/agent", rpc: "resources/read" });
    const reading = names();
    // Wait until the request has reached the cloud. An earlier sign-out would only show that
    // nothing is read without an entry.
    await expect.poll(() => cloud.calls.some(({ rpc }) => rpc === "resources/read")).toBe(true);
    await removeTidewellCloudMcpDesiredConfig(config);
    cloud.control("release", {});
    await reading;
    await expect(readConnectCloudMcp(config)).resolves.toBeNull();
  });

  it("keeps an address to its workspace that is not the organisation's", async () => {
    const foreign = cloudEntry("https://elsewhere.example");
    await storeCloudEntry(config, foreign, "w");
    // Sends the requests to the development cloud whatever the address says. So the foreign
    // connection works, and only its address can keep it from being stored for the whole server.
    const fetcher = (_url: string | URL | Request, init?: RequestInit) =>
      fetch(`${cloud.origin}/mcp/agent`, init);
    await expect(readTideWellConnectSkillCatalog(config, fetcher)).resolves.toHaveLength(2);
    await expect(readConnectCloudMcp(config)).resolves.toBeNull();
  });

  // A refused connection isn't removed by reading. The entry must be the same afterwards.
  it("knows nothing without a working connection, and keeps what is stored", async () => {
    await expect(names()).resolves.toBeUndefined();
    await writeConnectCloudMcp(config, cloudEntry(cloud.origin, "tw_mcp_at_old"));
    await expect(names()).resolves.toBeUndefined();
    await expect(readConnectCloudMcp(config)).resolves.toEqual(cloudEntry(cloud.origin, "tw_mcp_at_old"));
  });

  // Each change breaks one rule of the schema. An optional title may be absent but not null, a
  // skill's capability has a single colon, and 1025 characters are one more than a label may have.
  // The sound entry beside it must stay.
  it.each([
    { name: "Upper" },
    { title: null },
    { type: "other" },
    { capability: "skill:a:b" },
    { description: "x".repeat(1025) },
  ])("passes over a bad entry: %o", async (change) => {
    cloud.control("set", { skills: { "skill://release-notes/SKILL.md": change } });
    // Change the state directly, as a merge patch would take null for "remove".
    Object.assign(cloud.state.skills["skill://release-notes/SKILL.md"], change);
    await storeCloudEntry(config, cloudEntry(cloud.origin));
    await expect(names()).resolves.toEqual(["customer-briefing"]);
  });
});

describe("the block of the prompt", () => {
  // The description is empty by default, so the text of an unchanged skill falls back to its name.
  const skill = (changes: Partial<RemoteSkill> = {}): RemoteSkill => ({
    name: "briefing",
    type: "skill-md",
    description: "",
    url: "skill://briefing/SKILL.md",
    capability: "skill:1",
    ...changes,
  });
  const line = (changes: Partial<RemoteSkill>) =>
    renderTideWellConnectSkillInstruction([skill(changes)]).split("\n")[5];

  it("has a line for each skill between its tags, and nothing without skills", () => {
    const lines = renderTideWellConnectSkillInstruction(Array.from({ length: 150 }, () => skill())).split(
      "\n",
    );
    // 4 lines of guidance, 2 tags and 150 skills. No skill is dropped from a long catalog.
    expect(lines).toHaveLength(156);
    expect([lines[4], lines[155]]).toEqual(["<available_remote_skills>", "</available_remote_skills>"]);
    // The agent runs a skill by its capability, so the address would only take up room.
    expect(lines.join()).not.toContain("skill://");
    expect(renderTideWellConnectSkillInstruction([])).toBe("");
  });

  it("keeps the organisation's texts inside their line", () => {
    // The line break would split the entry in two, and the angle brackets could end or open a tag.
    const changes = {
      title: "Customer\n Briefing",
      description: "Use for accounts & renewals <before calls>",
      marketplaceName: "Revenue & Success",
      pluginName: "Customer <Ops>",
    };
    expect(line(changes)).toBe(
      '  <skill name="briefing" capability="skill:1" source="Revenue &amp; Success / Customer &lt;Ops&gt;">' +
        "Customer Briefing: Use for accounts &amp; renewals &lt;before calls&gt;</skill>",
    );
  });

  it("says nothing twice, and cuts long descriptions", () => {
    const text = (changes: Partial<RemoteSkill>) => />(.*)<\/skill>$/.exec(line(changes) ?? "")?.[1];
    // Neither title nor description is given, so the name stands in for both and is written once.
    expect(text({})).toBe("briefing");
    expect(text({ title: "Same", description: "Same" })).toBe("Same");
    // The title equals the name, which the attribute already shows, so only the description is
    // left.
    expect(text({ title: "briefing", description: "Other" })).toBe("Other");
    // 359 characters and the ellipsis make 360. The title before them doesn't count.
    expect(text({ title: "T", description: "x".repeat(1000) })).toBe(`T: ${"x".repeat(359)}…`);
  });

  it("is told to developers", () => {
    vi.stubEnv("TIDEWELL_DEV_MODE", "1");
    const written = vi.spyOn(process.stdout, "write").mockReturnValue(true);
    renderTideWellConnectSkillInstruction([skill(), skill({ pluginName: "P" })]);
    const [text] = written.mock.calls[0] ?? [];
    // Restore before the check, so that a failed expectation doesn't leave stdout silent for later
    // tests.
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
    // Two skills are rendered, but the one without marketplace and plugin isn't counted.
    expect(text).toContain('injected into prompt {"count":1,');
  });
});
