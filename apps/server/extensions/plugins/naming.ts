// Names for plugins and their components on disk.
import { hashToken } from "@tidewell/base/digests.ts";
import { slugOf } from "@tidewell/base/slug.ts";

/** The greatest length of a skill's name. */
const MAX_NAME_LENGTH = 64;
const HASH_LENGTH = 8;
const FOLDER_ENDING = "-plugin";

type IsTaken = (name: string) => boolean | Promise<boolean>;

/**
 * Makes a name from the title. If that is empty or taken, the name gets a short hash of the id, which is the same each
 * time.
 */
export async function componentName(title: string, id: string, isTaken: IsTaken): Promise<string> {
  const slug = cut(slugOf(title), MAX_NAME_LENGTH);
  for (let attempt = 0; ; attempt += 1) {
    const name = attempt === 0 ? slug : withHash(slug, `${id}\n${attempt}`);
    if (name && !(await isTaken(name))) return name;
  }
}

export async function pluginFolderName(name: string, id: string, isTaken: IsTaken): Promise<string> {
  const slug = slugOf(name);
  const plain = slug.endsWith(FOLDER_ENDING) ? slug.slice(0, -FOLDER_ENDING.length) : slug;
  return (await componentName(plain, id, (found) => isTaken(found + FOLDER_ENDING))) + FOLDER_ENDING;
}

function withHash(slug: string, id: string): string {
  const hash = hashToken(id).slice(0, HASH_LENGTH);
  return slug ? `${cut(slug, MAX_NAME_LENGTH - HASH_LENGTH - 1)}-${hash}` : hash;
}

function cut(slug: string, length: number): string {
  return slug.slice(0, length).replace(/-$/, "");
}
