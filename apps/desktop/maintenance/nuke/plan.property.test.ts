/*
 * Builds a random world for each seed, resolves a nuke plan in it and records each place or file
 * of a person that would be, or was, lost. Plans are first judged by their paths alone; a tenth of
 * them are then carried out and replayed from a tampered pending file. Harm is gathered with its
 * seed, and the list must be empty at the end.
 */
import { existsSync, lstatSync, realpathSync } from "node:fs";
import { join } from "node:path";
import { liesWithin } from "@tidewell/base/contain.ts";
import { expect, it } from "vitest";
import { runPendingNukeCleanup } from "./pending.ts";
import { type NukePlan, resolveNukePlan } from "./plan.ts";
import { removePlace } from "./removal.ts";
import { assertHarmless, lostFiles, randomWorld, type World } from "./world.fixture.ts";

const WORLDS = 2000;
/** Carry out every tenth plan only, as that takes longer than judging one. */
const CARRIED_OUT = 10;

it("no plan, and no replay of one, costs anybody a file, wherever environment and links lead", async () => {
  const harm: object[] = [];
  for (let seed = 1; seed <= WORLDS; seed++) {
    const world = randomWorld(seed);
    try {
      const plan = resolveNukePlan(world.input);
      assertHarmless(plan, world);
      const held = foreignPlaces(plan, world);
      if (held.length > 0) harm.push({ seed, held });
      // The finally block still removes the world after this continue.
      if (seed % CARRIED_OUT !== 0) continue;
      for (const place of plan.places) await removePlace(plan, place);
      const lost = lostFiles(world);
      await replayTampered(plan, world);
      // The replay runs in the same world, so earlier losses are subtracted to show which stage
      // did the harm.
      const lostInReplay = lostFiles(world).filter((path) => !lost.includes(path));
      if (lost.length + lostInReplay.length > 0) harm.push({ seed, lost, lostInReplay });
    } finally {
      world.remove();
    }
  }
  expect(harm).toEqual([]);
});

/** Returns places with something of a person's in them that the plan doesn't spare. */
function foreignPlaces({ places, manifest }: NukePlan, { persons, home }: World): string[] {
  // realpathSync throws for a path that doesn't exist, so such paths are dropped first.
  const spared = manifest.preservePaths.flatMap((path) => (existsSync(path) ? [realpathSync(path)] : []));
  return places.flatMap(({ path }) => {
    if (liesWithin(path, home)) return [path];
    // Deleting a link leaves its target alone.
    if (!existsSync(path) || lstatSync(path).isSymbolicLink()) return [];
    const place = realpathSync(path);
    // A spared root excuses a file only if it lies inside the place; one around the place doesn't
    // count.
    const isLost = (file: string) =>
      liesWithin(place, file) && !spared.some((root) => liesWithin(root, file) && liesWithin(place, root));
    return [...persons.keys()].some(isLost) ? [path] : [];
  });
}

async function replayTampered({ pendingPath }: NukePlan, world: World): Promise<void> {
  const { home, root, persons, input } = world;
  const pending = {
    paths: [home, root, "/", "..", ".", `${home}/`, join(home, "Documents"), ...persons.keys()],
    preserveBootstrap: false,
    workspacePaths: [home, "x"],
    createdAt: "2999-01-01T00:00:00Z",
  };
  // Nothing is written if the pending path leads out of the world's root.
  if (!liesWithin(root, pendingPath) || !world.write(pendingPath, JSON.stringify(pending))) return;
  // Without `since`, no file counts as newer, so the date in 2999 spares nothing.
  await runPendingNukeCleanup(input, {
    remove: async (plan, place, options) => {
      assertHarmless({ ...plan, places: [place] }, world);
      return removePlace(plan, place, options);
    },
  });
}
