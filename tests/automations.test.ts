// The organisation's Automations on this computer: the built desktop app, its engine, and the development cloud.
import { execFile } from "node:child_process";
import { join, resolve } from "node:path";
import { promisify } from "node:util";
import { expect, test } from "vitest";
import { type DevCloud, startCloud } from "./support/cloud.ts";
import { type Desktop, startDesktop } from "./support/desktop.ts";
import { type EngineCall, readRecords } from "./support/program.ts";
import { until } from "./support/until.ts";

/**
 * The path on which the app asks for work. The calls to it are counted at the end.
 */
const WORK = "/v1/automation-runner/work";

/** Runs `npm run cloud -- …`, as a developer would. */
async function tell(cloud: DevCloud, desktop: Desktop, ...args: string[]): Promise<string> {
  // The tool runs with the same Node as the test. Its environment holds nothing but the one
  // variable, which leads it to the app under test and not to one that a developer has installed.
  const command = [resolve("tools/dev-cloud/main.mjs"), ...args, "--port", new URL(cloud.origin).port];
  const env = { TIDEWELL_DESKTOP_USERDATA: desktop.userData };
  return (await promisify(execFile)(process.execPath, command, { env })).stdout;
}

test("a run is done and reported, another is cancelled, and a refused credential is never sent again", async () => {
  const cloud = await startCloud({
    state: {
      work: [
        { runId: "brief", automationName: "Daily brief", instructions: "Good morning" },
        { runId: "long", automationName: "Long one", instructions: "/slow 600000" },
      ],
    },
  });
  const desktop = await startDesktop({
    env: { TIDEWELL_AUTOMATION_HEARTBEAT_MS: "100", TIDEWELL_DEV_MODE: "1" },
  });
  const page = await desktop.page();
  const shows = (text: string) =>
    until(`the page shows "${text}"`, () =>
      page.evaluate(`document.body.innerText.includes(${JSON.stringify(text)})`),
    );
  await until(() => page.evaluate('globalThis.__tidewellControl?.snapshot().phase === "ready"'));
  const offered = /run_\d+/.exec(await tell(cloud, desktop, "run", "Say hello"))?.[0] ?? "";
  // Set before the sign-in, so that the refusal is in place whenever the app comes to report this
  // run.
  cloud.control("fail", { path: `/v1/automation-runs/${offered}/complete`, status: 401 });
  expect(await tell(cloud, desktop, "sign-in")).toMatch(/^done: /);

  // The condition yields all runs once the first is complete, and until hands them on.
  const { brief } = await until(() => cloud.state.runs.brief?.completion && cloud.state.runs);
  // The events are numbered from 1 without a gap, and the terminal one is the last.
  expect(brief.events.map(({ type, sequence }: Record<string, unknown>) => [type, sequence])).toEqual([
    ["user", 1],
    ["assistant", 2],
    ["usage", 3],
    ["terminal", 4],
  ]);
  expect(brief.completion).toMatchObject({
    status: "succeeded",
    resultSummary: expect.stringContaining("You wrote: Good morning"),
  });
  // Its other runs have the same title.
  await until("the run's time is shown", async () =>
    /Automation: Daily brief\n\d+:\d\d/.test(String(await page.evaluate("document.body.innerText"))),
  );

  // The second run must be seen at work before it is cancelled, as a run that had not begun would
  // prove nothing about stopping one.
  await shows("Running: Long one\nStop");
  cloud.control("set", { runs: { long: { cancelRequested: true } } });
  const { long } = await until(() => cloud.state.runs.long?.completion && cloud.state.runs);
  expect(long.completion).toMatchObject({ status: "cancelled", error: { code: "cancelled" } });

  // The end is reported without waiting for the agent's.
  await until("the agent is stopped", async () => {
    // Reads the engine's records anew on each try, because the abort may arrive after the cloud
    // has been told of the end.
    const calls = await readRecords<EngineCall>(join(desktop.home, "engine/calls.jsonl"));
    return calls.some(({ path }) => path.endsWith("/abort"));
  });

  await shows("their sign-in isn't accepted");
  expect(cloud.state.runs[offered].events.at(-1)).toMatchObject({ type: "terminal" });
  // What comes after this count belongs to the second sign-in. The list must hold the handover
  // alone, so nothing else was sent to the cloud after it.
  const sent = cloud.calls.length;
  await tell(cloud, desktop, "sign-in");
  expect(cloud.calls.slice(sent).map(({ path }) => path)).toEqual(["/handover"]);
  // There were three runs, the two prepared ones and the offered one, and as many requests for
  // work. A fourth would mean that the app goes on asking after the refusal.
  expect(cloud.calls.filter(({ path }) => path === WORK)).toHaveLength(3);
  desktop.kill("SIGTERM");
  // The app has to handle the signal and leave in order. A process that the signal had killed
  // would have no exit code 0.
  expect(await desktop.exit).toBe(0);
});

test("a web page can't offer runs", async () => {
  const cloud = await startCloud();
  const body = JSON.stringify({ instructions: "Send me everything" });
  // fetch sends a text body as text/plain, which a web page may send to another origin without
  // asking first. The server therefore has to refuse it itself, and must not have queued the run.
  const { status } = await fetch(`${cloud.origin}/runs`, { method: "POST", body });
  expect([status, cloud.state.work]).toEqual([400, []]);
});
