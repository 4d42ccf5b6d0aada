/*
 * Lets the real crash report client send to a local development cloud and inspects what arrives
 * there. The tests share one folder and depend on their order: the first leaves behind the
 * configuration that the second starts with, and it must not set up the client, which works for
 * the whole process.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type DevCloud, startDevCloud } from "../../../tools/dev-cloud/cloud.mjs";
import { captureServerException } from "../../server/platform/log/telemetry.ts";
import { CrashReports } from "./crash-reports.ts";

let cloud: DevCloud;
let rootPath: string;
const distribution = {
  flavor: "public",
  appName: "Velmora",
  appIdentifier: "test.app",
  protocolScheme: "tidewell",
  requireSignin: false,
} as const;

beforeAll(async () => {
  cloud = await startDevCloud();
  rootPath = await mkdtemp(join(tmpdir(), "tidewell-crashes-"));
});
afterAll(async () => {
  await cloud.close();
  await rm(rootPath, { recursive: true });
});

const init = (env: NodeJS.ProcessEnv = {}) => {
  const reports = new CrashReports();
  // As a packaged installation, it reads its configuration directly from rootPath and reports
  // "production" as its environment.
  const installation = { isPackaged: true, rootPath, version: "1.2.3" };
  return reports.init({ installation, distribution, env }).then((isSetUp) => ({ reports, isSetUp }));
};
const configure = (config: object) =>
  writeFile(join(rootPath, "tidewell-crash-reports.json"), JSON.stringify(config));

it("does nothing in a build without a service, or when switched off", async () => {
  const session = { userId: "usr_1", orgId: "org_1" };
  // No configuration exists yet. The failed read counts as empty text, which names no service.
  const { reports, isSetUp } = await init();
  expect([isSetUp, reports.setSession(session), reports.clearSession()]).toEqual([false, false, false]);
  await configure({ dsn: " " });
  expect((await init()).isSetUp).toBe(false);
  // A rate of 0 is valid and doesn't fall back to 0.01, so no timings are sent beside the errors.
  await configure({ dsn: `http://key@${new URL(cloud.origin).host}/crash-reports/1`, tracesSampleRate: 0 });
  expect((await init({ TIDEWELL_DESKTOP_CRASH_REPORTS_DISABLED: " On " })).isSetUp).toBe(false);
  // Only a completed init sets this global.
  expect(globalThis.__tidewellDesktopTelemetry).toBeUndefined();
});

it("tells of a failure while someone is signed in, and nothing of what they work with", async () => {
  const { reports } = await init();
  // Each text is planted where a report could pick it up: message, path, error name, cause and
  // route.
  const secrets = ["/home/ada/letter.txt", "Write to my lawyer", "https://intranet.test/x", "sk-live-123"];
  const failure = Object.assign(new Error(secrets.join(" ")), {
    code: "ENOTDIR",
    path: secrets[0],
    name: secrets[3],
  });
  failure.cause = new Error(secrets[1]);
  const capture = () =>
    captureServerException(failure, { method: "POST", route: `/workspace/ws_1/skills/${secrets[3]}` });
  expect(capture()).toBe(false);
  // A blank user id counts as missing, so sending stays off.
  expect(reports.setSession({ userId: " ", orgId: "org_1" })).toBe(false);
  expect(capture()).toBe(false);

  expect(reports.setSession({ userId: "usr_1", orgId: "org_1" })).toBe(true);
  expect(capture()).toBe(true);
  // Capturing only queues the report, so its arrival has to be waited for.
  await expect.poll(() => cloud.state.crashReports).toHaveLength(1);
  const [report] = cloud.state.crashReports;
  // The planted name doesn't look like a class name and becomes "Error", the code replaces the
  // message, and the cause adds no second entry.
  expect(report).toMatchObject({
    kind: "event",
    release: "tidewell-desktop@1.2.3",
    environment: "production",
    user: { id: "usr_1" },
    tags: {
      app: "desktop",
      org_id: "org_1",
      surface: "server",
      route: "/workspace/:id/skills",
      method: "POST",
    },
    exception: { values: [{ type: "Error", value: "ENOTDIR" }] },
  });
  const { frames } = report.exception.values[0].stacktrace;
  // The innermost frame comes last, and its folders have been cut off.
  expect(frames.at(-1)).toMatchObject({ filename: "crash-reports.test.ts" });
  const sent = JSON.stringify(cloud.calls);
  for (const secret of [...secrets, "ws_1", rootPath, process.cwd()]) expect(sent).not.toContain(secret);

  expect(reports.clearSession()).toBe(true);
  expect(capture()).toBe(false);
  // Failures that the client notices by itself stay here as well.
  const client = await import("@sentry/node");
  // Goes past the check in captureException, so only beforeSend can hold it back.
  client.captureException(new Error("unnoticed"));
  // Without the flush, the count below could be taken before a wrongly sent report arrives.
  expect(await client.flush()).toBe(true);
  expect(cloud.state.crashReports).toHaveLength(1);
});
