// The places from which the engine reads in a workspace's folder, and in those above it. Whatever lies in one of them
// has the app ask whether the person trusts whoever made the folder. To add a place, add its line to the table.
import { basename, dirname } from "node:path";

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
  /** Nobody knows what the engine makes of it. */
  | "unknown";

export interface EnginePlace {
  kind: FindKind;
  /** Files, or folders with files of the kind; from the workspace's folder. */
  paths: readonly string[];
  /** Which files count in a folder. */
  files?: RegExp;
  /** It also looks for them in the folders below. */
  isDeep?: boolean;
}

/** Read in a folder itself. */
export const ROOT_TEXTS = ["AGENTS.md", "CLAUDE.md", "CONTEXT.md"];
export const ENGINE_FILES = ["opencode.jsonc", "opencode.json"];
/** Of the last two it reads only the skills. */
export const ENGINE_FOLDERS = [".opencode", ".claude", ".agents"];
/** In ".opencode", for the app's own files, such as the agent's boxes. */
export const OWN_FOLDER = "tidewell";
/** Installed by the engine. It loads no code from there by itself. */
export const PACKAGES_FOLDER = ".opencode/node_modules";
/** Names the packages that plugins and tools load. The engine makes one in every folder. */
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

/** What else lies in ".opencode" and means nothing to the engine: its install, the app, and the person's notes. */
const WITHOUT_MEANING = new RegExp(
  `^(?:${OWN_FOLDER}(?:\\.json)?|node_modules|plans|context|themes?|\\.gitignore|\\.npmrc|package-lock\\.json|npm-shrinkwrap\\.json|bun\\.lockb?|.*\\.(?:md|txt|png|jpe?g|gif|svg|pdf))$`,
  "i",
);

/** Of an entry of ".opencode" that no line of the table names, nobody knows what the engine makes of it. */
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

/** The engine runs these as soon as it loads a folder, or starts what they name. */
export function isProgram(kind: FindKind | undefined): boolean {
  return kind === "plugin" || kind === "tool" || kind === "settings";
}

/** The engine takes each of its names in the plural as well. */
function inOwnFolder(name: string): string[] {
  return [`.opencode/${name}`, `.opencode/${name}s`];
}
