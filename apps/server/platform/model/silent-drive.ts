// Refuses to look at a workspace whose drive hangs, or to which somebody else's link leads. The workspace comes back by
// itself, with the drive or without the link.
import { askFolder, type FolderAnswer } from "@tidewell/base/answering-folder.ts";
import { ApiError } from "@tidewell/base/errors.ts";

/**
 * Limit for the start, which then goes on without the silent drives. It counts from the first question on, so the start
 * waits only once.
 */
export const START_WAIT_MS = 8_000;

/**
 * Throws if the drive is silent, or if somebody else's link is on the way. Must be called before anything looks at a workspace's folder: that look would last
 * until the drive is back.
 */
export async function requireAnsweringFolder(path: string): Promise<FolderAnswer> {
  const answer = await askFolder(path);
  const { isSilent, foreignLink } = answer;
  if (!isSilent && !foreignLink) return answer;
  const message = foreignLink ? linkIsForeign(path, foreignLink) : driveIsSilent(path);
  throw new ApiError(409, "workspace_inaccessible", message, { path });
}

/** How long after its last answer the drive is asked again. */
const NEXT_QUESTION_MS = 5_000;

/**
 * Runs `work`, and throws if the drive falls silent meanwhile. By itself, the work would last until the drive is back.
 */
export async function whileFolderAnswers<T>(path: string, work: () => T | Promise<T>): Promise<T> {
  await requireAnsweringFolder(path);
  let timer: NodeJS.Timeout | undefined;
  const silence = new Promise<never>((_, reject) => {
    timer = setInterval(() => requireAnsweringFolder(path).catch(reject), NEXT_QUESTION_MS).unref();
  });
  try {
    return await Promise.race([work(), silence]);
  } finally {
    clearInterval(timer);
  }
}

export function driveIsSilent(path: string): string {
  return `The drive with ${path} doesn't answer. As soon as it does, the workspace is back.`;
}

function linkIsForeign(path: string, link: string): string {
  return `${path} isn't opened: ${link} is a link that another user of this computer has made. If you trust where it leads, open that folder itself.`;
}
