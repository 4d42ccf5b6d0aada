/*
 * Checks the order of folders in three apps by reading their source files as text. Relative
 * imports are found with a pattern and resolved against the importing file, and a folder's index
 * in its app's list is its height. An import is reported if it leads out of the app or to a
 * smaller index than the importer's own.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";

/** The rooms of each app from top to bottom. Files above the rooms put them together. */
const ROOMS = {
  "apps/server": [
    "engine-plugins",
    "routes",
    "diagnostics",
    "extensions",
    "organisation",
    "mcp",
    "workspace",
    "engine",
    "core",
    "platform",
  ],
  "apps/desktop": [
    "automation-runner",
    "computer-use",
    "control",
    "menus",
    "browser",
    "terminal",
    "maintenance",
    "updates",
    "files",
    "server",
    "workspaces",
    "organisation",
    "app",
    "bridge",
    "shell",
    "page-scripts",
  ],
  "apps/page/src": ["view", "settings", "terminal", "apps", "files", "cards", "model", "host", "server"],
};

it.each(Object.entries(ROOMS))(
  "lets a room of %s import from itself and from the rooms below it only",
  (app, rooms) => {
    // A file directly in the app's folder gets -1, so it may import from every room, while no room
    // may import it. In apps/server, a file in core (8) that imports one in routes (1) is
    // reported, as 1 < 8.
    const height = (file: string) => {
      const [room = "", ...inside] = file.split("/");
      if (inside.length > 0 && !rooms.includes(room)) throw new Error(`${file} lies in no room`);
      return rooms.indexOf(room);
    };
    const files = readdirSync(app, { recursive: true, encoding: "utf8" });
    const sources = files.filter(
      (file) => /(?<!\.test|\.fixture)\.tsx?$/.test(file) && !file.includes("node_modules"),
    );
    const wrong = sources.flatMap((file) => {
      const imports = readFileSync(join(app, file), "utf8").matchAll(/(?:from|import\(?)\s*"(\.[^"]+)"/g);
      return (
        [...imports]
          .map(([, path = ""]) => join(file, "..", path))
          // Packages outside are imported by name, so a path must not lead there.
          .filter((target) => target.startsWith("..") || height(target) < height(file))
          .map((target) => `${file} imports ${target}`)
      );
    });
    // A scan that finds nothing would pass the next check without having read a file.
    expect(sources.length).toBeGreaterThan(50);
    expect(wrong).toEqual([]);
  },
);
