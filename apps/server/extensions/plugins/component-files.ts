// Decides which file each component of a plugin becomes.
import { join } from "node:path";
import { ENGINE_COMMANDS, namedCommands } from "../../workspace/resources/command-names.ts";
import { listSkills } from "../../workspace/resources/skills.ts";
import { agentText, type ComponentSource, commandText, skillText } from "./component-text.ts";
import { type CloudPluginResolved, MAX_COMPONENT_BYTES, type PluginMembership } from "./contracts.ts";
import { componentName, pluginFolderName } from "./naming.ts";
import { isThere, type PlacedFile } from "./placed-files.ts";

interface Kind {
  folder: string;
  fileOf: (name: string) => string;
  textOf: (source: ComponentSource) => string;
}

const markdown = (name: string) => `${name}.md`;
const SKILL_FILE = "SKILL.md";

const KINDS = new Map<string, Kind>([
  ["skill", { folder: ".opencode/skills", fileOf: (name) => `${name}/${SKILL_FILE}`, textOf: skillText }],
  ["agent", { folder: ".opencode/agents", fileOf: markdown, textOf: agentText }],
  ["command", { folder: ".opencode/commands", fileOf: markdown, textOf: commandText }],
  ["context", { folder: ".opencode/context", fileOf: markdown, textOf: ({ text }) => text }],
]);

export interface FilePlan {
  files: Map<PluginMembership, PlacedFile>;
  warnings: string[];
}

/** What lies in a workspace and doesn't belong to the plugin. */
interface Others {
  /** Whether such a folder or file lies at this path. */
  has(path: string): Promise<boolean>;
  /** Names that are taken, by the kind of component. */
  names: ReadonlyMap<string, ReadonlySet<string>>;
}

/** A component that can't be installed is left out and costs a warning. `ownPaths` are the plugin's files so far. */
export async function planFiles(
  root: string,
  resolved: CloudPluginResolved,
  ownPaths: ReadonlySet<string>,
): Promise<FilePlan> {
  const own = new Set([...ownPaths].flatMap((path) => [path, path.split("/", 3).join("/")]));
  const has = async (path: string) => !own.has(path) && (await isThere(root, path));
  return planBeside({ has, names: await namesOfOthers(root, ownPaths) }, resolved);
}

/** Returns the files as they would be in an empty workspace, where no name is taken. */
export async function plainFiles(resolved: CloudPluginResolved): Promise<PlacedFile[]> {
  const { files } = await planBeside({ has: async () => false, names: new Map() }, resolved);
  return [...files.values()];
}

async function planBeside(others: Others, { plugin, memberships }: CloudPluginResolved): Promise<FilePlan> {
  const files: FilePlan["files"] = new Map();
  const warnings: string[] = [];
  const folderOfPlugin = await pluginFolderName(plugin.name, plugin.id, async (name) => {
    for (const { folder } of KINDS.values()) if (await others.has(`${folder}/${name}`)) return true;
    return false;
  });
  const planned = new Set<string>();

  for (const membership of memberships) {
    const { configObjectId, configObject } = membership;
    const { objectType, title, description, latestVersion } = configObject;
    if (objectType === "mcp") continue;
    const skip = (reason: string) =>
      warnings.push(`Component "${title}" (${objectType}) could not be installed: ${reason}.`);
    const kind = KINDS.get(objectType);
    const text = latestVersion?.rawSourceText;
    if (!kind || !text) {
      skip(kind ? "it has no text" : "TideWell does not know this kind of component");
      continue;
    }
    const pathOf = (name: string) => `${kind.folder}/${folderOfPlugin}/${kind.fileOf(name)}`;
    const name = await componentName(title, configObjectId, async (found) => {
      const path = pathOf(found);
      return planned.has(path) || others.names.get(objectType)?.has(found) === true || others.has(path);
    });
    const content = readable(() => kind.textOf({ name, text, title, description }));
    if (content === undefined || Buffer.byteLength(content) > MAX_COMPONENT_BYTES) {
      skip(content === undefined ? "its front matter is malformed" : "it is too large");
      continue;
    }
    planned.add(pathOf(name));
    files.set(membership, { path: pathOf(name), content });
  }
  return { files, warnings };
}

/**
 * Returns names in use, by kind. If two skills or commands share a name, only one is ever used. "/name" calls skills,
 * too.
 */
async function namesOfOthers(root: string, ownPaths: ReadonlySet<string>): Promise<Map<string, Set<string>>> {
  const own = new Set([...ownPaths].map((path) => join(root, path)));
  const names = (items: readonly { name: string; path: string }[]) =>
    items.filter(({ path }) => !own.has(path)).map(({ name }) => name);
  const [skills, commands] = await Promise.all([listSkills(root, true), namedCommands(root)]);
  return new Map([
    ["skill", new Set(names(skills))],
    ["command", new Set([...names(skills), ...names(commands), ...ENGINE_COMMANDS])],
  ]);
}

function readable(render: () => string): string | undefined {
  try {
    return render();
  } catch {
    return undefined;
  }
}
