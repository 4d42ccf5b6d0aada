/*
 * Runs four starts against one file of names already told, so that each start builds on what the
 * earlier ones left there.
 */
import { join } from "node:path";
import { expect, it } from "vitest";
import { temporaryFolder } from "../../../tests/support/server.ts";
import type { MessageBox } from "../shell/desk/dialogs.ts";
import { tellOfMissingPrograms } from "./missing-programs.ts";

it("tells of each missing program once, with what it costs and how to get it", async () => {
  const filePath = join(await temporaryFolder(), "told.json");
  const said: string[] = [];
  const desk = { messageBox: async ({ detail = "" }: MessageBox) => said.push(detail) };
  const start = (...installed: string[]) =>
    tellOfMissingPrograms(desk, filePath, async (name) => installed.includes(name));
  await start("zenity", "notify-send");
  await start("zenity", "notify-send");
  expect(said).toEqual([
    expect.stringMatching(/^Sign-ins .*\(secret-tool\).*apt-get install libsecret-tools$/s),
  ]);
  // Now all three programs are absent, but secret-tool was told before, so the command names only
  // the other two packages.
  await start();
  expect(said[1]).toMatch(/apt-get install zenity libnotify-bin$/);
  await start();
  expect(said).toHaveLength(2);
});
