/*
 * Plays two servers that share one settings database, and checks that what one stores reaches the
 * engine of the other. The first server delivers an entry, takes its baseline of the settings and
 * starts to follow them. Then `other` signs in with a new token and signs out, and the test waits
 * until the fake engine has seen the token and lost the client.
 */
import { it, onTestFinished } from "vitest";
import { startCloud } from "../../../tests/support/cloud.ts";
import { sendJson, until } from "../engine/proxy/proxy.fixture.ts";
import { startMcpTestServer } from "../engine/sync/mcp/mcp-engine.fixture.ts";
import { setMcpRefreshFollower } from "../engine/sync/mcp/mcp-refresh-queue.ts";
import { createServerLogger } from "../platform/log/logger.ts";
import { runtimeDbPath, takeForeignRuntimeConfigChanges } from "../platform/store/engine-config.ts";
import { EnvService } from "../platform/store/env-store.ts";
import { byHand } from "../platform/store/store.fixture.ts";
import { cloudEntry } from "./cloud/cloud.fixture.ts";
import { cloudRefreshFollower } from "./cloud/engine-refresh.ts";
import { cloudMcpDeliveryState } from "./cloud/entry/delivery-state.ts";
import { reconcileTidewellCloudMcp } from "./cloud/reconcile.ts";
import { persistDesiredConfig, removeTidewellCloudMcpDesiredConfig } from "./cloud/stored-entry.ts";
import { followSettings } from "./other-servers.ts";
import { CloudProviderSync } from "./providers/provider-sync.ts";

// With a write-ahead log, a commit goes to the `-wal` file, and the database file itself may
// change only later. With DELETE, the database file changes at once. The follower must notice
// both.
it.each(["DELETE", "WAL"])(
  "brings sign-in and sign-out of the cloud to the engine, journal %s",
  async (journal) => {
    const cloud = await startCloud();
    const { config, workspace, engine, clients, state: engineMcpState } = await startMcpTestServer();
    // This state belongs to the module, so it would otherwise carry over to the run with the other
    // journal mode.
    onTestFinished(() => cloudMcpDeliveryState.clear());
    const name = "tidewell-cloud";
    // Records the disconnect as a status, which the last step of the test waits for.
    engine.on.set(`/mcp/${name}/disconnect`, (_request, response) => {
      clients.set(name, { status: "disabled" });
      sendJson(response, true);
    });
    engine.on.set("/experimental/tool/ids", (_request, response) =>
      sendJson(response, ["tidewell_docs_search", "tidewell_query"]),
    );
    const logger = createServerLogger(config);
    setMcpRefreshFollower(config, cloudRefreshFollower(config, logger));
    const entry = cloudEntry(cloud.origin);
    await reconcileTidewellCloudMcp({ config, workspace, engineMcpState }, { config: entry });

    byHand(runtimeDbPath(config), (database) => database.exec(`PRAGMA journal_mode = ${journal}`));
    const env = new EnvService({ path: `${config.authorizedRoots[0]}/env.json` });
    const reloadEngine = async () => ({ action: "reloaded_in_place" }) as const;
    const providerSync = new CloudProviderSync({ config, env, reloadEngine });
    // Read the settings once, as later ones are compared with these.
    await takeForeignRuntimeConfigChanges(config, ["__tidewell_engine_global__"]);
    onTestFinished(followSettings({ config, env, engineMcpState, providerSync, logger }));
    // The other server shares the settings, but not the workspaces.
    const other = { ...config, workspaces: [] };
    // Lists the tokens in the order in which the engine received them. Bodies without a token add
    // nothing.
    const tokens = () => engine.seen("/mcp").flatMap(({ body }) => /tw_mcp_at_\w+/.exec(body) ?? []);
    cloud.control("set", { tokens: { tw_mcp_at_second: "active", tw_mcp_at_member: "revoked" } });
    await persistDesiredConfig(other, cloudEntry(cloud.origin, "tw_mcp_at_second"));
    // The first delivery may have left an older token in the list, so the last one counts.
    await until(() => tokens().at(-1) === "tw_mcp_at_second");

    // The shared row loses its entry. The follower answers this by dropping the clients of its own
    // workspaces, which `other` doesn't know.
    await removeTidewellCloudMcpDesiredConfig(other);
    await until(() => clients.get(name)?.status === "disabled");
  },
);
