// Reads a public repository with a plugin in Claude Code's format. Makes the record that the installer takes, and a
// preview for the person who decides. Nothing is installed here.

import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { hashToken } from "@tidewell/base/digests.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { type ComponentPath, collectMarkdown, collectSkills, skillFolderName } from "./bundle-components.ts";
import { collectServers } from "./bundle-servers.ts";
import { fetchFile, type Repository } from "./code-host.ts";
import { parseComponent } from "./component-text.ts";
import {
  type CloudPluginResolved,
  MAX_COMPONENT_BYTES,
  MAX_COMPONENTS,
  MAX_PLUGIN_BYTES,
  type PluginMembership,
} from "./contracts.ts";
import { type PluginReach, reachOf } from "./reach.ts";
import { locatePluginRoot, MANIFEST, type PluginFolder, parseJson, resolveRefAndTree } from "./repository.ts";
import { parseClaudePluginSource } from "./source.ts";

export interface PluginPreview {
  pluginId: string;
  name: string;
  description: string | null;
  version: string | null;
  source: { owner: string; repo: string; ref: string; dir: string | null };
  components: { type: string; name: string; description: string | null }[];
  reach: PluginReach;
  /**
   * Digest of everything that would be installed. With it, an installation can insist on exactly the previewed plugin.
   */
  digest: string;
  /**
   * Filled through `folder.warn` while the plugin is read. The digest covers neither these nor
   * `version` and `source.ref`, only what goes into `resolved`.
   */
  warnings: string[];
}

export interface ClaudePluginBundle {
  resolved: CloudPluginResolved;
  preview: PluginPreview;
}

const PARALLEL_DOWNLOADS = 6;

/**
 * Reads the manifest first, as it names the plugin and says where its parts lie, then the
 * components, then the servers. Their files all come through one `read`, so they share one size
 * budget, and every step adds to one list of warnings. A component that can't be used costs a
 * warning, while a manifest without a name or a plugin that is too large ends the call with an
 * error.
 */
export async function resolveClaudePluginBundle({
  url,
  ref: explicitRef,
  signal,
}: {
  url: string;
  ref?: string;
  signal?: AbortSignal;
}): Promise<ClaudePluginBundle> {
  const source = parseClaudePluginSource(url);
  const { owner, repo } = source;
  const repository: Repository = { owner, repo, signal };
  const { ref, dir, tree } = await resolveRefAndTree(repository, source, nonBlank(explicitRef));
  const root = locatePluginRoot(tree, dir);
  const warnings: string[] = [];
  let size = 0;
  const read = async (path: string) => {
    const text = await fetchFile(repository, ref, path);
    // A file over its own limit yields undefined and counts as MAX_COMPONENT_BYTES, so oversized
    // files use up the total, too. The sum is taken after the await, in one uninterrupted step, so
    // parallel downloads can't overwrite each other's additions.
    size += text?.length ?? MAX_COMPONENT_BYTES;
    if (size > MAX_PLUGIN_BYTES) throw tooLarge(`${MAX_PLUGIN_BYTES} bytes`);
    return text;
  };
  const folder = { root, files: tree.files, read, warn: (text: string) => void warnings.push(text) };
  if (tree.truncated) {
    folder.warn("GitHub did not list all files of this repository. Parts of the plugin may be missing.");
  }

  const { manifest, name } = await readManifest(folder);
  // Repository acme/tools with the plugin in plugins/one gives `github:acme/tools#plugins/one`.
  // Without a folder, the id ends after the repository's name. The ref isn't part of it, so the
  // same plugin on two branches has one id.
  const pluginId = `github:${owner}/${repo}${dir === null ? "" : `#${dir}`}`;
  const memberships = await readComponents(folder, manifest);
  const mcpServers = await collectServers(folder, manifest);
  if (mcpServers.size > 0) {
    memberships.push(serversMembership(folder, { id: `${pluginId}/mcp`, title: `${name} MCP`, mcpServers }));
  }
  // Also reached if there were components but each was skipped, for instance a single command with
  // malformed front matter.
  if (memberships.length === 0) {
    const message = "This plugin has no MCP servers, skills, commands, or agents TideWell can install.";
    throw new ApiError(400, "plugin_empty", message);
  }

  const description = nonBlank(manifest.description) ?? null;
  const components = memberships
    .map(({ configObject }) => configObject)
    .filter(({ objectType }) => objectType !== "mcp")
    .map(({ objectType, title, description: about }) => ({
      type: objectType,
      name: title,
      description: about,
    }));
  const servers = [...mcpServers.keys()].map((server) => ({ type: "mcp", name: server, description: null }));
  // The digest is taken from the JSON text of this object, so the order of the memberships matters
  // as much as their content. Skills, commands and agents have a stable order because their
  // collectors sort the paths. The current time in `updatedAt` would give each reading another
  // digest.
  const resolved = { plugin: { id: pluginId, name, description, updatedAt: null }, memberships };
  return {
    resolved,
    preview: {
      pluginId,
      name,
      description,
      version: nonBlank(manifest.version) ?? null,
      source: { owner, repo, ref, dir },
      components: [...servers, ...components],
      reach: reachOf(resolved),
      digest: hashToken(JSON.stringify(resolved)),
      warnings,
    },
  };
}

async function readManifest({ root, read, warn }: PluginFolder) {
  const path = root + MANIFEST;
  const manifest = parseJson(await read(path));
  const invalid = (problem: string) => new ApiError(400, "invalid_plugin_manifest", `${path} is ${problem}`);
  // Also refuses valid JSON that is no object, such as `3`, with the same message.
  if (!isRecord(manifest)) throw invalid("not valid JSON");
  const name = nonBlank(manifest.displayName) ?? nonBlank(manifest.name);
  if (!name) throw invalid("missing a plugin name");
  if (manifest.hooks !== undefined) {
    warn("This plugin declares hooks, which TideWell does not support yet. Hooks were skipped.");
  }
  return { manifest, name };
}

async function readComponents(folder: PluginFolder, manifest: JsonRecord): Promise<PluginMembership[]> {
  const { root, files, read, warn } = folder;
  const paths = [...files.keys()];
  const { skills, withExtraFiles } = collectSkills(paths, { root, declared: manifest.skills });
  if (withExtraFiles.length > 0) {
    const names = withExtraFiles.join(", ");
    warn(`Some skills bundle extra files beyond SKILL.md (${names}). Only SKILL.md is installed for now.`);
  }
  const components = [
    ...skills,
    ...collectMarkdown("command", paths, { root, declared: manifest.commands }),
    ...collectMarkdown("agent", paths, { root, declared: manifest.agents }),
  ];
  // Counted before the downloads start, so a plugin with too many components costs no request for
  // their texts. MCP servers don't count.
  if (components.length > MAX_COMPONENTS) {
    throw tooLarge(`${MAX_COMPONENTS} skills, commands and agents`);
  }
  const texts = await mapWithConcurrency(components, PARALLEL_DOWNLOADS, ({ path }) => read(path));
  // Relies on `texts` having the order of `components`, whichever download ends first. An empty
  // list drops a component, and the rest keep their order.
  return components.flatMap((component, index) => {
    const text = texts[index];
    if (text === undefined) {
      warn(`${component.path} is larger than ${MAX_COMPONENT_BYTES} bytes and was skipped.`);
      return [];
    }
    try {
      // Parsed only to get the name and description, and to find malformed front matter before
      // anything is installed. The membership keeps the text as it was downloaded, without the
      // repairs that `parseComponent` makes for reading.
      const { data } = parseComponent(text);
      return [componentMembership(component, { text, data, sha: files.get(component.path) })];
    } catch {
      warn(`${component.path} has malformed front matter and was skipped.`);
      return [];
    }
  });
}

function tooLarge(limit: string): ApiError {
  return new ApiError(400, "plugin_too_large", `This plugin has more than ${limit}.`);
}

function componentMembership(
  { objectType, path }: ComponentPath,
  { text, data, sha }: { text: string; data: JsonRecord; sha: string | undefined },
): PluginMembership {
  const fileName = path.split("/").at(-1) ?? "";
  // `skills/review/SKILL.md` without a name in its front matter becomes "review", and
  // `commands/deploy.md` becomes "deploy". For commands and agents, a name in the front matter is
  // ignored.
  const title =
    objectType === "skill" ? (nonBlank(data.name) ?? skillFolderName(path)) : fileName.replace(/\.md$/, "");
  return membership({
    id: path,
    objectType,
    title,
    description: nonBlank(data.description) ?? null,
    version: { id: sha ?? path, rawSourceText: text, normalizedPayloadJson: null },
  });
}

function serversMembership(
  { root, files }: PluginFolder,
  { id, title, mcpServers }: { id: string; title: string; mcpServers: ReadonlyMap<string, JsonRecord> },
): PluginMembership {
  // A plain object, as JSON.stringify turns a Map into `{}`, and the digest would then miss the
  // servers.
  const normalizedPayloadJson = { mcpServers: Object.fromEntries(mcpServers) };
  const version = { id: files.get(`${root}.mcp.json`) ?? id, rawSourceText: null, normalizedPayloadJson };
  return membership({ id, objectType: "mcp", title, description: null, version });
}

function membership({
  version,
  ...facts
}: {
  id: string;
  objectType: string;
  title: string;
  description: string | null;
  version: PluginMembership["configObject"]["latestVersion"];
}): PluginMembership {
  const configObject = {
    ...facts,
    currentRelativePath: null,
    status: "active",
    updatedAt: null,
    latestVersion: version,
  };
  return { configObjectId: facts.id, configObject };
}
