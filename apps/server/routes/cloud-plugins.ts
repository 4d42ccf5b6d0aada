// Installs and removes plugins of a workspace, from the organisation's marketplaces or a public repository.
import { join } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import * as z from "zod";
import { syncRuntimeMcpToOpencodeEngine } from "../engine/sync/mcp/mcp-registration.ts";
import { resolveClaudePluginBundle } from "../extensions/plugins/bundle.ts";
import {
  type CloudPluginResolved,
  type InstalledCloudPlugin,
  readCloudPluginResolved,
} from "../extensions/plugins/contracts.ts";
import {
  installCloudPlugin,
  keptFilesWarnings,
  type Marketplace,
  removeCloudPlugin,
  requireInstalledPlugin,
} from "../extensions/plugins/install.ts";
import { planServers } from "../extensions/plugins/mcp-servers.ts";
import { reachOf } from "../extensions/plugins/reach.ts";
import { readInstalledCloudPlugins } from "../extensions/plugins/registry.ts";
import { jsonResponse } from "../platform/http/http.ts";
import type { ReloadReason, ReloadTrigger, WorkspaceInfo } from "../platform/model/types.ts";
import { beginningOf } from "../workspace/changes/approval-details.ts";
import { tidewellConfigPath } from "../workspace/records/files.ts";
import { clientWrite, type ReloadNotice, requireWriter, type WriteContext } from "./client-write.ts";
import { type AddRoute, anyValue, optionalText, requiredText } from "./route.ts";
import type { ServerServices } from "./services.ts";

/** The events that clients get for each kind of component. */
const RELOADS = new Map<string, { reason: ReloadReason; type: ReloadTrigger["type"] }>([
  ["mcp", { reason: "mcp", type: "mcp" }],
  ["skill", { reason: "skills", type: "skill" }],
  ["agent", { reason: "agents", type: "agent" }],
  ["command", { reason: "commands", type: "command" }],
]);

/**
 * The anyValue members are checked in the handler: resolved by readCloudPluginResolved,
 * marketplace member by member, and dryRun by comparison with true, so the text "true" doesn't
 * make a dry run.
 */
const offered = z.object({
  resolved: anyValue,
  marketplaceId: optionalText,
  marketplace: anyValue,
  dryRun: anyValue,
});
const published = z.object({
  url: requiredText("GitHub URL is required"),
  ref: optionalText,
  dryRun: anyValue,
  /** The digest of the preview that the person has read. */
  digest: optionalText,
});

/**
 * Holds what differs between the two install routes. The plugin and its marketplace go on to
 * installCloudPlugin, while titles and more only shape the question, the log and the answer.
 */
interface Installation {
  resolved: CloudPluginResolved;
  /**
   * Null when the caller gave no marketplaceId, and absent for a plugin from a repository.
   */
  marketplace?: Marketplace | null;
  /** The summaries for the host's question and for the audit log. */
  titles: [asked: string, done: string];
  /** Further members of the answer, beside the result. */
  more?: object;
}

export function registerCloudPluginRoutes(route: AddRoute, { engineMcpState }: ServerServices): void {
  // Takes titles and more out first, so that the remaining object can be spread into
  // installCloudPlugin as it is.
  const install = (context: WriteContext, { titles, more, ...plugin }: Installation) => {
    const { config, workspace } = context;
    return clientWrite(context, {
      action: "cloud_plugins.install",
      target: tidewellConfigPath(workspace.path),
      ask: {
        summary: `Install ${titles[0]}`,
        details: contentOf(plugin.resolved),
        // This calls the function at the end of the module, as a member of an object literal
        // doesn't hide it.
        paths: async () => paths(workspace),
      },
      async act() {
        // The files, notices and answer below all come from this result, so they tell what was
        // installed and not what was asked for.
        const result = await installCloudPlugin({ ...placeOf(context), ...plugin });
        // The plugin is already installed when push uses these options, so the sync is told not to
        // throw if it fails.
        const options = { serverState: engineMcpState, throwOnFailure: false };
        // Components without a path add nothing to files. One with the path "a.md" and one without
        // give a single entry, joined to the workspace's folder.
        return {
          summary: `Installed ${titles[1]}`,
          files: result.item.files.flatMap(({ path }) => (path ? [join(workspace.path, path)] : [])),
          reload: reloads(result.item, "added"),
          push: () => syncRuntimeMcpToOpencodeEngine(config, workspace, options),
          // The extra members are spread last, so they would win over members of the result with
          // the same name.
          answer: () => ({ ...result, ...more }),
        };
      },
    });
  };

  route("GET /workspace/:id/cloud-plugins", async ({ config, workspace }) => {
    const { marketplaces, plugins } = await readInstalledCloudPlugins(config, workspace.id);
    return jsonResponse({ marketplaces, plugins });
  });

  route("POST /workspace/:id/cloud-plugins", { body: offered }, (context) => {
    const { marketplaceId: id, ...body } = context.body;
    // Read the plugin before looking at dryRun, so that a preview refuses the same bodies as an
    // installation.
    const resolved = readCloudPluginResolved(body.resolved);
    if (body.dryRun === true) return jsonResponse({ reach: reachOf(resolved) });
    const { name, updatedAt } = ensurePlainObject(body.marketplace);
    // The id alone is enough: "m1" with an empty marketplace gives the name "m1" and a null
    // updatedAt. Without an id this stays falsy and becomes null below.
    const marketplace = id && {
      id,
      name: typeof name === "string" ? name : id,
      updatedAt: typeof updatedAt === "string" ? updatedAt : null,
    };
    const title = `cloud plugin ${resolved.plugin.name}`;
    return install(context, { resolved, marketplace: marketplace || null, titles: [title, title] });
  });

  // Allow previews for viewers and on a read-only server, as they change nothing.
  route("POST /workspace/:id/claude-plugins", { writes: false, body: published }, async (context) => {
    const { url, ref, dryRun, digest } = context.body;
    const { signal } = context.request;
    // The bundle is resolved anew for the preview and for the installation. The request's signal
    // goes along, so that the work can stop when the client leaves.
    const { resolved, preview } = await resolveClaudePluginBundle({ url, ref, signal });
    if (dryRun === true) return jsonResponse({ preview });

    // The route is registered with writes set to false, so the caller's right to write must be
    // checked here, after the preview has been answered and before anything is installed.
    requireWriter(context);
    // Compares the digest with the bundle resolved in this request, and that same bundle is then
    // installed, so nothing can change in between. A caller that sends no digest skips the
    // comparison.
    if (digest && digest !== preview.digest) {
      const message = "The plugin has changed since it was shown. Look at it again before you install it.";
      throw new ApiError(409, "plugin_changed", message);
    }
    const title = `Claude plugin ${preview.name} from`;
    const { owner, repo } = preview.source;
    // The host is asked about the owner and repository that were resolved, as in "acme/tools",
    // while the log keeps the url as it was posted.
    const titles: Installation["titles"] = [`${title} ${owner}/${repo}`, `${title} ${url}`];
    return install(context, { resolved, titles, more: { preview } });
  });

  // Don't tell the engine. It keeps the removed servers until its next reload, and clients get an event to ask for
  // that.
  route("DELETE /workspace/:id/cloud-plugins/:pluginId", async (context) => {
    const { config, workspace, params } = context;
    const { pluginId } = params;
    // Look the plugin up before clientWrite, so that the host isn't asked about one that this
    // refuses. Its files also supply the lines of the question, such as "skill: Review".
    const { files } = await requireInstalledPlugin(config, workspace.id, pluginId);
    const details = beginningOf(files.map(({ objectType, title }) => `${objectType}: ${title}`).join("\n"));
    return clientWrite(context, {
      action: "cloud_plugins.remove",
      target: tidewellConfigPath(workspace.path),
      ask: { summary: `Remove cloud plugin ${pluginId}`, details, paths: async () => paths(workspace) },
      async act() {
        const item = await removeCloudPlugin({ ...placeOf(context), pluginId });
        // Needs the item that the removal returns, so it can't run earlier. The answer only hands
        // the warnings on.
        const warnings = await keptFilesWarnings(placeOf(context), item);
        return {
          summary: `Removed cloud plugin ${item.name}`,
          reload: reloads(item, "removed"),
          answer: () => ({ item, warnings }),
        };
      },
    });
  });
}

/**
 * Builds what the host sees before an installation: the plugin's reach, the entries of its
 * servers, and one line for each component.
 */
function contentOf(resolved: CloudPluginResolved) {
  const { memberships } = resolved;
  // Only components of type "mcp" are planned as servers. If two share a name, Object.fromEntries
  // keeps the later one.
  const servers = memberships
    .filter(({ configObject }) => configObject.objectType === "mcp")
    .flatMap((membership) => [...planServers(membership).entries]);
  return {
    ...reachOf(resolved),
    mcp: Object.fromEntries(servers),
    components: memberships.map(({ configObject }) => `${configObject.objectType}: ${configObject.title}`),
  };
}

/**
 * The places named to the host, the same for installing and removing: the product's document and
 * the whole .opencode folder.
 */
function paths({ path }: WorkspaceInfo): string[] {
  return [tidewellConfigPath(path), join(path, ".opencode")];
}

/**
 * Renames the context's values to the names that the plugin functions take, so that install,
 * removal and warnings work on the same workspace.
 */
function placeOf({ config, workspace }: WriteContext) {
  return { serverConfig: config, workspaceId: workspace.id, workspaceRoot: workspace.path };
}

/**
 * Gives one notice for each file, in order and without merging, so two skills give two notices.
 */
function reloads({ files }: InstalledCloudPlugin, action: "added" | "removed"): ReloadNotice[] {
  return files.map(({ objectType, title: name }) => {
    // A "skill" gives the reason "skills" and the type "skill". A kind that the map doesn't hold
    // is announced as a change of the configuration.
    const { reason, type } = RELOADS.get(objectType) ?? { reason: "config", type: "config" };
    return { reason, trigger: { type, name, action } };
  });
}
