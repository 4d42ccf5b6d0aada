// The places where other folders are mounted, on Linux. A bind mount on the same disk has the same device number, so
// only this list shows it. Deleting through one would delete files at their real place.
import { readFileSync } from "node:fs";

/** Returns real paths, or none where the system doesn't tell. */
export function mountPoints(list = readList()): ReadonlySet<string> {
  // The list writes blanks and the like as "\040".
  const plain = (text: string) =>
    text.replace(/\\([0-7]{3})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 8)));
  return new Set(list.split("\n").map((line) => plain(line.split(" ")[4] ?? "")));
}

function readList(): string {
  try {
    return readFileSync("/proc/self/mountinfo", "utf8");
  } catch {
    return "";
  }
}
