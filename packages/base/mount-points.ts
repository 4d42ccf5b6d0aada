// Where other folders are mounted, on Linux. One of the same disk can't be told by its device: what is deleted there is
// deleted where it really lies.
import { readFileSync } from "node:fs";

/** Real paths; none where the system doesn't tell. */
export function mountPoints(list = readList()): ReadonlySet<string> {
  // Blanks and the like are written as "\040".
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
