// Finds out which names in the agent's words are files. `Node.js` and `pip install -r notes.txt` only look like some.
import { ask, type ServerAddress } from "../server/request.ts";
import { record } from "../server/values.ts";
import { canOpenFiles, mark } from "./file-marks.ts";

interface Place {
  address: ServerAddress;
  workspaceId: string;
}

/**
 * For each text of the agent, which names in it are files. The next text asks again for the same name, as the agent may
 * have made the file since.
 */
const answers = new WeakMap<Element, Map<string, Promise<boolean>>>();
/** One question at a time: the page has few connections to the server, and the person needs them. */
let last: Promise<unknown> = Promise.resolve();

/** Marks the names below an element that are files of the workspace. */
export function markPresentFiles(text: Element, place: Place): void {
  if (!canOpenFiles) return;
  const known = answers.get(text) ?? new Map<string, Promise<boolean>>();
  answers.set(text, known);
  for (const element of text.querySelectorAll<HTMLElement>("[data-name]:not([data-file])")) {
    const { name = "" } = element.dataset;
    const isThere = known.get(name) ?? last.then(() => isPresent(name, place));
    if (!known.has(name)) last = isThere;
    known.set(name, isThere);
    void isThere.then((answer) => {
      if (answer) mark(element, name);
    });
  }
}

async function isPresent(name: string, { address, workspaceId }: Place): Promise<boolean> {
  // The server tells only of files in the workspace, but the person can open others as well.
  if (/^(?:[a-z]:|~)?[\\/]/i.test(name)) return true;
  const path = `/workspace/${encodeURIComponent(workspaceId)}/files/stat?path=${encodeURIComponent(name)}`;
  return ask(address, "GET", path).then(
    (answer) => record(answer).exists === true,
    () => false,
  );
}
