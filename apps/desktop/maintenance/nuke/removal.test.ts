import { existsSync } from "node:fs";
import { join } from "node:path";
import { mountPoints } from "@tidewell/base/mount-points.ts";
import { expect, it, vi } from "vitest";
import { resolveNukePlan } from "./plan.ts";
import { removePlace } from "./removal.ts";
import { assertHarmless, OWN_TEXTS, testWorld, type World } from "./world.fixture.ts";

vi.mock("@tidewell/base/mount-points.ts", async (original) => {
  const { mountPoints } = await original<typeof import("@tidewell/base/mount-points.ts")>();
  return { mountPoints: vi.fn(mountPoints) };
});

/** Carries the plan out. Returns which of the files are left, and what was reported. */
async function carryOut(world: World, files: string[]) {
  for (const path of files) world.write(join(world.home, path), "{}");
  const plan = resolveNukePlan(world.input);
  assertHarmless(plan, world);
  for (const place of plan.places) expect(await removePlace(plan, place)).toBeUndefined();
  return {
    left: files.filter((path) => existsSync(join(world.home, path))),
    said: plan.objections.map(({ message }) => message),
  };
}

it("keeps the only copy of a project's configuration", async () => {
  const moved = ".config/opencode/migrated-workspace-configs";
  const projects = [`${moved}/garden-1.jsonc`, `${moved}/waiting/garden-1/opencode.json`];
  expect(await carryOut(testWorld(), [...projects, ".config/opencode/opencode.jsonc"])).toEqual({
    left: projects,
    said: [],
  });
});

it("says beforehand what lies behind a link, and leaves it alone", async () => {
  const world = testWorld();
  world.write(join(world.home, "dotfiles/other"), "");
  world.link(join(world.home, ".config"), join(world.home, "dotfiles"));
  const keys = ".config/tidewell/env.json";
  world.write(join(world.home, keys), OWN_TEXTS.env);
  const { leftPaths } = resolveNukePlan(world.input).manifest;
  const message = `It is reached through the link ${join(world.home, ".config")}`;
  expect(leftPaths).toContainEqual({ path: join(world.home, ".config/tidewell"), message });
  expect(await carryOut(world, [keys])).toMatchObject({ left: [keys] });
});

it("keeps a development copy's first workspace, also when its list no longer has it", async () => {
  const world = testWorld();
  world.input = { ...world.input, env: { TIDEWELL_DEV_MODE: "1" } };
  const profile = ".config/com.marblefinch.tidewell";
  const letter = `${profile}/tidewell-dev-data/home/Velmora Chat/letter`;
  expect(await carryOut(world, [letter, `${profile}/Cookies`])).toEqual({ left: [letter], said: [] });
});

it("takes a configuration under version control for the project's, though the environment names it", async () => {
  for (const folder of ["garden", "garden/.opencode"]) {
    const world = testWorld();
    world.input = { ...world.input, env: { OPENCODE_CONFIG_DIR: join(world.home, folder) } };
    const files = ["garden/.git/HEAD", `${folder}/opencode.json`];
    expect(await carryOut(world, files)).toEqual({
      left: files,
      said: ["Somebody keeps its versions with Git"],
    });
  }
});

it("deletes nothing in a folder that is mounted from elsewhere", async () => {
  const world = testWorld();
  const mounted = [".local/share/opencode/my papers", ".config/opencode"].map((path) =>
    join(world.home, path),
  );
  const list = mounted.map((path) => `36 35 98:0 / ${path.replaceAll(" ", "\\040")} rw - ext4 /dev/a rw`);
  const points = mountPoints(list.join("\n"));
  vi.mocked(mountPoints).mockImplementation(() => points);
  const files = [
    ".local/share/opencode/my papers/letter",
    ".config/opencode/letter",
    ".config/opencode/opencode.json",
    ".local/share/opencode/other",
  ];
  expect(await carryOut(world, files)).toEqual({
    left: files.slice(0, 3),
    said: ["Another folder is mounted there"],
  });
});
