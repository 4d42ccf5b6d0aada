// The places from which the engine, and the install of packages that it does in every ".opencode", read: in a
// workspace's folder and in those above it. Whoever guards them reads this table.

/** What the engine makes of a file. */
export type Use =
  | "settings"
  | "code"
  | "agent"
  | "command"
  | "skill"
  /** Words. */
  | "text"
  /** The list of what is installed beside it. */
  | "packages"
  /** Nothing. */
  | "none";

/** The files that it reads in a folder itself. */
export const ROOT_TEXTS = ["AGENTS.md", "CLAUDE.md", "CONTEXT.md"];
export const ENGINE_FILES = ["opencode.jsonc", "opencode.json"];
/** The folders. Of the last two it reads only the skills. */
export const ENGINE_FOLDERS = [".opencode", ".claude", ".agents"];
export const SKILL_FOLDERS = [".claude/skills", ".agents/skills"];
/** In ".opencode", for the app's own files, such as the agent's boxes. */
export const OWN_FOLDER = "tidewell";
/** Installed by the engine. It loads no code from there by itself. */
export const PACKAGES_FOLDER = ".opencode/node_modules";

/** By path from the folder, the first that fits. What fits none may mean anything to the engine. */
const USES: readonly (readonly [places: RegExp, use: Use])[] = [
  [/^(?:\.opencode\/)?opencode\.jsonc?$/, "settings"],
  [/^\.opencode\/package\.json$/, "packages"],
  [/^\.opencode\/(?:plugins?|tools?)\/(?:.*\/)?node_modules\//, "none"],
  [/^\.opencode\/(?:plugins?|tools?)\//, "code"],
  [/^\.opencode\/(?:agents?|modes?)\/.*\.md$/i, "agent"],
  [/^\.opencode\/commands?\/.*\.md$/i, "command"],
  [/^\.(?:opencode\/skills?|(?:claude|agents)\/skills)\/(?:.*\/)?SKILL\.md$/i, "skill"],
  [/^\.opencode\/(?:agents?|modes?|commands?|skills?|context|themes?)\//, "none"],
  [/^\.(?:claude|agents)\//, "none"],
  [/^\.opencode\/(?:tidewell|node_modules)(?:\/|\.json$)/, "none"],
  // The engine is started so that its installs pass over these.
  [/^\.opencode\/(?:\.npmrc|package-lock\.json|npm-shrinkwrap\.json|bun\.lockb?|\.gitignore)$/, "none"],
  // Plans, notes and whatever else people keep there.
  [/\.(?:txt|png|jpe?g|gif|svg|pdf)$/i, "none"],
  [/\.md$/i, "text"],
];

export function useOf(path: string): Use | undefined {
  return USES.find(([places]) => places.test(path))?.[1];
}
