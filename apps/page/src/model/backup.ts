// A second copy of what the page remembers. The browser writes its storage to the disk only now and then, and what a
// person has just written would be lost with it when the app is killed. The copy is there within a moment. It is a file
// of its own, so that nothing is left of what is deleted, as there would be in a database.

const DATABASE = "velmora";
const TABLE = "memory";
const KEY = "copy";
/** How many changes there have been. The storage is older than its copy if it knows of fewer. */
const COUNT = "velmora-changes";
const PAUSE_MS = 300;

interface Copy {
  count: number;
  values: Record<string, string>;
}

/**
 * `names` gives what the storage holds now. If it turns out to be older than its copy it becomes as the copy is, and
 * `onRestored` hears of it. The answer is to be called after each change.
 */
export function createBackup(storage: Storage, names: () => string[], onRestored: () => void): () => void {
  const countAtStart = Number(storage.getItem(COUNT));
  let isDue = false;

  const opened = open().then(async (database) => {
    const { count, values } = await read(database);
    if (count <= countAtStart) return database;
    for (const name of names()) if (!Object.hasOwn(values, name)) storage.removeItem(name);
    for (const [name, value] of Object.entries(values)) storage.setItem(name, value);
    storage.setItem(COUNT, String(count));
    onRestored();
    return undefined;
  });
  const write = async () => {
    const database = await opened;
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    isDue = false;
    const values = Object.fromEntries(names().map((name) => [name, storage.getItem(name) ?? ""]));
    const copy: Copy = { count: Number(storage.getItem(COUNT)), values };
    const table = database?.transaction(TABLE, "readwrite").objectStore(TABLE);
    table?.put(new Blob([JSON.stringify(copy)]), KEY);
  };
  // Where there is no such database, or no room, the storage alone has to do.
  const writeSoon = () => {
    if (!isDue) write().catch(() => {});
    isDue = true;
  };
  opened.catch(() => {});

  return () => {
    try {
      storage.setItem(COUNT, String(Number(storage.getItem(COUNT)) + 1));
      writeSoon();
    } catch {}
  };
}

async function open(): Promise<IDBDatabase> {
  const opening = indexedDB.open(DATABASE, 1);
  opening.onupgradeneeded = () => opening.result.createObjectStore(TABLE);
  const database = await resultOf(opening);
  // Whoever clears the profile must not wait for this page.
  database.onversionchange = () => database.close();
  return database;
}

async function read(database: IDBDatabase): Promise<Copy> {
  const copy: unknown = await resultOf(database.transaction(TABLE).objectStore(TABLE).get(KEY));
  return copy instanceof Blob ? JSON.parse(await copy.text()) : { count: 0, values: {} };
}

function resultOf<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
