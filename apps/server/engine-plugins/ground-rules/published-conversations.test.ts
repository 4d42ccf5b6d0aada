/*
 * Checks that sharing which a folder switches on lasts only if the person's own settings ask for
 * it as well, under the present name or the older one. The merged config goes in and is changed in
 * place.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { publishOnlyByChoice } from "./published-conversations.ts";

test.each([
  [{}, {}],
  [{ share: "auto" }, { share: "auto" }],
  [{ autoshare: true }, { share: "auto" }],
])(
  "with %j as the person's own settings, a folder that publishes everything makes it %j",
  async (own, result) => {
    const home = await temporaryFolder();
    onTestFinished(() => void vi.unstubAllEnvs());
    vi.stubEnv("HOME", home);
    // Both variables lead to the temporary folder, so that the settings of whoever runs the test
    // don't decide the result.
    vi.stubEnv("OPENCODE_CONFIG_DIR", home);
    await writeFile(join(home, "opencode.json"), JSON.stringify(own));
    const config = { share: "auto" };
    publishOnlyByChoice(config);
    expect(config).toEqual(result);
  },
);
