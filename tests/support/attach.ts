// Attaches files as the app's page does.
import { pathToFileURL } from "node:url";
import { expect } from "vitest";
import type { RunningProgram } from "./program.ts";

export interface AttachedCopy {
  path: string;
  /** What a message holds for the file. */
  part: { type: "file"; mime: string; filename: string; url: string };
}

/** Has the server keep a copy of a file for the program's workspace with this number. */
export async function attachCopy(
  { url, ids }: Pick<RunningProgram, "url" | "ids">,
  file: File,
  { original = "", workspace = 0 } = {},
): Promise<AttachedCopy> {
  const body = new FormData();
  body.set("path", original);
  body.set("file", file);
  const headers = { Authorization: "Bearer client-token" };
  const answer = await fetch(`${url}/workspace/${ids[workspace]}/attached-files`, {
    method: "POST",
    body,
    headers,
  });
  expect(answer.status).toBe(200);
  const { path } = Object(await answer.json());
  const part = { mime: file.type || "text/plain", filename: file.name, url: pathToFileURL(path).href };
  return { path, part: { type: "file", ...part } };
}
