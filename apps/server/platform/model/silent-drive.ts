// What is said of a workspace whose drive hangs. It comes back by itself, with the drive.
import { askFolder, type FolderAnswer } from "@tidewell/base/answering-folder.ts";
import { ApiError } from "@tidewell/base/errors.ts";

/** The start goes on without drives that take longer. They are counted from the first question on, so it waits once. */
export const START_WAIT_MS = 8_000;

/** To pass before anything looks at a workspace's folder: that look would last until the drive is back. */
export async function requireAnsweringFolder(path: string): Promise<FolderAnswer> {
  const answer = await askFolder(path);
  if (answer.isSilent) throw new ApiError(409, "workspace_inaccessible", driveIsSilent(path), { path });
  return answer;
}

/** How long after the drive's last answer it is asked again. */
const NEXT_QUESTION_MS = 5_000;

/** Also what is under way when the drive begins to hang fails then: by itself it would last as long as that. */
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
