/*
 * Runs the upload actions on real files in a test home, with a made-up cloud entry and a transport
 * that sends nothing over the network. What the transport receives, and what the call returns or
 * throws, shows how far an upload got. The later tests skip the upload and ask
 * `resolveAuthorizedFile` directly which paths may be read, and under which root.
 */
import { mkdir, realpath, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { addCopy } from "../../engine/calls/kept-copies.ts";
import { buildWorkspaceInfos } from "../../platform/model/workspace-records.ts";
import { testHome } from "../../platform/store/store.fixture.ts";
import { type CloudUploadOptions, callTideWellCloudUploadAction } from "./cloud-uploads.ts";
import { resolveAuthorizedFile } from "./workspace-files.ts";

/**
 * The trailing slash and the query must not reach the upload address: only the origin and `/org`
 * stay in front of the suffix.
 */
const ENTRY = {
  url: "https://cloud.example/org/mcp/agent/?a=1",
  headers: { authorization: "Bearer member" },
};

/**
 * One set of arguments serves both actions, as Drive reads `path` and Gmail reads `paths`. The
 * options are spread last, so a test can replace `readCloudMcp` too.
 */
async function startUpload(action: string, options: CloudUploadOptions) {
  const { folder, config } = testHome();
  config.authorizedRoots.push(folder);
  await writeFile(join(folder, "a.txt"), "A");
  const args = { path: "a.txt", paths: ["a.txt"] };
  const call = { action, args, context: {} };
  return callTideWellCloudUploadAction(config, call, { readCloudMcp: async () => ENTRY, ...options });
}

test("a draft that is cancelled in time is never sent, and one on its way is broken off", async () => {
  const action = "gmail_create_draft_with_attachments";
  const sent: string[] = [];
  const leaving = new AbortController();
  const fetchImpl: CloudUploadOptions["fetchImpl"] = async (url, init) => {
    sent.push(`${url}`);
    // Aborts while the request is under way. The caller's own reason, "left", must come out, not
    // the error for an unknown outcome.
    leaving.abort(new Error("left"));
    init?.signal?.throwIfAborted();
    return new Response("{}");
  };
  await expect(startUpload(action, { fetchImpl, signal: leaving.signal })).rejects.toThrow("left");
  expect(sent).toEqual(["https://cloud.example/org/v1/direct-uploads/google-workspace/gmail-drafts"]);

  const whileReading = new AbortController();
  const readCloudMcp = async () => {
    // Here the abort falls between the two checks in `send`, so the second one has to catch it.
    whileReading.abort();
    return ENTRY;
  };
  const cancelled = { code: "gmail_attachment_cancelled", status: 499 };
  const late = startUpload(action, { fetchImpl, readCloudMcp, signal: whileReading.signal });
  await expect(late).rejects.toMatchObject(cancelled);
  // This signal was aborted before the call, so the check ahead of the first file refuses it.
  await expect(startUpload(action, { fetchImpl, signal: leaving.signal })).rejects.toMatchObject(cancelled);
  expect(sent).toHaveLength(1);

  // The same aborted signal doesn't stop a Drive upload. The answer `null` is valid JSON but
  // empty, so it becomes `{ ok: true }`.
  const drive = await startUpload("drive_upload_file", {
    signal: leaving.signal,
    fetchImpl: async () => new Response("null"),
  });
  expect(drive).toEqual({ ok: true });
});

test("a connection that never came about is no unknown outcome", async () => {
  const refused = new TypeError("fetch failed", {
    cause: Object.assign(new Error("no"), { code: "ECONNREFUSED" }),
  });
  // The code sits on the cause, not on the error itself. `toBe` demands the very same error,
  // unwrapped.
  const upload = startUpload("drive_upload_file", { fetchImpl: () => Promise.reject(refused) });
  await expect(upload).rejects.toBe(refused);
});

test("a remote workspace's path opens no folder of this computer", async () => {
  // The authorised root lies elsewhere, so only the workspace record can open the file.
  const { folder, config } = testHome({ authorizedRoots: ["/elsewhere"] });
  const file = join(folder, "a.txt");
  await writeFile(file, "A");
  const find = (workspaceType: "local" | "remote") => {
    const workspaces = buildWorkspaceInfos([{ path: folder, workspaceType }], folder);
    return resolveAuthorizedFile({ ...config, workspaces }, {}, file);
  };
  expect(await find("local")).toMatchObject({ root: await realpath(folder) });
  await expect(find("remote")).rejects.toMatchObject({ code: "file_not_found" });
});

test("a file of an authorised folder is found also where a link leads to that folder", async () => {
  const { folder, config } = testHome();
  await mkdir(join(folder, "disk"));
  await writeFile(join(folder, "disk/a.txt"), "A");
  await symlink("disk", join(folder, "link"));
  // "one" and "two" don't exist: missing roots must not end the search before "link" is reached.
  const authorizedRoots = ["one", "two", "link"].map((name) => join(folder, name));
  const found = resolveAuthorizedFile({ ...config, authorizedRoots }, {}, join(folder, "link/a.txt"));
  expect(await found).toMatchObject({ root: join(await realpath(folder), "disk") });
});

test("of attached files, only those of the caller's workspace may be sent, and nothing beside them", async () => {
  const { folder, config } = testHome();
  const [own, other] = [join(folder, "own"), join(folder, "other")];
  const authorizedRoots = [own, other];
  for (const root of authorizedRoots) await mkdir(root);
  const attach = (root: string) =>
    addCopy(root, { name: "a.csv", original: "/a.csv", bring: (path) => writeFile(path, "1") });
  const [copy, others] = [await attach(own), await attach(other)];
  // In turn, these links lead to the other workspace's copy, to `original` beside the copy's
  // folder, and from the workspace to its own copy.
  const links = [join(dirname(copy), "b.csv"), join(dirname(copy), "c.csv"), join(own, "d.csv")];
  for (const [index, target] of [others, join(copy, "../../original"), copy].entries())
    await symlink(target, links[index] ?? "");
  const find = (path: string) =>
    resolveAuthorizedFile({ ...config, authorizedRoots }, { directory: own }, path);
  // The root is the folder of this one copy, not the workspace.
  expect(await find(copy)).toEqual({ path: await realpath(copy), root: await realpath(dirname(copy)) });
  for (const path of [others, join(copy, "../../original"), join(copy, "../../state"), ...links])
    await expect(find(path), path).rejects.toMatchObject({ code: "file_not_found" });
});
