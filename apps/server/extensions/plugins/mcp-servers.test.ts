import { expect, it } from "vitest";
import { listMcp } from "../../mcp/entries/listing.ts";
import { testHome } from "../../platform/store/store.fixture.ts";
import { expectedFingerprints, replaceEntries } from "./mcp-servers.ts";

it("knows the plugin's entry again when an update was cut short after it", async () => {
  const { config, folder } = testHome();
  const place = { serverConfig: config, workspaceId: "one", workspaceRoot: folder };
  const version = (url: string) => new Map([["notes", { type: "remote", url, enabled: true }]]);
  const first = await replaceEntries(place, {}, version("https://one.example"));

  const next = version("https://two.example");
  const writtenDown = await expectedFingerprints(place, next, first.fingerprints);
  await replaceEntries(place, writtenDown, next);
  // The server ends here: what was written down before is all that is known.
  expect((await replaceEntries(place, writtenDown, next)).warnings).toEqual([]);
  await replaceEntries(place, writtenDown, new Map());
  expect(await listMcp(config, "one", folder)).toEqual([]);
});
