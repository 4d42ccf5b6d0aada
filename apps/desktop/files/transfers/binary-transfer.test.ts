/*
 * Sends downloads and uploads to a real local server, whose behaviour each test sets through the
 * shared `answer`. First the transfer functions are called directly, to check bytes, allowed
 * addresses and where a file may be put. Then the same transfers run through the registry and
 * `fetchForPage`, which tie them to a page and let it cancel them. Failures are checked by their
 * code and by the files left on disk, staged ones included. Events such as a request or a closed
 * socket set the timing, so that a cancellation comes at a known moment.
 */
import { once } from "node:events";
import {
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  symlink,
  writeFile,
} from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { Emitter, type PageEvents } from "../../shell/index.ts";
import {
  DESKTOP_TRANSFER_MAX_BYTES,
  type DownloadOptions,
  type DownloadRequest,
  downloadBinaryToPath,
  type UploadRequest,
  uploadMultipartFromBytes,
} from "./binary-transfer.ts";
import { transferCommands } from "./commands.ts";
import { desktopFetch, fetchForPage } from "./page-fetch.ts";
import { createDesktopTransferRegistry } from "./transfer-registry.ts";

/**
 * 255 and 254 never occur in UTF-8 and there is a zero among them, so treating the content as text
 * anywhere on the way would change it.
 */
const BYTES = Uint8Array.of(255, 254, 253, 0, 128, 129, 200, 10);

type Answer = (request: IncomingMessage, response: ServerResponse) => unknown;
let answer: Answer;
/**
 * `answer` is looked up at each request, so a test can change it between two transfers. Passing
 * `answer` itself would fix the value it has now, which is none.
 */
const server = createServer((request, response) => answer(request, response));
let url: string;
let folder: string;
let root: string;

beforeAll(async () => {
  // With port 0 the system picks a free one, so the address is known only after "listening".
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  url = `http://127.0.0.1:${port}`;
});
afterAll(() => {
  // A connection that is kept alive or only half answered would hold up the server's closing.
  server.closeAllConnections();
  server.close();
});
beforeEach(async () => {
  folder = await realpath(await mkdtemp(join(tmpdir(), "tidewell-transfer-")));
  root = join(folder, "root");
  await mkdir(join(root, "nested"), { recursive: true });
  await mkdir(join(folder, "outside"));
  answer = (_, response) => response.end(BYTES);
  // Vitest runs the returned function after each test.
  return () => rm(folder, { recursive: true, force: true });
});

/**
 * The changes come last, so a test can replace any single option, such as the signal or the roots.
 */
const options = (changes: Partial<DownloadOptions> = {}): DownloadOptions => ({
  allowedUrlPrefixes: [url],
  authorizedRoots: [`${root}/`],
  stagingDir: join(folder, "staging"),
  fetcher: desktopFetch,
  signal: new AbortController().signal,
  ...changes,
});
const download = (request: Partial<DownloadRequest> = {}, changes?: Partial<DownloadOptions>) =>
  downloadBinaryToPath(
    { url: `${url}/file`, destinationPath: join(root, "file"), ...request },
    options(changes),
  );
/** All files below the folder, staged ones included. */
const files = async () => {
  // A link is not a directory here, so links appear in the list under their own names, and what
  // they lead to isn't listed through them.
  const entries = await readdir(folder, { withFileTypes: true, recursive: true });
  return entries.filter((entry) => !entry.isDirectory()).map(({ name }) => name);
};

describe("a download", () => {
  it("arrives byte for byte, once, with the token that the other server wants", async () => {
    const path = join(root, "報告 final.bin");
    let token: string | undefined;
    answer = (request, response) => {
      token = request.headers.authorization;
      response.end(BYTES);
    };
    const headers = { Authorization: "Bearer t" };
    expect(await download({ destinationPath: path, headers })).toEqual({ path, bytes: 8 });
    expect(token).toBe("Bearer t");
    // The second answer differs from the first, so an overwritten file would show in the bytes
    // read below.
    answer = (_, response) => response.end("other");
    await expect(download({ destinationPath: path })).rejects.toMatchObject({
      code: "destination-exists",
      message: expect.stringContaining("already exists"),
    });
    expect(new Uint8Array(await readFile(path))).toEqual(BYTES);
    expect(await files()).toEqual(["報告 final.bin"]);
  });

  // Each row gives the code, a word from the message, the server's answer and, if needed, a change
  // to the request. The content has 8 bytes, so a limit of 7 is passed by one.
  it.each<[string, string, Answer, Partial<DownloadRequest>?]>([
    ["zero-byte-file", "empty", (_, response) => response.end()],
    ["file-too-large", "limit", (_, response) => response.end(BYTES), { maxBytes: 7 }],
    ["refused-by-server", "404", (_, response) => response.writeHead(404).end("no file")],
  ])("that fails with %s leaves nothing", async (code, words, failing, request) => {
    answer = failing;
    await expect(download(request)).rejects.toMatchObject({ code, message: expect.stringContaining(words) });
    expect(await files()).toEqual([]);
  });

  it("that breaks off or leads to another address leaves nothing", async () => {
    answer = (_, response) => {
      // Promises 100 bytes and sends 4. The connection is cut in the callback of `write`, so the
      // transfer breaks off after it has begun.
      response.writeHead(200, { "content-length": 100 }).write("half", () => response.destroy());
    };
    await expect(download()).rejects.toThrow();
    // The new address lies on the same allowed server, and the redirect is still not followed.
    answer = (_, response) => response.writeHead(302, { location: `${url}/elsewhere` }).end();
    await expect(download()).rejects.toThrow();
    expect(await files()).toEqual([]);
  });

  it("goes into the folder of a workspace itself, and never through a link", async () => {
    await symlink(join(folder, "outside"), join(root, "linked"));
    await symlink("../outside/new", join(root, "dangling"));
    await symlink(root, join(folder, "root-link"));
    // Only a new name directly in the root will do. The root itself, anything below a subfolder,
    // and names that a folder or link already has are each refused with a code. The paths are put
    // together as text, so the ".." in the first one reaches the function.
    for (const [place, code] of [
      ["root/../outside/x", "unauthorized-path"],
      ["root", "unauthorized-path"],
      ["root/nested/x", "nested-destination"],
      ["root/linked/x", "nested-destination"],
      ["root/dangling", "symlink-path"],
      ["root/nested", "destination-exists"],
    ] as const) {
      await expect(download({ destinationPath: `${folder}/${place}` }), place).rejects.toMatchObject({
        code,
      });
    }
    for (const destinationPath of ["", "x"]) {
      await expect(download({ destinationPath })).rejects.toMatchObject({ code: "unauthorized-path" });
    }
    await expect(download({ destinationPath: join(root, "x".repeat(10_000)) })).rejects.toThrow();
    // The root may itself be a link. The file then lands in the real folder, so it appears once in
    // the list, beside the three links.
    const linked = join(folder, "root-link/file");
    await download({ destinationPath: linked }, { authorizedRoots: [join(folder, "root-link")] });
    expect((await files()).sort()).toEqual(["dangling", "file", "linked", "root-link"]);
  });

  it("does not follow a folder that another takes the place of", async () => {
    // The folder is swapped after the request has been sent and before the content ends, so a
    // check made only at the start would miss it. The "root" found below is the new link itself:
    // neither the moved folder nor `outside` has received a file.
    answer = async (_, response) => {
      await rename(root, join(folder, "moved"));
      await symlink(join(folder, "outside"), root);
      response.end(BYTES);
    };
    await expect(download()).rejects.toMatchObject({ code: "path-changed" });
    expect(await files()).toEqual(["root"]);
  });

  it("to the place of another that is just arriving leaves that one whole", async () => {
    // All three aim at the same path. The two that lose must neither remove the winner's file nor
    // leave staged ones behind.
    const outcomes = await Promise.allSettled([download(), download(), download()]);
    expect(outcomes.filter(({ status }) => status === "fulfilled")).toHaveLength(1);
    expect(await files()).toEqual(["file"]);
  });
});

it("transfers reach the servers of the person's own remote workspaces alone", async () => {
  const { port } = new URL(url);
  const allowed = (prefix: string, address: string) =>
    download(
      { url: address, destinationPath: join(root, "x") },
      { allowedUrlPrefixes: ["no address", prefix] },
    );
  const code = "unauthorized-url";
  // A prefix counts by whole path segments, so `team` doesn't cover `teams`, and ".." is folded
  // before the comparison. The host must be the same name, even where another one leads to this
  // computer. A `file:` address is refused even if a prefix matches it.
  for (const [prefix, address] of [
    [`${url}/workspace/team`, `${url}/other/inbox`],
    [`${url}/workspace/team`, `${url}/workspace/teams`],
    [`${url}/workspace/team`, `${url}/workspace/team/../other`],
    [url, `http://localhost:${port}/`],
    [url, `http://127.0.0.1.site.test:${port}/`],
    ["file:///", "file:///etc/passwd"],
    ["", ""],
  ] as const) {
    await expect(allowed(prefix, address), address).rejects.toMatchObject({ code });
  }
  await expect(download({}, { allowedUrlPrefixes: [] })).rejects.toMatchObject({ code });
  // Dots in the query are not part of the path, and the slash at the end of the prefix makes no
  // difference. A refusal would reject here and fail the test.
  await allowed(`${url}/workspace/team/`, `${url}/workspace/team/inbox?a=../..`);
});

describe("an upload", () => {
  const upload = (request: Partial<UploadRequest>) =>
    uploadMultipartFromBytes({ url, bytes: BYTES, size: 8, filename: "a", ...request }, options());

  it("arrives as a form with the exact bytes and name", async () => {
    let received: { form?: FormData; token?: string } = {};
    answer = async (request, response) => {
      const headers = { "content-type": request.headers["content-type"] ?? "" };
      // `Response` takes the form apart again, for which it needs the boundary from the request's
      // content type.
      const form = await new Response(await buffer(request), { headers }).formData();
      received = { form, token: request.headers.authorization };
      response.writeHead(201).end('{"ok":true}');
    };
    // The form's own content type has to win over this one. Otherwise the boundary would be lost
    // and the server could not read the form.
    const headers = { Authorization: "Bearer t", "Content-Type": "text/plain" };
    // The quotes and the letters outside Latin have to survive the header of the form's part.
    const filename = 'Übersicht "neu" 報告.bin';
    expect(await upload({ filename, fields: { path: "a b" }, contentType: "image/png", headers })).toEqual({
      status: 201,
      body: '{"ok":true}',
    });
    const file = received.form?.get("file");
    if (!(file instanceof File)) throw new Error("No file arrived");
    expect([file.name, file.type, received.form?.get("path"), received.token]).toEqual([
      filename,
      "image/png",
      "a b",
      "Bearer t",
    ]);
    expect(new Uint8Array(await file.arrayBuffer())).toEqual(BYTES);
  });

  it("is refused before anything is sent when its size is wrong", async () => {
    answer = () => {
      throw new Error("asked");
    };
    // Only the stated size is too large while the bytes stay at 8, so the limit is tested without
    // a huge buffer. A stated 9 with 8 bytes is a mismatch.
    const tooMany = { size: DESKTOP_TRANSFER_MAX_BYTES + 1 };
    await expect(upload({ size: 0 })).rejects.toMatchObject({ code: "zero-byte-file" });
    await expect(upload(tooMany)).rejects.toMatchObject({ code: "file-too-large" });
    await expect(upload({ size: 9 })).rejects.toMatchObject({
      code: "size-mismatch",
      message: expect.stringContaining("expected 9 bytes"),
    });
  });
});

describe("a page's transfers", () => {
  // Each call makes another page, and a transfer belongs to the page object that began it.
  const openPage = () => ({ page: new Emitter<PageEvents>() });

  it("can be cancelled by that page alone, and end with its document", async () => {
    const transfers = createDesktopTransferRegistry();
    const [own, other] = [openPage(), openPage()];
    const closed: Promise<unknown>[] = [];
    /** Begins a download that the server answers in part, or not at all. */
    const start = async (part: string) => {
      // Resolves once the server has the request and has passed on its part, if there is one. The
      // function given to `Promise` runs at once, so `answer` is set before the download starts.
      const begun = new Promise<void>((begin) => {
        answer = (request, response) => {
          closed.push(new Promise((resolve) => request.socket.once("close", resolve)));
          if (part) response.write(part, () => begin());
          else begin();
        };
      });
      // The expectation is attached right away, so the rejection is already handled when it comes,
      // before anybody awaits the outcome.
      const outcome = expect(
        transfers.run(own, "one", (signal) => download({}, { signal })),
      ).rejects.toMatchObject({ name: "AbortError" });
      await begun;
      // An async function that returned the promise itself would wait for it, and the download
      // ends only after the cancellation. The object around it prevents that.
      return { outcome };
    };
    // With an empty part the transfer waits for the answer's headers; with the other it is in the
    // middle of the content. It must end in both states.
    for (const part of ["", "part"]) {
      const { outcome } = await start(part);
      expect(transfers.cancel(other, "one")).toBe(false);
      await expect(transfers.run(own, "one", async () => 1)).rejects.toThrow("already active");
      expect(transfers.cancel(own, "one")).toBe(true);
      // The outcome hasn't been awaited yet, but the first call has already used up the id.
      expect(transfers.cancel(own, "one")).toBe(false);
      await outcome;
    }
    for (const leave of [
      () => own.page.emit("destroyed", undefined),
      () => own.page.emit("navigated", { url: "", inPlace: false }),
    ]) {
      const { outcome } = await start("part");
      leave();
      await outcome;
    }
    // The server sees each connection end too, so a cancelled transfer doesn't keep receiving
    // unnoticed.
    await Promise.all(closed);
    expect(await files()).toEqual([]);
    // The page outlives its transfers, so listeners left on it would pile up with every download.
    expect([own.page.has("destroyed"), own.page.has("navigated")]).toEqual([false, false]);
    // An id is free again once its transfer has ended.
    expect(await transfers.run(own, "one", async () => 1)).toBe(1);
  });

  it("go where the person's workspaces are, and clear away what a killed run was receiving", async () => {
    const staging = join(folder, "binary-transfers");
    await mkdir(staging);
    // Lies there before the commands are made, as if left from an earlier run. After the download
    // only the new file remains.
    await writeFile(join(staging, "half"), "half");
    const store = {
      listLocalWorkspacePaths: async () => [root],
      listRemoteWorkspaceUrlPrefixes: async () => [url],
    };
    const { __downloadBinary } = transferCommands({ userData: folder, store });
    const request = { url, destinationPath: join(root, "file") };
    await Reflect.apply(__downloadBinary, undefined, [openPage(), request]);
    expect(await files()).toEqual(["file"]);
  });

  it("include those of its requests that may be given up", async () => {
    const transfers = createDesktopTransferRegistry();
    const sender = openPage();
    const ask = (path: string, input: object) =>
      fetchForPage(transfers, sender, `${url}${path}`, { transferId: "t", ...input });
    // Each request puts its own way to finish here, so the test decides when the server answers.
    let release = () => {};
    answer = (_, response) => {
      release = () => response.end("done");
    };
    // Each row has the method, the path and whether the request can be cancelled. GET, which is
    // the default, and PATCH can be, and so can a POST that aborts a session or replies to a
    // permission. A POST with a message and a DELETE run to their end. Small letters in the method
    // change nothing.
    for (const [method, path, isCancellable] of [
      [undefined, "/x", true],
      ["patch", "/x", true],
      ["post", "/session/a b/abort", true],
      ["POST", "/permission/p_1/reply", true],
      ["POST", "/session/a/message", false],
      ["DELETE", "/x", false],
    ] as const) {
      // Listens before the request goes out, since the event could otherwise pass unheard.
      const asked = once(server, "request");
      const answered = ask(path, { method });
      // Keeps a rejection that comes before the expectation below from counting as unhandled.
      // `answered` itself still rejects.
      answered.catch(() => {});
      await asked;
      expect(transfers.cancel(sender, "t"), path).toBe(isCancellable);
      if (isCancellable) await expect(answered).rejects.toThrow(/abort/i);
      release();
      // The earlier attempt to cancel has left no trace: the full answer arrives.
      if (!isCancellable) expect(await answered).toMatchObject({ status: 200, body: "done" });
    }
    // The server still holds back its answer, so only the time limit can end this request.
    await expect(ask("/x", { timeoutMs: 20 })).rejects.toThrow("20 ms");
    await expect(fetchForPage(transfers, sender, "", {})).rejects.toThrow(/^URL is required.$/);
  });

  it("carry what the page gives, and follow no address of this computer to another", async () => {
    const transfers = createDesktopTransferRegistry();
    // A status of 418 is an answer like any other and doesn't reject. The text sent back proves
    // that header and body arrived.
    answer = async (request, response) => {
      response.writeHead(418, "Teapot", { "set-cookie": ["a=1", "b=2"], "x-method": request.method });
      response.end(`${request.headers["x-own"]} ${await buffer(request)}`);
    };
    // `timeoutMs` is not a number here, and the request goes through all the same.
    const input = { method: "PUT", headers: { "X-Own": "h" }, body: "b", timeoutMs: "abc" };
    const told = await fetchForPage(transfers, openPage(), url, input);
    expect(told).toMatchObject({ status: 418, statusText: "Teapot", body: "h b" });
    // The two cookies stay separate pairs; in an object with one value per name, one would be lost
    // or both joined.
    expect(told.headers).toEqual(
      expect.arrayContaining([
        ["set-cookie", "a=1"],
        ["set-cookie", "b=2"],
        ["x-method", "PUT"],
      ]),
    );
    const agentContextDiagnostics = { deadlineAtMs: Date.now() + 5_000 };
    expect(await fetchForPage(transfers, openPage(), url, { agentContextDiagnostics })).toMatchObject({
      status: 418,
    });
    answer = (_, response) => response.writeHead(302, { location: url }).end();
    await expect(fetchForPage(transfers, openPage(), url, {})).rejects.toThrow();
  });

  it("give up on an answer without end, as uploads do", async () => {
    answer = (_, response) => Readable.from(endlessChunks()).pipe(response);
    // Registered before the request is made. Awaiting it shows that the connection is really
    // dropped, not just left unread.
    const closed = new Promise((resolve) =>
      server.once("request", (_, { socket }) => socket?.on("close", resolve)),
    );
    await expect(fetchForPage(createDesktopTransferRegistry(), openPage(), url, {})).rejects.toThrow(
      "too large",
    );
    await closed;
    const file = { url, bytes: BYTES, size: 8, filename: "a" };
    // An upload reads an answer too, and here it gets the same endless one.
    await expect(uploadMultipartFromBytes(file, options())).rejects.toThrow("too large");
  });
});

/**
 * `pipe` takes the next chunk only when the connection has room, so the loop doesn't run ahead. It
 * yields the same buffer each time, which keeps the memory small.
 */
function* endlessChunks() {
  const chunk = Buffer.alloc(4_000_000);
  for (;;) yield chunk;
}
