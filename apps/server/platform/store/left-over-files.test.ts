/*
 * Fills three folders with temporary files of live and dead processes, runs one clean-up over them
 * and compares what is left. Two of the folders come from `stateFolders`, the third is passed in
 * by hand.
 */
import { randomUUID } from "node:crypto";
import { mkdirSync, readdirSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { removeLeftOverFiles } from "@tidewell/base/left-over-files.ts";
import { expect, test, vi } from "vitest";
import { stateFolders } from "./left-over-files.ts";
import { testHome } from "./store.fixture.ts";

test("what a crashed write left is removed, the file of a running one and everything else stays", async () => {
  const { config, database, folder } = testHome();
  const credentials = join(folder, "credentials");
  vi.stubEnv("TIDEWELL_ENV_STORE", join(credentials, "env.json"));
  const state = dirname(database);
  const other = join(folder, "other");
  const temporary = (of: string, pid: number) => `.${of}.${pid}.${randomUUID()}.tmp`;
  // No process has an id as high as this.
  const gone = 2 ** 30;
  // Bears the id of this live process but must go all the same: its time is set to one second
  // after the epoch below, long before the process began.
  const older = temporary("older", process.pid);
  // The last name has a dead process id but no random part, so it doesn't have the form of a
  // temporary file and stays.
  const kept = [
    temporary("own", process.pid),
    temporary("other", process.ppid),
    "server.json",
    `.a.${gone}.tmp`,
  ];
  for (const [place, names] of [
    [state, [...kept, older, temporary("tokens.json", gone)]],
    [credentials, [temporary("env.json", gone)]],
    [other, [temporary("opencode.json", gone)]],
  ] as const) {
    mkdirSync(place);
    for (const name of names) writeFileSync(join(place, name), "secret");
  }
  utimesSync(join(state, older), 1, 1);

  await removeLeftOverFiles([...stateFolders(config), other]);
  expect(readdirSync(state).sort()).toEqual(kept.sort());
  expect([...readdirSync(credentials), ...readdirSync(other)]).toEqual([]);
});
