import { existsSync, readlinkSync } from "node:fs";

/** The script that starts the one-file app holds its own file open under this number. */
const OWN_FILE = "/proc/self/fd/7";

/** Returns where the program that the person has started lies now, as they may have moved it since. */
export function presentPlace(program: string): string {
  if (existsSync(program)) return program;
  try {
    const moved = readlinkSync(OWN_FILE);
    return existsSync(moved) ? moved : program;
  } catch {
    return program;
  }
}
