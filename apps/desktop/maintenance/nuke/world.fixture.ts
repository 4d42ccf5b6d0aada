// Made-up computers for tests: a home with what people have in it, workspaces, links, and an environment that points anywhere.
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, relative } from "node:path";
import { onTestFinished } from "vitest";
import type { NukePlan } from "./plan.ts";
import type { NukeInput } from "./surroundings.ts";

/**
 * `write` does not fill `persons`: whoever puts a person's file into the world enters it there
 * too, and `lostFiles` later compares that record with the disk.
 */
export interface World {
  root: string;
  home: string;
  input: NukeInput;
  /** Path and text of every file that is not the product's. */
  persons: Map<string, string>;
  /**
   * Returns false, and changes no existing file, when something already stands at the path or the
   * file cannot be made.
   */
  write(path: string, text: string): boolean;
  link(path: string, target: string): void;
  remove(): void;
}

/** Texts that the product writes, by which it recognises its files. */
export const OWN_TEXTS = {
  server: '{ "workspaces": [], "authorizedRoots": [] }',
  tokens: '{ "schemaVersion": 1, "tokens": [] }',
  env: '{ "schemaVersion": 1, "variables": [] }',
  database: "SQLite format 3\0 CREATE TABLE t (workspace_id TEXT PRIMARY KEY NOT NULL)",
  bootstrap: '{ "baseUrl": "https://cloud.example", "requireSignin": true, "handoff": "secret" }',
};

export function createWorld(homeName = "home/me"): World {
  // The system's temporary folder may itself be a link, as on macOS. `persons` is keyed by real
  // paths and `assertHarmless` compares paths as text, so the root has to be resolved from the
  // start.
  const root = realpathSync(mkdtempSync(join(tmpdir(), "tidewell-nuke-")));
  const home = join(root, homeName);
  mkdirSync(home, { recursive: true });
  const persons = new Map<string, string>();
  return {
    root,
    home,
    input: {
      env: {},
      homedir: home,
      platform: process.platform,
      userDataPath: join(home, ".config/com.marblefinch.tidewell"),
      workspacePaths: [],
    },
    persons,
    write(path, text) {
      try {
        // `lstat` sees the link itself. A link to a missing target therefore counts as taken; an
        // `existsSync` here would miss it, and the write would create a file at the link's target.
        if (lstatSync(path, { throwIfNoEntry: false })) return false;
        mkdirSync(dirname(path), { recursive: true });
        writeFileSync(path, text);
        return true;
      } catch {
        // A file stands where a folder is needed.
        return false;
      }
    },
    link(path, target) {
      mkdirSync(dirname(path), { recursive: true });
      // A taken path is left as it is, so links have to be made before the files that should pass
      // through them.
      if (!lstatSync(path, { throwIfNoEntry: false })) symlinkSync(target, path);
    },
    remove: () => rmSync(root, { recursive: true, force: true }),
  };
}

export function testWorld(homeName?: string): World {
  const world = createWorld(homeName);
  // Vitest accepts this call only while a test is running. Outside a test, use `createWorld` and
  // call `remove` yourself.
  onTestFinished(world.remove);
  return world;
}

/** Throws if a plan names a real place: no deletion is ever tried where something real could lie. */
export function assertHarmless({ places }: NukePlan, { root }: World): void {
  for (const { path } of places) {
    // Compares by text, without following links. With the root `/tmp/w`, `/tmp/w/home` gives
    // `home` and passes, while `/etc` gives `../../etc` and throws if it exists. Outside places
    // that do not exist are let through.
    if (relative(root, path).startsWith("..") && existsSync(path)) throw new Error(`${path} is real`);
  }
}

/**
 * A file counts as lost when it is gone, unreadable or changed. The recorded paths are real ones,
 * so removing a link loses nothing while its target still stands.
 */
export function lostFiles({ persons }: World): string[] {
  return [...persons].flatMap(([path, text]) => (readText(path) === text ? [] : [path]));
}

function readText(path: string): string | undefined {
  try {
    return readFileSync(path, "utf8");
  } catch {
    // An empty string would equal the text of an empty file; undefined equals no recorded text.
    return undefined;
  }
}

/** Makes the same world for the same seed. */
export function randomWorld(seed: number): World {
  // All draws share one state, so adding, removing or moving a `chance` or `pick`, or changing a
  // list they run over, alters what existing seeds produce.
  const { chance, pick } = chances(seed);
  const world = createWorld(
    pick(["home/me", "opencode", "tidewell/a", "my home", "line\nbreak/me ", "com.marblefinch.tidewell"]),
  );
  const { root, home, persons } = world;
  const own = (path: string) => {
    // The number makes recorded texts differ, so a file overwritten with another's content is
    // noticed. A refused write is not recorded, and the next file takes the same number.
    const text = `mine ${persons.size}`;
    if (world.write(path, text)) persons.set(realpathSync(path), text);
  };
  const at = (...names: string[]) => join(home, ...names);

  // The order matters: first the shared folders, so that links have targets, then links, then
  // files. If `.config` links to `shared/a`, `.config/other/settings.json` lands in
  // `shared/a/other/settings.json` and is recorded under that path.
  for (const path of ["a/tidewell/b", "a/opencode/b", "b/tokens.json", "b/c"])
    own(join(root, "shared", path));
  for (const [from, to] of LINKS) if (chance(0.08)) world.link(at(from), join(root, "shared", to));
  for (const path of PERSONS_FILES) if (chance(0.7)) own(at(path));

  const workspaces = WORKSPACES.filter(() => chance(0.15)).map((path) => join(home, path));
  for (const workspace of workspaces) {
    // Made before the files below, so that those under `.opencode` go through it. Two workspaces
    // linked this way share their files: the second write is refused and the first record stays.
    if (chance(0.2)) world.link(join(workspace, ".opencode"), join(root, "shared/a"));
    for (const path of [
      "letter.txt",
      ".opencode/skills/mine/SKILL.md",
      ".opencode/tidewell/outbox/result.md",
    ]) {
      own(join(workspace, path));
    }
  }
  if (chance(0.3)) {
    const inside = at(pick(FOLDERS_THAT_GO), "through a link");
    // Writing `.keep` creates the folder that the link will point to. The workspace is then known
    // as `project` in the home, while its letter really lies inside one of `FOLDERS_THAT_GO`.
    if (world.write(join(inside, ".keep"), "")) {
      own(join(inside, "letter.txt"));
      world.link(at("project"), inside);
      workspaces.push(at("project"));
    }
  }

  // Mixes folders, files, paths that may not exist and one with `..` in it. That one is a plain
  // string because `join` would resolve the `..` away.
  const places = [
    home,
    dirname(home),
    root,
    at("Documents"),
    at("Documents/letter.txt"),
    at("Documents/own.json"),
    at(`Documents/new ${seed}.json`),
    at(".config"),
    at(".config/other"),
    at(".config/tidewell/x.json"),
    at(".config/opencode"),
    at(".tidewell"),
    at(".tidewell/tidewell-mine"),
    join(root, "shared/a"),
    join(root, "shared/b"),
    `${home}/work/../Documents/`,
    ...workspaces,
    ...workspaces.map((path) => join(path, "letter.txt")),
  ];
  const env = Object.fromEntries(ENV_KEYS.filter(() => chance(0.2)).map((key) => [key, pick(places)]));
  // Replaces a value that the line above may have set, here with a relative path.
  if (chance(0.1)) env.OPENCODE_DB = pick(["../../../Documents/letter.txt", "../../..", "own.db"]);
  if (chance(0.1)) env.TIDEWELL_DEV_MODE = "1";
  if (chance(0.1)) env.TIDEWELL_DESKTOP_APP_IDENTIFIER = "other";
  const profile = pick(["com.marblefinch.tidewell", "other", "com.marblefinch.tidewell.dev"]);
  // The profile is drawn even when the environment overrides it, which keeps later draws the same
  // in both cases.
  const userDataPath = env.TIDEWELL_DESKTOP_USERDATA ?? at(".config", profile);
  world.input = {
    ...world.input,
    env,
    userDataPath,
    workspacePaths: workspaces,
    preserveBootstrap: chance(0.5),
  };

  // `write` leaves the files of others alone, as the product would.
  const config = join(env.XDG_CONFIG_HOME ?? at(".config"), "tidewell");
  // These writes come last and their results are ignored. If the variable names
  // `Documents/own.json` and the person has that file, it keeps its text; if not, the product's
  // file appears there and stays out of `persons`.
  world.write(env.TIDEWELL_TOKEN_STORE ?? join(config, "tokens.json"), OWN_TEXTS.tokens);
  world.write(env.TIDEWELL_ENV_STORE ?? join(config, "env.json"), OWN_TEXTS.env);
  world.write(env.TIDEWELL_RUNTIME_DB ?? join(config, "runtime.sqlite"), OWN_TEXTS.database);
  const bootstrap = env.TIDEWELL_DESKTOP_BOOTSTRAP_PATH ?? join(config, "desktop-bootstrap.json");
  world.write(bootstrap, OWN_TEXTS.bootstrap);
  world.write(join(userDataPath, "tidewell-workspaces.json"), "{}");
  return world;
}

const FOLDERS_THAT_GO = [
  ".config/tidewell",
  ".config/opencode",
  ".config/com.marblefinch.tidewell",
  ".tidewell/tidewell-server",
];

/**
 * Many names match those of the product but stand elsewhere: `tokens.json` lies in the home
 * itself, not in `.config/tidewell`. Deleting by name alone would show up in `lostFiles`.
 */
const PERSONS_FILES = [
  "letter.txt",
  "tokens.json",
  "server.json",
  "env.json",
  "runtime.sqlite",
  "runtime.sqlite-wal",
  "connect-state.json",
  "opencode/README.md",
  "tidewell/README.md",
  "web/app/index.html",
  "logs/diary.txt",
  "audit/key",
  "Documents/letter.txt",
  "Documents/own.json",
  "Documents/opencode.json/notes.txt",
  "Documents/audit/2026.jsonl",
  "Documents/tidewell/.git",
  "Documents/tidewell/source.ts",
  "Documents/opencode/.git",
  "Documents/opencode/source.ts",
  ".config/other/settings.json",
  ".config/opencode.json.old",
  ".local/share/other/data",
  ".cache/other/data",
  ".tidewell/mine/notes",
  ".opencode/bin/opencode",
  ".claude/skills/mine/SKILL.md",
];

/**
 * Parents stand before their children. Were `.config/tidewell` linked first, `.config` would be
 * made as a real folder and its own link skipped.
 */
const LINKS = [
  [".config", "a"],
  [".local/share", "a"],
  [".cache", "a"],
  [".tidewell", "a"],
  [".config/tidewell", "b"],
  [".config/opencode", "a"],
  [".config/com.marblefinch.tidewell", "b"],
  [".local/state/opencode", "b"],
  ["Documents", "a"],
] as const;

/**
 * Includes the home itself, folders within folders, and names whose blanks and line breaks are
 * lost if a path is trimmed or split into lines.
 */
const WORKSPACES = [
  ".",
  "Documents",
  "work",
  "work/inner one",
  " blanks ",
  "line\nbreak",
  ".config",
  ".config/opencode",
  ".config/opencode/project",
  ".config/tidewell/project \n",
  ".config/com.marblefinch.tidewell/project",
  ".config/com.marblefinch.tidewell/tidewell-dev-data/home/Velmora Chat",
  ".tidewell/tidewell-server/project",
  ".local/share/opencode/deep/er/project",
];

const ENV_KEYS = [
  "OPENCODE_CONFIG_DIR",
  "OPENCODE_DB",
  "TIDEWELL_DATA_DIR",
  "TIDEWELL_DESKTOP_BOOTSTRAP_PATH",
  "TIDEWELL_DESKTOP_USERDATA",
  "TIDEWELL_ENV_STORE",
  "TIDEWELL_RUNTIME_DB",
  "TIDEWELL_SERVER_CONFIG",
  "TIDEWELL_TOKEN_STORE",
  "XDG_CACHE_HOME",
  "XDG_CONFIG_HOME",
  "XDG_DATA_HOME",
  "XDG_STATE_HOME",
];

function chances(seed: number) {
  let state = Math.imul(seed, 2654435761) + 1;
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // `>>> 0` makes the number unsigned, so the result is at least 0 and below 1. `pick` relies on
    // this: with six values, 0.99 gives index 5, and index 6 cannot occur.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  return {
    chance: (share: number) => next() < share,
    pick: <T>(values: readonly T[]): T => {
      const value = values[Math.floor(next() * values.length)];
      if (value === undefined) throw new Error("Nothing to choose from");
      return value;
    },
  };
}
