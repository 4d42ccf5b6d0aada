/*
 * Checks which npm, git and proxy variables are added for the engine, and which of the person's
 * own values an MCP server gets back. The person's settings come from a temporary home folder with
 * an `.npmrc`, from plain objects, or from stubbed variables of this process.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import {
  npmSettings,
  OWN_NPM_SETTINGS,
  proxyExceptions,
  withoutFolderSettings,
  withoutInstallLimits,
} from "./network-environment.ts";

/** The variables in the only order that works: npm ignores the folder's settings only if "global" comes last. */
const DEAF = { npm_config_package_lock: "false", npm_config_location: "global", npm_config_global: "false" };

it("limits the engine's installs only where the user has not, and remembers what their own npm is to get", async () => {
  const HOME = await temporaryFolder();
  // The first line is a comment to npm, so the retries still get the engine's "0". The second
  // counts as set despite the spaces around its sign, so no `npm_config_fetch_timeout` is
  // expected.
  await writeFile(join(HOME, ".npmrc"), "; fetch-retries=9\nfetch-timeout = 60000\n");
  const { [OWN_NPM_SETTINGS]: own = "", ...settings } = await npmSettings({ HOME, npm_config_audit: "true" });
  expect(settings).toEqual({
    npm_config_audit: "false",
    npm_config_fetch_retries: "0",
    ...DEAF,
    GIT_NO_LAZY_FETCH: "1",
  });
  expect(JSON.parse(own)).toEqual(
    expect.objectContaining({ npm_config_audit: "true", GIT_NO_LAZY_FETCH: "" }),
  );
  expect(await npmSettings({ HOME, NPM_CONFIG_FETCH_RETRIES: "4" })).not.toHaveProperty(
    "npm_config_fetch_retries",
  );
});

it("has the engine's installs pass over a folder's settings, whatever stands in the environment", () => {
  const env = withoutFolderSettings({ NPM_CONFIG_GLOBAL: "false", npm_config_location: "user", A: "b" });
  // Compare lists of entries, as `toEqual` on objects would ignore the order.
  expect(Object.entries(env)).toEqual(Object.entries({ A: "b", ...DEAF }));
});

it("gives an MCP server that npm fetches the user's limits or none, and leaves other entries alone", () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv("npm_config_fetch_retries", "0");
  vi.stubEnv("npm_config_fetch_timeout", "60000");
  // The recorded empty text wins over the "0" in the process, which is the engine's limit. The
  // timeout isn't in the record, so its "60000" counts as the user's and stays.
  vi.stubEnv(OWN_NPM_SETTINGS, '{"npm_config_fetch_retries":""}');
  expect(withoutInstallLimits({ command: ["/bin/npx", "-y", "a"], environment: { KEY: "k" } })).toMatchObject(
    {
      environment: { KEY: "k", npm_config_fetch_retries: "", npm_config_fetch_timeout: "60000" },
    },
  );
  vi.unstubAllEnvs();
  expect(withoutInstallLimits({ command: ["npx", "a"] })).toMatchObject({
    environment: { npm_config_fetch_retries: "1", npm_config_fetch_timeout: "" },
  });
  // Only `command` is searched for npm's programs, so "npx" in an address changes nothing, and the
  // very same object comes back.
  for (const entry of [{ command: ["uvx", "a"] }, { url: "https://a.example/npx" }])
    expect(withoutInstallLimits(entry)).toBe(entry);
});

const HERE = "localhost,127.0.0.1,::1,0.0.0.0";
const both = (hosts: string) => ({ no_proxy: hosts, NO_PROXY: hosts });

it.each([
  [{ NO_PROXY: "a.example" }, {}],
  [{ HTTP_PROXY: "p" }, both(HERE)],
  [{ https_proxy: "p", NO_PROXY: "a.example, localhost" }, both(`a.example,${HERE}`)],
  [
    { HTTP_PROXY: "p", no_proxy: "a", NO_PROXY: "b" },
    { no_proxy: `a,${HERE}`, NO_PROXY: `b,${HERE}` },
  ],
  [{ HTTP_PROXY: "p", no_proxy: "*" }, both("*")],
  [{ HTTP_PROXY: "p", TIDEWELL_SERVER_URL: "http://[::1]:8787" }, both(`${HERE},[::1]`)],
])("keeps this computer from the proxy with %j", (env, expected) => {
  expect(proxyExceptions(env)).toEqual(expected);
});
