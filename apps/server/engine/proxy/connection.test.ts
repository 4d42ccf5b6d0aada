/*
 * Checks that the configured engine's login isn't sent to a remote workspace whose address differs
 * from that engine's.
 */
import { expect, it } from "vitest";
import { testConfig } from "../../platform/model/config.fixture.ts";
import { resolveWorkspaceOpencodeConnection } from "./connection.ts";

it("tells another computer nothing of this one's engine, whichever of its addresses is set", () => {
  const config = testConfig({
    opencodeBaseUrl: "http://127.0.0.1:4096",
    opencodeUsername: "engine",
    opencodePassword: "secret",
  });
  const far = { id: "ws_1", name: "far", path: "", preset: "remote", workspaceType: "remote" } as const;
  const hosted = { ...far, remoteType: "tidewell", tidewellWorkspaceId: "ws_2" } as const;
  // Either field can supply the hosted address. The record has no token or login of its own, so
  // only the configured login could fill the header.
  for (const address of [{ baseUrl: "http://far.example" }, { tidewellHostUrl: "http://far.example" }]) {
    const connection = resolveWorkspaceOpencodeConnection(config, { ...hosted, ...address });
    expect(connection).toMatchObject({ baseUrl: "http://far.example", authHeader: undefined });
  }
});
