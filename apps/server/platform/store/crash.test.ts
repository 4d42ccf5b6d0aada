// Tests what a killed process leaves behind.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createInterface } from "node:readline";
import { expect, test } from "vitest";
import { listRuntimeOpencodeConfigRows, readGlobalRuntimeOpencodeConfig } from "./engine-config.ts";
import { buildProgram } from "./program.fixture.ts";
import { testHome } from "./store.fixture.ts";
import { readTidewellWorkspaceConfig } from "./workspace-config.ts";

/** Writes to every kind of row without end, and reports each stored round. */
const WRITER = `
  import { writeGlobalRuntimeOpencodeConfig } from "./engine-config.ts";
  import { writeTidewellWorkspaceConfig } from "./workspace-config.ts";
  const config = { configPath: process.argv[2] };
  const filler = "x".repeat(20_000);
  for (let round = Number(process.argv[3]); ; round++) {
    await Promise.all([
      writeGlobalRuntimeOpencodeConfig(config, (current) => ({ ...current, provider: { p: { round, filler } } })),
      writeTidewellWorkspaceConfig(config, "ws", (current) => ({ ...current, round, filler })),
    ]);
    process.stdout.write(round + "\\n");
  }`;

test("kill -9 in the midst of writes leaves every store readable, with all that was confirmed", async () => {
  const { folder, config } = testHome();
  const program = await buildProgram(WRITER, import.meta.dirname, folder);

  // Rounds are numbered on across all kills. The first pass starts at 1 with target 11; if 12 is
  // the last round reported, the second starts at 13 with target 33.
  let confirmed = 0;
  for (let kill = 1; kill <= 5; kill++) {
    const next = confirmed + 1;
    confirmed = await runUntilKilled([program, config.configPath ?? "", String(next)], next + 10 * kill);
    // More than the target is normal, as reports already in the pipe are still read after the
    // kill. Less would mean that the writer ended on its own.
    expect(confirmed).toBeGreaterThanOrEqual(next + 10 * kill);

    const listed = await listRuntimeOpencodeConfigRows(config);
    expect(listed[0]?.value.provider?.p).toMatchObject({ round: expect.toSatisfy(isStored) });
    const { provider } = await readGlobalRuntimeOpencodeConfig(config);
    expect(provider?.p).toMatchObject({ round: expect.toSatisfy(isStored) });
    expect(await readTidewellWorkspaceConfig(config, "ws")).toMatchObject({
      round: expect.toSatisfy(isStored),
    });
  }

  // The interrupted round may be stored, though the writer didn't report it any more.
  function isStored(round: number): boolean {
    // Reads `confirmed` as it is at the time of the check. The writer stores both rows side by
    // side and reports after both, so one may hold the next round while the other doesn't.
    return round === confirmed || round === confirmed + 1;
  }
});

/** Kills the writer once it has reported `target`. Returns the last reported round. */
async function runUntilKilled(args: string[], target: number): Promise<number> {
  const child = spawn(process.execPath, args, { stdio: ["ignore", "pipe", "inherit"] });
  // Listens before the output is read, because the event could otherwise pass unheard while the
  // loop still runs.
  const closed = once(child, "close");
  let last = 0;
  for await (const line of createInterface({ input: child.stdout })) {
    last = Number(line);
    // Doesn't leave the loop: later lines still raise `last`, and the end of the output ends it.
    if (last === target) child.kill("SIGKILL");
  }
  // Without this wait, the checks and the next writer could start beside a process that is still
  // ending.
  await closed;
  return last;
}
