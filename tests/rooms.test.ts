import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";

const SERVER = "apps/server";

/** From the top down. The programs stand above them all. */
const ROOMS = [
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
];

it("lets a room of the server import from itself and from the rooms below it only", () => {
  const files = readdirSync(SERVER, { recursive: true, encoding: "utf8" });
  const sources = files.filter((file) => file.endsWith(".ts") && !file.includes("node_modules"));
  const upward = sources.flatMap((file) => {
    const imports = readFileSync(join(SERVER, file), "utf8").matchAll(/(?:from|import\() ?"(\.[^"]+)"/g);
    return [...imports]
      .map(([, path = ""]) => join(file, "..", path))
      .filter((target) => !target.startsWith("..") && height(target) < height(file))
      .map((target) => `${file} imports ${target}`);
  });
  expect(sources.length).toBeGreaterThan(200);
  expect(upward).toEqual([]);
});

function height(file: string): number {
  const parts = file.split("/");
  const room = ROOMS.indexOf(parts[0] ?? "");
  if (parts.length > 1 && room < 0) throw new Error(`${file} lies in no room`);
  return room;
}
