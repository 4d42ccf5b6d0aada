/*
 * Installs a tiny shell script as the engine's program from a local HTTP server, and checks what
 * ends up in the cache. Before each test a package is packed with the real `tar` and the server is
 * started; a test then changes the archive, the server's answer or the artifact table. The
 * expected digest is computed from `archive` when the table is built, so changes to `archive` must
 * come before the call of `install`. Failures are judged by their message and by what remains in
 * the platform's folder.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { rmSync, symlinkSync } from "node:fs";
import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { createServer, type RequestListener, type Server } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { exists } from "@tidewell/base/own-files.ts";
import { afterEach, beforeEach, expect, it } from "vitest";
import type { EngineV2Artifacts } from "./artifacts.ts";
import { installOpencodeV2Binary, platformKey } from "./binary.ts";

const PROGRAM = "#!/bin/sh\necho 2.2.6\n";

let folder: string;
let cache: string;
let archive: Buffer;
let server: Server;
let url: string;
let answer: RequestListener;
let downloads: number;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "engine-binary-"));
  cache = join(folder, "cache");
  const bin = join(folder, "package/bin");
  await mkdir(bin, { recursive: true });
  await writeFile(join(bin, "opencode2"), PROGRAM);
  // Stands for a package script. It lies in the archive, but must neither run nor be unpacked into
  // the cache.
  await writeFile(join(folder, "package/install.js"), "throw new Error('must never run')");
  archive = execFileSync("tar", ["-cz", "-C", folder, "package"]);
  downloads = 0;
  answer = (_request, response) => response.end(archive);
  server = createServer((request, response) => {
    // Counts each request, also those that are refused, so a test can prove that the network was
    // not used. `answer` is looked up per request, which lets a test replace it after the server
    // has started.
    downloads += 1;
    answer(request, response);
  });
  // Port 0 lets the system choose a free port, which is read back below for the URL.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = server.address();
  url = `http://127.0.0.1:${typeof address === "object" ? address?.port : ""}/cli.tgz`;
});

afterEach(async () => {
  server.close();
  await rm(folder, { recursive: true, force: true });
});

/**
 * The default digest is computed at each call from the current archive. Passing `{}` gives an
 * entry without a digest.
 */
function artifacts(entry: { integrity?: string } = { integrity: digest() }): EngineV2Artifacts {
  return { version: "2.2.6", platforms: { [platformKey()]: { url, ...entry } } };
}

function digest(): string {
  return `sha512-${createHash("sha512").update(archive).digest("base64")}`;
}

const install = (table = artifacts()) =>
  installOpencodeV2Binary(cache, "2.2.6", { artifacts: table, download: fetch });

it("takes the verified executable alone, once", async () => {
  const path = await install();
  expect(await readFile(path, "utf8")).toBe(PROGRAM);
  expect((await stat(path)).mode & 0o777).toBe(0o755);
  expect((await stat(cache)).mode & 0o777).toBe(0o700);
  // Neither the packed archive nor the staging folder remains beside the program.
  expect(await readdir(join(path, ".."))).toEqual(["opencode2"]);
  // The second call finds the file in the cache, so the download count stays at 1.
  expect(await install()).toBe(path);
  expect(downloads).toBe(1);
});

it.each<[string, () => void, string | RegExp]>([
  [
    "a changed archive",
    () => {
      const original = archive;
      // One byte more than the archive that the digest is made from. `archive` itself stays as it
      // was, so the mismatch comes from the served bytes alone.
      answer = (_request, response) => response.end(Buffer.concat([original, Buffer.from("x")]));
    },
    "OpenCode v2 archive integrity mismatch",
  ],
  [
    "a refusal",
    () => {
      answer = (_request, response) => response.writeHead(404).end();
    },
    "OpenCode v2 download returned HTTP 404",
  ],
  [
    "a redirect",
    () => {
      // It leads to the same, valid archive, so the refusal is due to the redirect itself and not
      // to what lies behind it.
      answer = (_request, response) => response.writeHead(302, { location: url }).end();
    },
    /fetch failed/,
  ],
  [
    "a link in place of the program",
    () => {
      const program = join(folder, "package/bin/opencode2");
      rmSync(program);
      symlinkSync("/bin/sh", program);
      // Packed again so that the digest fits the archive with the link. The installation thus
      // passes the integrity check and fails only at the check of the file type.
      archive = execFileSync("tar", ["-cz", "-C", folder, "package"]);
    },
    "OpenCode v2 archive holds no file package/bin/opencode2",
  ],
])("leaves nothing behind after %s", async (_case, prepare, message) => {
  // Must run before `install()`, whose default table takes the digest of the archive at that
  // moment.
  prepare();
  await expect(install()).rejects.toThrow(message);
  // The platform's folder itself remains, but the staging folder in it is gone.
  expect(await readdir(join(cache, "2.2.6", platformKey()))).toEqual([]);
});

it("does not take an archive without end", async () => {
  // A limit one byte below the real size is the tightest that must fail.
  const options = { artifacts: artifacts(), download: fetch, maxArchiveBytes: archive.length - 1 };
  await expect(installOpencodeV2Binary(cache, "2.2.6", options)).rejects.toThrow("archive is longer than");
});

it("touches neither disk nor network for what it cannot verify", async () => {
  await expect(install(artifacts({}))).rejects.toThrow("is not known, so it cannot be verified");
  await expect(install({ version: "2.2.6", platforms: {} })).rejects.toThrow("OpenCode v2 does not support");
  await expect(installOpencodeV2Binary(cache, "2.2.5")).rejects.toThrow(
    "No verified OpenCode v2 artifacts for 2.2.5",
  );
  // The program is delivered without any digest.
  await expect(installOpencodeV2Binary(cache, "2.2.6")).rejects.toThrow("cannot be verified");
  // The checks come before any folder is made, so not even the cache's root exists.
  expect(await exists(cache)).toBe(false);
  expect(downloads).toBe(0);
});

it("can be ended during the download", async () => {
  const asked = new Promise<void>((resolve) => {
    // The request is noted but never answered, which holds the download open until the abort.
    answer = () => resolve();
  });
  const life = new AbortController();
  const options = { artifacts: artifacts(), download: fetch, signal: life.signal };
  const installing = installOpencodeV2Binary(cache, "2.2.6", options);
  // Marks the rejection as handled, since it may come before the `expect` below attaches its own
  // handler.
  installing.catch(() => {});
  await asked;
  life.abort(new Error("switched off"));
  await expect(installing).rejects.toThrow("switched off");
  expect(await readdir(join(cache, "2.2.6", platformKey()))).toEqual([]);
});

// Covers the renaming of "win32", the "-baseline" suffix of x64 and the "-musl" suffix, which
// depends on `glibc` on Linux alone: macOS and Windows get none although it is false there.
it.each([
  [{ platform: "linux", arch: "x64", glibc: true }, "linux-x64-baseline"],
  [{ platform: "linux", arch: "arm64", glibc: false }, "linux-arm64-musl"],
  [{ platform: "darwin", arch: "arm64", glibc: false }, "darwin-arm64"],
  [{ platform: "win32", arch: "x64", glibc: false }, "windows-x64-baseline"],
])("calls %j %s", (machine, key) => {
  expect(platformKey(machine)).toBe(key);
});
