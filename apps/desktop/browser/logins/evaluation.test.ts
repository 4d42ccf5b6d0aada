import { mkdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { LoginEvaluation, REFRESHED_SID } from "./evaluation.ts";
import { createLogins, login, TestSession, temporaryHome } from "./logins.fixture.ts";

test("profiles can be made in temporary folders only, and are then found like a person's own", async () => {
  const home = temporaryHome();
  const session = new TestSession();
  const { sync, setUp } = createLogins({ home, getSession: () => session });
  const evaluation = new LoginEvaluation(sync.sources);
  onTestFinished(() => evaluation.close());
  mkdirSync(join(home, "made"));
  // In `/proc` no folder can be made, even by a faulty check.
  symlinkSync("/proc", join(home, "out"));
  symlinkSync(join(home, "elsewhere"), join(home, "made/link"));
  const refused = [
    ["/proc/profile/cookies.sqlite", "must stay inside a temporary directory"],
    [join(home, "out/profile/cookies.sqlite"), "must stay inside a temporary directory"],
    [join(home, "made/link"), "cannot be symbolic links"],
    [" ", "A file path is required."],
  ];
  for (const [path, reason] of refused) {
    await expect(evaluation.writeTestStore({ path })).rejects.toThrow(reason);
  }

  const path = join(home, "made/deep/cookies.sqlite");
  const source = { id: "firefox:deep", browser: "firefox", label: "Firefox", profile: "deep" };
  expect(await evaluation.writeTestStore({ path, cookies: [login("127.0.0.1", "first")] })).toEqual(source);
  await setUp("127.0.0.1");
  expect(session.values).toEqual({ "127.0.0.1 sid": "first" });

  const url = await evaluation.testWitnessUrl();
  const states = [undefined, "sid=first", `a=b; sid=${REFRESHED_SID}`].map(async (cookie) => {
    const answer = await fetch(url, { headers: cookie ? { cookie } : {} });
    return /data-login-state="([^"]*)"/.exec(await answer.text())?.[1];
  });
  expect(await Promise.all(states)).toEqual(["signed-out", "signed-in-v1", "signed-in-v2"]);
});
