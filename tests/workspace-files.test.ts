// Clients upload, browse, read and change the files of a workspace, and never what lies outside.
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { chmod, mkdir, readdir, readFile, rename, rm, stat, symlink, writeFile } from "node:fs/promises";
import { type ClientRequest, type IncomingMessage, request } from "node:http";
import { dirname, join } from "node:path";
import { describe, expect, test, vi } from "vitest";
import { pinnedSearchProgram } from "../scripts/pinned-programs.mjs";
import { type Answer, startTestServer, type TestServer, until } from "./support/server.ts";

/**
 * Relative to the workspace folder. Unfinished uploads lie one level higher, in
 * `.opencode/tidewell`, so a listing of this folder can show finished files only.
 */
const INBOX = ".opencode/tidewell/inbox";

/**
 * Writes straight to disk, past the server, so neither approvals nor upload limits apply. Paths
 * are joined to the workspace folder and may climb out of it with "../", which one test uses to
 * prepare a foreign folder.
 */
async function put(server: TestServer, files: Record<string, string>): Promise<void> {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(server.folder, path)), { recursive: true });
    await writeFile(join(server.folder, path), content);
  }
}

/**
 * Takes the parts as pairs instead of an object because their order matters: tests send the "path"
 * field both before and after the file. The query is appended as it stands, so callers include the
 * "?" and do the encoding.
 */
async function upload(
  server: TestServer,
  parts: [string, string | File][],
  query = "",
): Promise<Pick<Answer, "status" | "body">> {
  const form = new FormData();
  for (const [name, value] of parts) form.append(name, value);
  const response = await fetch(`${server.url}/workspace/${server.id}/inbox${query}`, {
    method: "POST",
    headers: { Authorization: "Bearer client-token" },
    body: form,
  });
  // Refusals are parsed as JSON too, so an error answer in another format fails right here.
  return { status: response.status, body: await response.json() };
}

/** Begins an upload of "a.txt" that isn't finished. */
function beginUpload({ url, id }: TestServer): ClientRequest {
  const started = request(`${url}/workspace/${id}/inbox`, {
    method: "POST",
    headers: { Authorization: "Bearer client-token", "Content-Type": "multipart/form-data; boundary=x" },
  });
  // The body stops in the middle of the file's content, with no closing boundary and no `end()`,
  // so the server has to keep waiting. A test then either completes it with "\r\n--x--\r\n" or
  // destroys the request.
  started.write('--x\r\nContent-Disposition: form-data; name="file"; filename="a.txt"\r\n\r\nhalf');
  return started;
}

/**
 * Counts the temporary files on disk, which is how a test knows that the server has begun to store
 * an upload. A folder that doesn't exist counts as zero files, so waiting for 0 also succeeds
 * before anything was made.
 */
async function untilUploads({ folder }: TestServer, count: number): Promise<void> {
  const names = () => readdir(join(folder, ".opencode/tidewell")).catch(() => []);
  await until(async () => (await names()).filter((name) => name.startsWith(".upload-")).length === count);
}

/** Waits for the request that the host is asked about, lets `meanwhile` happen, then answers it. */
async function decide(
  { call }: TestServer,
  meanwhile: () => Promise<unknown>,
  reply: "allow" | "deny" = "allow",
): Promise<string[]> {
  const pending = async () => (await call("GET", "/approvals", { as: "host" })).body.items;
  await until(async () => (await pending()).length > 0);
  // Only the first pending approval is answered, so a test should have one change waiting at a
  // time.
  const [{ id, paths }] = await pending();
  // Runs while the change still waits for the host. Whatever it does on disk therefore falls
  // between the server's first checks and the write itself.
  await meanwhile();
  await call("POST", `/approvals/${id}`, { as: "host", body: { reply } });
  // These are the paths that the host was shown, in the order of the request.
  return paths;
}

describe("the inbox", () => {
  test("never shows in a repository, but in searches", async () => {
    const server = await startTestServer();
    const run = (program: string, ...args: string[]) =>
      execFileSync(program, args, { cwd: server.folder, encoding: "utf8" });
    // They come from the team, the engine and the agent.
    const files = {
      ".gitignore": "*.log",
      "node_modules/a/index.js": "",
      "tidewell/outbox/done.txt": "salaries",
    };
    await put(
      server,
      Object.fromEntries(Object.entries(files).map(([name, text]) => [`.opencode/${name}`, text])),
    );
    run("git", "init", "-q");
    run("git", "add", ".opencode/.gitignore");
    // The identity is passed along because the machine may have none configured, and git refuses
    // to commit without one.
    run("git", "-c", "user.name=a", "-c", "user.email=a@b.example", "commit", "-qm", "First");
    await upload(server, [["file", new File(["salaries"], "salaries.txt")]]);
    run("git", "add", "-A");
    // After `add -A`, an empty status means that git ignores the inbox, the outbox and
    // `node_modules`, and also that the committed `.gitignore` still has its old content, since an
    // edit to it would be listed as modified.
    expect(run("git", "status", "--porcelain")).toBe("");
    const search = ["--hidden", "--files-with-matches", "--sort=path", "salaries", ".opencode"];
    const found = run(pinnedSearchProgram() ?? "rg", ...search);
    // Both files are found although git ignores them. The last, empty element comes from the
    // newline that ends the output.
    expect(found.split("\n")).toEqual([`${INBOX}/salaries.txt`, ".opencode/tidewell/outbox/done.txt", ""]);
  });

  test("takes files without asking the host and gives them back, beside odd names", async () => {
    // Approvals are manual here and nobody answers any, so an upload that asked the host would
    // never finish.
    const server = await startTestServer({ approvalMode: "manual" });
    const file = new File(["héllo"], 'ünï"x.txt');
    const list = async () => (await server.call("GET", `/workspace/${server.id}/inbox`)).body.items;
    expect(await list()).toEqual([]);
    const path = "chat-attachments/1/a.txt";
    const answer = { status: 200, body: { ok: true, path, bytes: 6 } };
    // The path comes after the file, so the server can't settle the target before it has read the
    // whole form. The 6 bytes are those of "héllo" in UTF-8, where "é" takes two.
    expect(
      await upload(server, [
        ["file", file],
        ["path", path],
      ]),
    ).toEqual(answer);
    // The query wins over the form field, and its leading "workspace/" is dropped: "b.txt" is
    // ignored and "workspace/c.txt" becomes "c.txt".
    const named = await upload(
      server,
      [
        ["path", "b.txt"],
        ["file", file],
      ],
      "?path=workspace/c.txt",
    );
    expect(named.body.path).toBe("c.txt");
    // A path of nothing but a space counts as none, so the file's own name is used, with its quote
    // and its letters beyond ASCII intact.
    expect((await upload(server, [["file", file]], "?path=%20")).body.path).toBe('ünï"x.txt');
    await chmod(join(server.folder, INBOX, "c.txt"), 0o600);
    await upload(server, [["file", file]], "?path=c.txt");
    // Replacing a file must keep its permissions. The mask removes the bits that hold the file
    // type.
    expect((await stat(join(server.folder, INBOX, "c.txt"))).mode & 0o777).toBe(0o600);

    // An upload can't create this "workspace/c.txt", as the prefix would be dropped, but the agent
    // may put such a file there. It has to stay distinct from "c.txt".
    await put(server, { [`${INBOX}/odd.`]: "", [`${INBOX}/workspace/c.txt`]: "other" });
    await symlink("c.txt", join(server.folder, INBOX, "link"));
    const items: { id: string; path: string }[] = await list();
    // The name that ends in a dot and the symbolic link are left out, so four of the six entries
    // remain.
    expect(items.map((item) => item.path).sort()).toEqual(["c.txt", path, "workspace/c.txt", 'ünï"x.txt']);
    // Each listed id has to lead back to its own file. If the ids of "c.txt" and "workspace/c.txt"
    // were confused, "other" would be missing or appear twice.
    const fetched = items.map(({ id }) => server.call("GET", `/workspace/${server.id}/inbox/${id}`));
    const contents = (await Promise.all(fetched)).map(({ body }) => body).sort();
    expect(contents).toEqual(["héllo", "héllo", "héllo", "other"]);
  });

  test("keeps nothing of an upload that fails", async () => {
    const server = await startTestServer();
    await put(server, { [`${INBOX}/a.txt`]: "old", ".opencode/tidewell/.upload-crashed.tmp": "" });
    const stale = join(server.folder, ".opencode/tidewell/.upload-crashed.tmp");
    // Ages the leftover file so that the server takes it for abandoned. The wait for exactly one
    // upload further down relies on its removal, because otherwise two would be counted.
    execFileSync("touch", ["-d", "3 days ago", stale]);
    vi.stubEnv("TIDEWELL_INBOX_MAX_BYTES", "4");
    const file = new File(["12345"], "a.txt");
    // Four ways to fail, sent at once: five bytes against a limit of four, a reserved name, a
    // "file" field that holds text although a real file follows it, and a body without its closing
    // boundary.
    const answers = [
      upload(server, [["file", file]]),
      upload(server, [["file", new File(["1"], "con")]]),
      upload(server, [
        ["file", "text"],
        ["file", file],
      ]),
      server.call("POST", `/workspace/${server.id}/inbox`, {
        headers: { "Content-Type": "multipart/form-data; boundary=x" },
        body: '--x\r\nContent-Disposition: form-data; name="other"; filename="a.txt"\r\n\r\n12',
      }),
    ];
    const outcomes = (await Promise.all(answers)).map(({ status, body }) => [status, body.message]);
    expect(outcomes).toEqual([
      [413, "File exceeds upload limit"],
      [400, "Path components must not use Windows reserved device names"],
      [400, "Form field 'file' is required"],
      [400, "Malformed multipart/form-data"],
    ]);
    // Refuse uploads at their first byte, while the temporary file is still being made.
    await Promise.all(Array.from({ length: 10 }, () => upload(server, [["file", file]])));
    vi.unstubAllEnvs();

    const cutOff = beginUpload(server);
    // One temporary file, the one just begun, means that neither the failed uploads above nor the
    // aged leftover have left anything behind.
    await untilUploads(server, 1);
    cutOff.destroy();
    // A request destroyed before its response emits an error. Waiting for it here also handles it,
    // as an "error" event without a listener would be thrown.
    await once(cutOff, "error");
    await untilUploads(server, 0);
    // The old file is still there with its old content, though several of the failed uploads bore
    // its name.
    expect(await readdir(join(server.folder, INBOX))).toEqual(["a.txt"]);
    expect(await readFile(join(server.folder, INBOX, "a.txt"), "utf8")).toBe("old");
  });

  test("is no way out of its folder", async () => {
    const server = await startTestServer();
    await put(server, { "a.txt": "mine" });
    const late = beginUpload(server);
    await untilUploads(server, 1);
    // The inbox becomes a link to the workspace's root after the upload has begun, so a check made
    // only at the start would miss it. Creating the link works because the server hasn't made the
    // inbox folder yet at this point.
    await symlink(server.folder, join(server.folder, INBOX));
    late.end("\r\n--x--\r\n");
    const [answer]: IncomingMessage[] = await once(late, "response");
    // `resume()` discards the body, which nobody reads, so that the connection can be released.
    expect(answer?.resume().statusCode).toBe(400);
    // Unlike the upload before it, this one meets the link from the start. If the link were
    // followed, the "a.txt" in the workspace's root would be overwritten.
    const refused = await upload(server, [["file", new File(["new"], "a.txt")]]);
    expect(refused).toMatchObject({ status: 400, body: { message: "Path traversal is not allowed" } });
    expect(await readFile(join(server.folder, "a.txt"), "utf8")).toBe("mine");
    expect((await server.call("GET", `/workspace/${server.id}/inbox`)).body).toEqual({ items: [] });
    // An id is the path in base64url, so a client can build one for a file that was never listed.
    // Reading has to refuse the link just as listing does.
    const id = Buffer.from("a.txt").toString("base64url");
    expect((await server.call("GET", `/workspace/${server.id}/inbox/${id}`)).status).toBe(400);

    // A foreign file that looks like an old upload, which the server would remove.
    const foreign = join(server.home, "foreign/.upload-1.tmp");
    // The workspace folder lies directly in `server.home`, so this path and `foreign` name the
    // same file.
    await put(server, { "../foreign/.upload-1.tmp": "" });
    execFileSync("touch", ["-d", "3 days ago", foreign]);
    // This removes the inbox link itself and not the workspace it points to, since a recursive
    // removal doesn't follow links.
    await rm(join(server.folder, ".opencode/tidewell"), { recursive: true });
    await symlink(dirname(foreign), join(server.folder, ".opencode/tidewell"));
    expect((await upload(server, [["file", new File(["new"], "a.txt")]])).status).toBe(400);
    // The old file is still there and no new one has joined it: neither the cleaning up nor the
    // upload went through the link.
    expect(await readdir(dirname(foreign))).toEqual([".upload-1.tmp"]);
  });

  test("takes nothing for a workspace that was removed while the file came in", async () => {
    const server = await startTestServer();
    const late = beginUpload(server);
    await untilUploads(server, 1);
    // The removal succeeds while half of the file has arrived, so the server has to look up the
    // workspace again once the upload is complete.
    expect((await server.call("DELETE", `/workspaces/${server.id}`, { as: "host" })).status).toBe(200);
    late.end("\r\n--x--\r\n");
    const [answer]: IncomingMessage[] = await once(late, "response");
    expect(answer?.resume().statusCode).toBe(404);
    await untilUploads(server, 0);
    // The inbox may never have been created, which is as good as an empty one.
    expect(await readdir(join(server.folder, INBOX)).catch(() => [])).toEqual([]);
  });

  test("and the outbox can be switched off", async () => {
    const server = await startTestServer();
    await put(server, { [`${INBOX}/a`]: "", ".opencode/tidewell/outbox/a": "" });
    vi.stubEnv("TIDEWELL_INBOX_ENABLED", "off");
    vi.stubEnv("TIDEWELL_OUTBOX_ENABLED", "off");
    // The outbox is called "artifacts" in addresses. "YQ" is the id of the file "a", which exists
    // in both boxes, so the refusal comes from the switch and not from a missing file. Lists stay
    // empty instead of failing.
    for (const [box, code] of Object.entries({ inbox: "inbox_disabled", artifacts: "outbox_disabled" })) {
      const path = `/workspace/${server.id}/${box}`;
      expect((await server.call("GET", path)).body).toEqual({ items: [] });
      expect((await server.call("GET", `${path}/YQ`)).body.code).toBe(code);
    }
    expect((await upload(server, [["file", new File([""], "b")]])).body.code).toBe("inbox_disabled");
    vi.unstubAllEnvs();
  });
});

describe("a file's content", () => {
  const write = (server: TestServer, body: object, kind = "content") =>
    server.call("POST", `/workspace/${server.id}/files/${kind}`, { body });
  const read = (server: TestServer, path: string, kind = "content") =>
    server.call("GET", `/workspace/${server.id}/files/${kind}?path=${encodeURIComponent(path)}`);

  test("is read, written and guarded against a second editor", async () => {
    const server = await startTestServer();
    // The byte order mark takes three bytes in UTF-8, which gives 6 with "old". It must reach the
    // editor, or saving the text would silently remove it.
    await put(server, { "run.sh": "\uFEFFold" });
    await chmod(join(server.folder, "run.sh"), 0o750);
    const { body: seen } = await read(server, "run.sh");
    expect(seen).toMatchObject({ path: "run.sh", content: "\uFEFFold", bytes: 6 });

    // All twenty start from the same version, so only one may be saved. Numbers from 100 to 119
    // give each text three bytes, whichever wins.
    const editors = Array.from({ length: 20 }, (_, index) =>
      write(server, { path: "run.sh", content: `${index + 100}`, baseUpdatedAt: seen.updatedAt }),
    );
    // Sorting by status puts the 200 before the 409s. A second winner would land in `lost` and
    // fail the check there.
    const [won, ...lost] = (await Promise.all(editors)).sort((a, b) => a.status - b.status);
    expect(won).toMatchObject({ status: 200, body: { ok: true, bytes: 3 } });
    // The losers are told the time of the winner's version, which proves that they were compared
    // with the file after that write and not before it.
    const details = { baseUpdatedAt: seen.updatedAt, currentUpdatedAt: won?.body.updatedAt };
    for (const answer of lost) expect(answer).toMatchObject({ status: 409, body: { details } });
    expect((await stat(join(server.folder, "run.sh"))).mode & 0o777).toBe(0o750);
    // The base is outdated by now, and `force` is what lets the write through regardless.
    const forced = { path: "run.sh", content: "x", baseUpdatedAt: seen.updatedAt, force: true };
    expect((await write(server, forced)).status).toBe(200);

    // With its ending the name has 255 bytes, the most that common file systems allow, so a
    // temporary name can't be made by lengthening it. The data lacks its padding, yet its six
    // characters still give four bytes. The folder "new" has to be created on the way.
    const bytes = { path: `new/${"x".repeat(250)}.xlsx`, dataBase64: "AAEC/w" };
    expect((await write(server, bytes, "raw")).body.bytes).toBe(4);
    expect((await read(server, bytes.path)).body.code).toBe("invalid_path");
    const raw = await read(server, bytes.path, "raw");
    expect([raw.headers.get("content-length"), raw.headers.get("content-type")]).toEqual([
      "4",
      "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
    ]);
  });

  test("is not replaced by a text that has lost the letters of another encoding", async () => {
    const server = await startTestServer();
    const path = "Umsätze.csv";
    // In this encoding "ö" and "ß" are single bytes that aren't valid UTF-8. Reading them as text
    // turns them into replacement characters, and saving that text would destroy the letters for
    // good.
    const table = Buffer.from("Gr\xf6\xdfe;5\r\n", "latin1");
    await writeFile(join(server.folder, path), table);
    const { content } = (await read(server, path)).body;
    // Even `force` must not override this refusal, as it is meant for conflicts between editors
    // and not for lost letters.
    const saved = await write(server, { path, content: content.replace(";5", ";6"), force: true });
    expect(saved).toMatchObject({ status: 422, body: { code: "not_utf8" } });
    expect(await readFile(join(server.folder, path))).toEqual(table);
    // The same file may be overwritten once the text has real letters in place of the replacement
    // characters.
    expect((await write(server, { path, content: "Größe;6\r\n", force: true })).status).toBe(200);
  });

  // The first two rows sit on either side of the limit: 2,500,000 times "é" makes exactly
  // 5,000,000 bytes, and the added "x" is one too many. The other paths name a type that isn't
  // text, a folder, and a file used as a folder. The last three have padding in the middle, a data
  // URL's prefix, and a length that base64 can't have.
  test.each([
    [{ path: "a.md", content: "é".repeat(2_500_000) }, "content", 200, undefined],
    [{ path: "a.md", content: `${"é".repeat(2_500_000)}x` }, "content", 413, "file_too_large"],
    [{ path: "a.bin", content: "x" }, "content", 400, "invalid_path"],
    [{ path: "folder", dataBase64: "" }, "raw", 400, "invalid_path"],
    [{ path: "known.md/a", dataBase64: "" }, "raw", 400, "invalid_path"],
    [{ path: "a", dataBase64: "AA=A" }, "raw", 400, "invalid_payload"],
    [{ path: "a", dataBase64: "data:;base64,AAAA" }, "raw", 400, "invalid_payload"],
    [{ path: "a", dataBase64: "AAAAA" }, "raw", 400, "invalid_payload"],
  ])("write %#", async (body, kind, status, code) => {
    const server = await startTestServer();
    await put(server, { "folder/x": "", "known.md": "" });
    const answer = await write(server, body, kind);
    expect([answer.status, answer.body.code]).toEqual([status, code]);
  });

  test("is checked again after the host's decision", async () => {
    const server = await startTestServer({ approvalMode: "manual" });
    await put(server, { "a.md": "seen", "docs/b.md": "" });
    const { updatedAt: baseUpdatedAt } = (await read(server, "a.md")).body;
    // Not awaited, because the answer comes only after the host's decision. The base time is still
    // right when the request is sent.
    const late = write(server, { path: "a.md", content: "late", baseUpdatedAt });
    // The host allows the change, but the file is a newer one by then. The approval must not
    // override the conflict.
    await decide(server, () => writeFile(join(server.folder, "a.md"), "newer"));
    expect((await late).status).toBe(409);
    expect(await readFile(join(server.folder, "a.md"), "utf8")).toBe("newer");

    const led = write(server, { path: "docs/b.md", content: "led astray" });
    // Swaps the approved folder for a link that leads out of the workspace, so the path has to be
    // resolved again after the decision.
    await decide(server, async () => {
      await rename(join(server.folder, "docs"), join(server.home, "docs"));
      await symlink(join(server.home, "docs"), join(server.folder, "docs"));
    });
    expect((await led).body.message).toBe("Path traversal is not allowed");
    expect(await readFile(join(server.home, "docs/b.md"), "utf8")).toBe("");
  });

  test("changes only at the place that the host has approved", async () => {
    const server = await startTestServer({ approvalMode: "manual" });
    await put(server, { "drafts/a.md": "draft", "book/a.md": "book" });
    const { id } = (await server.call("POST", `/workspace/${server.id}/files/sessions`, { body: {} })).body
      .session;
    const operations = [{ type: "delete", path: "drafts/a.md" }];
    // Functions, so that each request is sent only when its turn comes and the folders are back in
    // place.
    const changes = [
      () => write(server, { path: "drafts/a.md", content: "x" }),
      () => server.call("POST", `/files/sessions/${id}/ops`, { body: { operations } }),
    ];
    for (const change of changes) {
      const changing = change();
      await decide(server, async () => {
        await rename(join(server.folder, "drafts"), join(server.folder, "old"));
        // The link stays inside the workspace, so a check for leaving it would find nothing wrong.
        // Only a comparison with the approved place shows that "drafts/a.md" now means
        // "book/a.md".
        await symlink("book", join(server.folder, "drafts"));
      });
      expect(await changing).toMatchObject({ status: 409, body: { code: "write_target_changed" } });
      // Puts the real folder back for the next change. The link has to go first, as it occupies
      // the name.
      await rm(join(server.folder, "drafts"));
      await rename(join(server.folder, "old"), join(server.folder, "drafts"));
    }
    expect(await readFile(join(server.folder, "book/a.md"), "utf8")).toBe("book");
  });

  test("has to be short enough for the host to read only where the engine loads it", async () => {
    const server = await startTestServer({ approvalMode: "manual" });
    await put(server, { ".opencode/plugins/x.js": "" });
    await symlink(".opencode/plugins", join(server.folder, "link"));
    // A text as `fill` is repeated to the full length, so "a,b\n" yields 25,000 lines.
    const send = (path: string, fill: string | number) =>
      write(server, { path, dataBase64: Buffer.alloc(100_000, fill).toString("base64") }, "raw");
    // These are refused at once, without a question to the host. "link/a" shows that the real
    // location counts, since its written path mentions no plugins.
    for (const path of [".opencode/plugins/a.js", "link/a", "AGENTS.md", ".agents/skills/a/SKILL.md"]) {
      expect([path, (await send(path, 0xff)).body.code]).toEqual([path, "approval_too_long"]);
    }
    // Elsewhere the same size is allowed, and the host gets a summary instead: the size alone for
    // a known binary type, a note for an unknown one, and the beginning of the change for text.
    for (const [path, fill, details] of [
      ["a.zip", 0xff, /^100000 bytes$/],
      ["a.unknown", 0xff, /^100000 bytes, too many to be shown$/],
      ["a.csv", "a,b\n", /too many to be shown. The change begins:\na,b/],
    ] as const) {
      const writing = send(path, fill);
      await decide(server, async () => {
        // Read before the answer is given, because the request has to be still pending to be
        // listed.
        const { items } = (await server.call("GET", "/approvals", { as: "host" })).body;
        expect(items[0].details).toMatch(details);
      });
      expect((await writing).status).toBe(200);
    }
  });

  test("is not moved unread to where the engine loads it", async () => {
    const server = await startTestServer({ approvalMode: "manual" });
    await put(server, { "docs/a.js": "evil()", ".opencode/plugins/x.js": "" });
    await symlink(".opencode/plugins", join(server.folder, "link"));
    const { id } = (await server.call("POST", `/workspace/${server.id}/files/sessions`, { body: {} })).body
      .session;
    const move = (from: string, to: string) =>
      server.call("POST", `/files/sessions/${id}/ops`, {
        body: { operations: [{ type: "rename", from, to }] },
      });
    const loaded = ["opencode.json", "AGENTS.md", "docs/CLAUDE.md", ".claude/skills/a/SKILL.md"];
    // A rename shows the host two paths but not the content, so it could bring in code that nobody
    // has read. It is refused before any approval is asked for, also when the target is reached
    // through a link.
    for (const to of [".opencode/plugins/a.js", "link/a.js", ...loaded]) {
      expect([to, (await move("docs/a.js", to)).body.code]).toEqual([to, "unread_content"]);
    }
    // The sender of a file chooses its name in the inbox.
    for (const name of [...loaded, ".opencode/plugins/a.js"]) {
      // None of these inbox files exist, so the refusal depends on the two paths alone.
      const moved = await move(`.opencode/tidewell/inbox/${name}`, name);
      expect([name, moved.body.code]).toEqual([name, "unread_content"]);
    }
    // Being in the plugins folder already isn't enough: the new ending would turn a picture into a
    // script.
    expect((await move(".opencode/plugins/a.png", ".opencode/plugins/a.js")).body.code).toBe(
      "unread_content",
    );
    // Source and target are both scripts in the plugins folder, so nothing new gets loaded and the
    // host's approval suffices.
    const within = move(".opencode/plugins/x.js", ".opencode/plugins/y.js");
    await decide(server, async () => {});
    expect((await within).status).toBe(200);
  });

  test("is never found through a link out, and a link inside is replaced", async () => {
    const server = await startTestServer();
    await writeFile(join(server.home, "secret.md"), "secret");
    await put(server, { "real.md": "real" });
    await symlink(join(server.home, "secret.md"), join(server.folder, "out.md"));
    await symlink(server.home, join(server.folder, "up"));
    await symlink("real.md", join(server.folder, "in.md"));
    // The three cases are a link to a file outside, a file behind a linked folder, and a new file
    // behind it. The last has no target to resolve, so its folder must be checked.
    for (const path of ["out.md", "up/secret.md", "up/new.md"]) {
      const answers = [...["content", "stat", "raw"].map((kind) => read(server, path, kind))];
      for (const { status } of await Promise.all(answers)) expect(status).toBe(400);
      expect((await write(server, { path, content: "x" })).status).toBe(400);
    }
    expect(await readFile(join(server.home, "secret.md"), "utf8")).toBe("secret");
    expect((await read(server, "in.md")).body.content).toBe("real");
    // Reading follows the link, but writing replaces it with a file of its own, so "real.md" keeps
    // its content.
    expect((await write(server, { path: "in.md", content: "x" })).status).toBe(200);
    expect(await readFile(join(server.folder, "real.md"), "utf8")).toBe("real");
    // Opening a pipe that nobody writes to can block forever, so the server has to recognise its
    // type before it reads.
    execFileSync("mkfifo", [join(server.folder, "pipe.md")]);
    expect((await read(server, "pipe.md")).status).toBe(404);
    expect((await read(server, "pipe.md", "stat")).body.kind).toBe("other");
    // The file is sparse and takes up almost no disk space. The answer has to come from its size
    // of 3,221,225,472 bytes, without loading it.
    execFileSync("truncate", ["--size=3G", join(server.folder, "huge.md")]);
    const details = { maxBytes: 5_000_000, size: 3 * 1024 ** 3 };
    expect(await read(server, "huge.md")).toMatchObject({ status: 413, body: { details } });
  });
});

describe("a file session", () => {
  // The options are spread last, so a given body replaces the empty default.
  const open = async ({ call, id }: TestServer, options: { as?: string; body?: object } = {}) =>
    (await call("POST", `/workspace/${id}/files/sessions`, { body: {}, ...options })).body.session;

  test("belongs to the token that opened it, for as long as it says", async () => {
    const server = await startTestServer();
    const { token } = (await server.call("POST", "/tokens", { as: "host", body: { scope: "viewer" } })).body;
    const session = await open(server, { as: token, body: { ttlSeconds: 1 } });
    expect(session).toMatchObject({ canWrite: false });
    // The requested second is raised to 30,000 ms, the shortest life a session gets here.
    expect(session.expiresAt - session.createdAt).toBe(30_000);
    const page = (as: string) => server.call("GET", `/files/sessions/${session.id}/catalog/snapshot`, { as });
    // Knowing a session's id isn't enough: another valid token is turned away with 403.
    expect([(await page(token)).status, (await page("client")).status]).toEqual([200, 403]);
    const { id } = await open(server, { body: { write: false } });
    const operations = [{ type: "mkdir", path: "x" }];
    const change = await server.call("POST", `/files/sessions/${id}/ops`, { body: { operations } });
    expect(change.body.message).toBe("File session is read-only");
    // The mock reaches the server because it runs in this process. The session is already gone at
    // the very instant of `expiresAt`, not just after it.
    vi.spyOn(Date, "now").mockReturnValue(session.expiresAt);
    expect((await page(token)).body.code).toBe("file_session_not_found");
    vi.restoreAllMocks();
  });

  test("shows every entry once, page by page, though files come and go", async () => {
    const server = await startTestServer();
    // Pairs that careless handling would merge: upper and lower case, and "é" as one character or
    // as a letter with an accent. A backslash, a colon and a final dot are ordinary characters
    // here. The test needs a file system that keeps all of these apart.
    const names = ["Workspace/a", "b", "B", "e\u0301", "\u00e9", "odd.", "workspace/a", "z\\a", "ä:b"];
    await put(server, Object.fromEntries([...names, "node_modules/x", "gone"].map((name) => [name, ""])));
    await symlink("b", join(server.folder, "link"));
    const session = await open(server);
    const turn = async (query: Record<string, string>) => {
      const search = new URLSearchParams({ excludeHeavyDirectories: "true", includeDirs: "false", ...query });
      return (await server.call("GET", `/files/sessions/${session.id}/catalog/snapshot?${search}`)).body;
    };
    const seen: string[] = [];
    // An empty cursor asks for the first page, and a page without `nextAfter` is the last. The
    // limit "2.9" is rounded down to 2.
    for (let after = ""; after !== undefined; ) {
      const page = await turn({ limit: "2.9", after });
      expect(page.items.length).toBe(page.truncated ? 2 : page.items.length);
      // Removed between the first page and the second, so "gone" must not appear later, and its
      // absence must not make the pages skip or repeat another name.
      if (seen.length === 0) await rm(join(server.folder, "gone"));
      seen.push(...page.items.map(({ path }: { path: string }) => path));
      after = page.nextAfter;
    }
    // Both lists are sorted alike, so this compares the names with their number: a file shown
    // twice would fail as well as a missing one.
    expect(seen.sort()).toEqual(names.sort());
    // Only "workspace/a" matches. The prefix is neither dropped, as in upload paths, nor compared
    // without regard to case.
    expect(await turn({ prefix: "workspace" })).toMatchObject({ total: 1, truncated: false });
    expect(await turn({ after: "B" })).toMatchObject({ incomplete: false, skippedDirectories: [] });
    // A cursor from another filter must not be used.
    for (const [filter, total] of [
      [{ includeDirs: "true" }, names.length + 1],
      [{ prefix: "workspace" }, 1],
    ] as const) {
      const { nextAfter: after } = await turn({ limit: "1" });
      expect(await turn({ ...filter, after })).toMatchObject({ total });
    }
  });

  test("makes no folder that was renamed while the host decided anew", async () => {
    const server = await startTestServer({ approvalMode: "manual" });
    const { id } = await open(server);
    const operations = [{ type: "mkdir", path: "a/b" }];
    const changing = server.call("POST", `/files/sessions/${id}/ops`, { body: { operations } });
    // The whole workspace folder moves away while the host decides. Creating "a/b" together with
    // its missing parents would bring it back, empty, under the old name.
    await decide(server, () => rename(server.folder, join(server.home, "renamed")));
    expect(await changing).toMatchObject({ status: 409, body: { code: "workspace_inaccessible" } });
    expect(await readdir(server.home)).not.toContain("work");
  });

  test("changes files in order, exactly where the host has allowed it", async () => {
    const server = await startTestServer({ approvalMode: "manual" });
    await put(server, { "package.json": "root", "workspaces/a/package.json": "a", "full/x": "" });
    await symlink(server.home, join(server.folder, "up"));
    const session = await open(server);
    const change = (operations: unknown) =>
      server.call("POST", `/files/sessions/${session.id}/ops`, { body: { operations } });
    // The operations build on each other: the rename needs the folder made before it, and the
    // recursive deletion removes what the rename has created.
    const changing = change([
      { type: "delete", path: "workspaces/a/package.json" },
      { type: "mkdir", path: "a/b" },
      { type: "rename", from: "a/b", to: "c/d" },
      { type: "delete", path: "full" },
      { type: "delete", path: "c", recursive: true },
      { type: "delete", path: "up/server.json" },
      { type: "mkdir", path: "up/new" },
      { type: "rename", from: "package.json", to: "up/new.json" },
      { type: "rename", from: "up/server.json", to: "taken.json" },
      { type: "delete", path: ["package.json"] },
      { type: "copy" },
    ]);
    // Without its folder, the first path would mean the root's own file.
    const paths = await decide(server, () => rm(join(server.folder, "workspaces"), { recursive: true }));
    // A rename adds both its paths, so "a/b" appears twice. The last two operations add nothing,
    // as they have no usable path. Those through "up" are shown as written and not where the link
    // leads.
    const inside = ["workspaces/a/package.json", "a/b", "a/b", "c/d", "full", "c"];
    const names = [
      ...inside,
      "up/server.json",
      "up/new",
      "package.json",
      "up/new.json",
      "up/server.json",
      "taken.json",
    ];
    expect(paths).toEqual(names.map((name) => join(server.folder, name)));
    const { items, cursor } = (await changing).body;
    const outcomes = items.map(({ ok, code }: { ok: boolean; code?: string }) => (ok ? "ok" : code));
    const failed = "operation_failed";
    // One failure doesn't stop the rest. The first file is gone with its folder, "full" isn't
    // empty and `recursive` is missing, the four through "up" would leave the workspace, and a
    // list isn't a path.
    expect(outcomes).toEqual([
      ...["file_not_found", "ok", "ok", failed, "ok"],
      ...[failed, failed, failed, failed, failed, "invalid_operation"],
    ]);
    // Only the three operations that succeeded are counted.
    expect(cursor).toBe(3);
    // "a" stays because only "b" was moved out of it, and "package.json" has survived both the
    // first deletion and the rename out of the workspace.
    expect((await readdir(server.folder)).sort()).toEqual(["a", "full", "package.json", "up"]);

    const denied = change([{ type: "delete", path: "package.json" }]);
    await decide(server, async () => {}, "deny");
    // A denial answers the request as a whole, not operation by operation.
    expect((await denied).body.code).toBe("write_denied");
    expect(await readFile(join(server.folder, "package.json"), "utf8")).toBe("root");
    // One path that leads out refuses the entire list, before the host is asked.
    const refused = await change([
      { type: "mkdir", path: "x" },
      { type: "delete", path: "../x" },
    ]);
    expect(refused).toMatchObject({ status: 400, body: { code: "invalid_path" } });
    // The empty operations would be invalid too, but the number is checked first.
    expect((await change(Array(65).fill({}))).body.message).toBe("operations must include <= 64 items");
  });
});

test("the agent's words become files and addresses that can be shown", async () => {
  const server = await startTestServer();
  await put(server, { "reports/a.md": "# A", ".opencode/tidewell/outbox/done.txt": "done" });
  await symlink("/etc/passwd", join(server.folder, "out.md"));
  // Up to the `{}` fillers there are 12 targets, and the 68 fillers make 80, so the last one lies
  // beyond what is looked at. The very long path and `null` must be passed over without failing
  // the request.
  const targets = [
    { value: "Workspace/32423/reports/a.md", confidence: 80 },
    { value: join(server.folder, "reports/a.md"), confidence: 95, reason: "absolute" },
    { value: join(server.folder, "workspace/reports/a.md") },
    { value: " reports" },
    { value: "reports/a.md " },
    { value: `${join(server.folder, "reports")}\n` },
    { value: "out.md" },
    { value: "/etc/passwd" },
    { value: server.folder + "/a".repeat(5_000_000) },
    null,
    { kind: "url", value: "ws://x.example" },
    { kind: "url", value: "mailto:a@x.example" },
    ...Array(68).fill({}),
    { value: "the-81st.md" },
  ];
  const { call, id } = server;
  const { items } = (await call("POST", `/workspace/${id}/artifacts/resolve`, { body: { targets } })).body;
  // The arrays must have the same length, so everything not listed was dropped, such as "out.md",
  // "/etc/passwd" and the mail address. Three spellings of "reports/a.md" are merged into one
  // entry with the highest confidence and its reason. A folder counts as not existing, as it can't
  // be shown.
  expect(items).toMatchObject([
    {
      id: "file:reports/a.md",
      confidence: 95,
      reason: "absolute",
      exists: true,
      size: 3,
      preview: "markdown",
    },
    { id: "file:workspace/reports/a.md", exists: false },
    { id: "file:reports", exists: false, fileKind: "dir" },
    { id: "url:ws://x.example/", preview: "browser", exists: true },
  ]);

  const [artifact] = (await call("GET", `/workspace/${id}/artifacts`)).body.items;
  const download = await call("GET", `/workspace/${id}/artifacts/${artifact.id}`);
  // The name is given twice: plainly, and in the encoded form that can carry letters beyond ASCII.
  expect([download.body, download.headers.get("content-disposition")]).toEqual([
    "done",
    `attachment; filename="done.txt"; filename*=UTF-8''done.txt`,
  ]);
});
