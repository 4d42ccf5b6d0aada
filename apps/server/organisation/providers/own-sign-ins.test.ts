/*
 * Runs two servers with separate settings against one shared sign-in file, through covering, a key
 * change and taking back, and expects the file to end as it began.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { testHome } from "../../platform/store/store.fixture.ts";
import { coverOwnSignIn, forgetCovered, uncoverOwnSignIn } from "./own-sign-ins.ts";

it("leaves the person's own sign-in, and no key, after two servers with settings of their own", async () => {
  const [first, second] = [testHome(), testHome()];
  vi.stubEnv("XDG_DATA_HOME", first.folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  mkdirSync(join(first.folder, "opencode"));
  const file = join(first.folder, "opencode/auth.json");
  // Without `groq`, the property is dropped and the file holds `{}`.
  const put = (groq?: object) => writeFileSync(file, JSON.stringify({ groq }));
  const give = async ({ config }: typeof first, key: string, wasOurs: boolean) => {
    if (await coverOwnSignIn(config, "groq", key, wasOurs)) put({ type: "api", key });
  };
  const takeBack = async ({ config }: typeof first) => {
    const next = await uncoverOwnSignIn(config, "groq", false);
    if (next !== "leave") put(next === "remove" ? undefined : next.putBack);
    // Otherwise the next round would start with keys already noted.
    await forgetCovered(config, "groq");
  };

  for (const own of [{ type: "api", key: "own" }, undefined]) {
    for (const order of [
      [first, second],
      [second, first],
    ]) {
      put(own);
      // The second server has no keys noted yet, so it records the first one's "old" as the
      // person's own.
      for (const server of [first, second]) await give(server, "old", false);
      // The key changes, and the second server notices first.
      for (const server of [second, first]) await give(server, "new", true);
      // Going first, the second server puts "old" back, which the first still knows by its digest
      // and replaces with `own`.
      for (const server of order) await takeBack(server);
      expect(JSON.parse(readFileSync(file, "utf8")).groq).toEqual(own);
    }
  }
});
