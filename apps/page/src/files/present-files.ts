// Finds out which names in the agent's words are files. `Node.js` and `pip install -r notes.txt` only look like some.
import { ask, type ServerAddress } from "../server/request.ts";
import { record } from "../server/values.ts";
import { mark } from "./file-marks.ts";

interface Place {
  address: ServerAddress;
  workspaceId: string;
}

/** The agent may make a file later than it names it. */
const KEPT_MS = 5_000;
const MOST_NAMES = 1_000;
const answers = new Map<string, { askedAt: number; isThere: Promise<boolean> }>();

/** Marks the names below an element that are files of the workspace. */
export function markPresentFiles(text: Element, place: Place): void {
  for (const element of text.querySelectorAll<HTMLElement>("[data-name]")) {
    const { name = "" } = element.dataset;
    void isPresent(name, place).then((isThere) => {
      if (isThere && element.dataset.name === name) mark(element, name);
    });
  }
}

function isPresent(name: string, place: Place): Promise<boolean> {
  const key = `${place.workspaceId} ${name}`;
  const known = answers.get(key);
  if (known && performance.now() - known.askedAt < KEPT_MS) return known.isThere;
  if (answers.size >= MOST_NAMES) answers.clear();
  const isThere = askFor(name, place);
  answers.set(key, { askedAt: performance.now(), isThere });
  return isThere;
}

async function askFor(name: string, { address, workspaceId }: Place): Promise<boolean> {
  // The server tells only of files in the workspace, but the person can open others as well.
  if (/^(?:[a-z]:|~)?[\\/]/i.test(name)) return true;
  const path = `/workspace/${encodeURIComponent(workspaceId)}/files/stat?path=${encodeURIComponent(name)}`;
  return ask(address, "GET", path).then(
    (answer) => record(answer).exists === true,
    () => false,
  );
}
