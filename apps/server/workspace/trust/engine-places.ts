// The places in a workspace's folder, and in those above it, from which the engine reads. If one of them exists, the
// app asks whether the person trusts whoever made the folder. To add a place, add its line to the table.
import { basename, dirname, join, relative } from "node:path";
import { parentsOf } from "@tidewell/base/contain.ts";

export type FindKind =
  | "plugin"
  | "tool"
  | "settings"
  | "text"
  | "agent"
  | "command"
  | "skill"
  /** A list of packages that the engine would install. */
  | "packages"
  /** An entry of ".opencode" whose meaning for the engine nobody knows. */
  | "unknown";

export interface EngineFile {
  kind: FindKind;
  /** Path, mostly from the workspace's folder. An unreadable folder is listed itself, in place of its files. */
  path: string;
}

export interface EnginePlace {
  kind: FindKind;
  /** Paths from the workspace's folder: files, or folders with files of the kind. */
  paths: readonly string[];
  /** Pattern of the files that count in a folder. */
  files?: RegExp;
  /** True if the engine also searches the folders below. */
  isDeep?: boolean;
}

/** Texts that the engine reads in a folder itself. */
export const ROOT_TEXTS = ["AGENTS.md", "CLAUDE.md", "CONTEXT.md"];
export const ENGINE_FILES = ["opencode.jsonc", "opencode.json"];
/** Folders for the engine. From the last two, it reads only the skills. */
export const ENGINE_FOLDERS = [".opencode", ".claude", ".agents"];
/** Folder in ".opencode" for the app's own files, such as the agent's boxes. */
export const OWN_FOLDER = "tidewell";
/** Packages that the engine installs. It loads no code from there by itself. */
export const PACKAGES_FOLDER = ".opencode/node_modules";
/** List of the packages that plugins and tools load. The engine makes one in every folder. */
export const PACKAGE_LIST = ".opencode/package.json";

const SCRIPT = /\.[cm]?[jt]sx?$/;

export const ENGINE_PLACES: readonly EnginePlace[] = [
  { kind: "plugin", paths: inOwnFolder("plugin"), files: SCRIPT },
  { kind: "tool", paths: inOwnFolder("tool"), files: SCRIPT },
  { kind: "settings", paths: [...ENGINE_FILES, ...ENGINE_FILES.map((name) => `.opencode/${name}`)] },
  { kind: "text", paths: ROOT_TEXTS },
  { kind: "agent", paths: [...inOwnFolder("agent"), ...inOwnFolder("mode")], files: /\.md$/i, isDeep: true },
  { kind: "command", paths: inOwnFolder("command"), files: /\.md$/i, isDeep: true },
  {
    kind: "skill",
    paths: [...inOwnFolder("skill"), ".claude/skills", ".agents/skills"],
    files: /^SKILL\.md$/i,
    isDeep: true,
  },
  { kind: "packages", paths: [PACKAGE_LIST] },
];

/**
 * Other entries of ".opencode", which mean nothing to the engine: files of its install, of the app, and notes of the
 * person.
 */
const WITHOUT_MEANING = new RegExp(
  `^(?:${OWN_FOLDER}(?:\\.json)?|node_modules|plans|context|themes?|\\.gitignore|\\.npmrc|package-lock\\.json|npm-shrinkwrap\\.json|bun\\.lockb?|.*\\.(?:md|txt|png|jpe?g|gif|svg|pdf))$`,
  "i",
);

/** Whether the meaning of an entry in ".opencode" is unknown, as no line of the table names it. */
export function isUnknown(name: string): boolean {
  const path = `.opencode/${name}`;
  return !WITHOUT_MEANING.test(name) && !ENGINE_PLACES.some(({ paths }) => paths.includes(path));
}

export function kindOf(path: string): FindKind | undefined {
  const isMeant = ({ paths, files, isDeep }: EnginePlace) => {
    if (!files) return paths.includes(path);
    const folder = dirname(path);
    return (
      files.test(basename(path)) &&
      paths.some((place) => folder === place || (isDeep && folder.startsWith(`${place}/`)))
    );
  };
  return ENGINE_PLACES.find(isMeant)?.kind;
}

/**
 * Returns what the engine finds because of the file at this whole path, whichever folder around it is opened: the file,
 * or the entry of ".opencode" that holds it. Its path is a whole one, too.
 */
export function engineFileAt(path: string): EngineFile | undefined {
  for (const folder of parentsOf(path)) {
    const inFolder = relative(folder, path);
    const kind = kindOf(inFolder);
    if (kind) return { kind, path };
    const [first, name = ""] = inFolder.split("/");
    if (first === ".opencode" && name && isUnknown(name))
      return { kind: "unknown", path: join(folder, first, name) };
  }
  return undefined;
}

/** Whether the engine runs files of this kind, or programs named in them, as soon as it loads a folder. */
export function isProgram(kind: FindKind | undefined): boolean {
  return kind === "plugin" || kind === "tool" || kind === "settings";
}

/** Returns both names: the engine accepts each in the plural, too. */
function inOwnFolder(name: string): string[] {
  return [`.opencode/${name}`, `.opencode/${name}s`];
}
