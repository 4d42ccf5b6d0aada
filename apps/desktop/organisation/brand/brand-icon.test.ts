/*
 * Takes icons from a local site through download, decoding, the cache on disk and a stub window
 * that records what it is shown. Each test has its own folder, and a new BrandIcon on the same
 * folder plays the next start of the app. Results come back as values with a reason, so the tests
 * compare those, the stored state and what the window received. Some pictures are built by hand,
 * because an honest encoder would not write headers that contradict their content.
 */
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { crc32, deflateSync } from "node:zlib";
import jpeg from "jpeg-js";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { PUBLIC_DESKTOP_DISTRIBUTION } from "../../app/desktop-distribution.ts";
import { type Site, startSite } from "../../shell/shell.fixture.ts";
import { BrandIcon } from "./brand-icon.ts";
import { fetchBrandIconBuffer } from "./fetch-icon.ts";
import { IconCache } from "./icon-cache.ts";
import { createIconReader } from "./icon-image.ts";
import { createBrand } from "./index.ts";
import { decodePicture, encodePng, resize } from "./picture.ts";
import { windowIcons } from "./window-icon.ts";

/**
 * The worker is loaded from the build output below the working directory, so that has to exist
 * before the tests run.
 */
const readImage = createIconReader(resolve("dist/picture-worker.js"), []);
const MB = 1024 * 1024;

function picture(width: number, height: number) {
  const data = Buffer.alloc(width * height * 4, Buffer.from([200, 40, 40, 255]));
  return { width, height, data };
}

/** Makes a PNG whose header may claim anything of its content. */
function pngOf(width: number, height: number, { isInterlaced = false, bytes = 0 }): Buffer {
  // A PNG chunk's length counts its content alone, while its checksum covers the type as well.
  const chunk = (type: string, content: Buffer) => {
    const body = Buffer.concat([Buffer.from(type), content]);
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(content.length);
    sum.writeUInt32BE(crc32(body));
    return Buffer.concat([length, body, sum]);
  };
  // The first eight bytes are room for width and height, written just below. The rest says 8 bits
  // per channel, RGBA, and whether the picture is interlaced.
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 6, 0, 0, isInterlaced ? 1 : 0]);
  header.writeUInt32BE(width);
  header.writeUInt32BE(height, 4);
  // The amount of data does not depend on the claimed size. A plain 64 by 64 picture unpacks to 64
  // × (1 + 64 × 4) = 16448 bytes, but "/holds-much" carries a whole mebibyte.
  const content = chunk("IDAT", deflateSync(Buffer.alloc(bytes)));
  const signature = Buffer.from("89504e470d0a1a0a", "hex");
  return Buffer.concat([signature, chunk("IHDR", header), content, chunk("IEND", Buffer.alloc(0))]);
}

/**
 * Many of these sit at a limit: 96 by 64 has a ratio of exactly 1.5 and passes, 97 by 64 does not.
 * "/2-mib" is a JPEG padded to exactly 2 MiB, and "/more" is one byte longer.
 */
const files: Record<string, Buffer> = {
  "/64x64": encodePng(picture(64, 64)),
  "/jpeg": jpeg.encode(picture(100, 80)).data,
  "/96x64": encodePng(picture(96, 64)),
  "/64x96": encodePng(picture(64, 96)),
  "/63x200": encodePng(picture(63, 200)),
  "/97x64": encodePng(picture(97, 64)),
  "/text": Buffer.from("<svg/>"),
  "/claims-much": pngOf(30_000, 30_000, { bytes: MB }),
  "/holds-much": pngOf(64, 64, { isInterlaced: true, bytes: MB }),
  "/2-mib": Buffer.concat([jpeg.encode(picture(64, 64)).data, Buffer.alloc(2 * MB)]).subarray(0, 2 * MB),
  "/more": Buffer.alloc(2 * MB + 1),
};

let site: Site;
let folder: string;
const shown: (string | Uint8Array)[] = [];

beforeAll(async () => {
  const pages = Object.entries(files).map(([path, file]) => [
    path,
    (_: unknown, response: ServerResponse) => response.end(file),
  ]);
  // Neither of the two added answers ever ends. "/says-more" has to be refused by its declared
  // length, as only one byte arrives.
  site = await startSite({
    ...Object.fromEntries(pages),
    "/says-more": (_, response) => response.writeHead(200, { "content-length": 3 * MB }).write("x"),
    "/slow": (_, response) => response.write("x"),
  });
});
afterAll(() => site.close());

// Vitest runs the returned function after each test. The two lists are emptied in place because
// others hold them.
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "tidewell-brand-"));
  shown.length = 0;
  site.hits.length = 0;
  return () => rm(folder, { recursive: true, force: true });
});

/** Starts with the files that the last start has left, as the app does. */
function start(isWindowOpen = true): BrandIcon {
  const window = { setIcon: async (icon: string | Uint8Array) => void shown.push(icon) };
  return new BrandIcon({
    system: windowIcons({ stockIcon: "stock.png", getWindow: () => (isWindowOpen ? window : undefined) }),
    cache: new IconCache({ folder, appVersion: "1.2.3", readImage }),
    fetcher: fetch,
    readImage,
  });
}

it.each([
  ["/64x64", null],
  ["/jpeg", null],
  ["/96x64", null],
  ["/64x96", null],
  ["/2-mib", null],
  ["/63x200", "too-small"],
  ["/97x64", "invalid-aspect"],
  ["/text", "invalid-image"],
  ["/claims-much", "invalid-image"],
  ["/holds-much", "invalid-image"],
  ["/more", "too-large"],
  ["/says-more", "too-large"],
  ["/missing", "http-status"],
])("takes %s or says why not", async (path, reason) => {
  const icon = start();
  expect(await icon.applyBrandIconUrl(site.url + path)).toEqual(
    reason ? { ok: false, reason } : { ok: true },
  );
  // A refused icon must never reach the window, not even for a moment.
  expect(shown).toHaveLength(reason ? 0 : 1);
  const applied = reason === null;
  const sourceUrl = applied ? site.url + path : null;
  expect(await icon.getBrandIconState()).toEqual({ applied, sourceUrl, reason });
});

it("unpacks no picture that claims or holds more than an icon has, nor for ever", async () => {
  const file = jpeg.encode(picture(64, 64)).data;
  // Finds the JPEG's frame header. After the marker come two bytes of length and one of precision,
  // so the height starts at 5 and the width at 7.
  const frame = file.indexOf(Buffer.from([0xff, 0xc0]));
  file.writeUInt16BE(30_000, frame + 5);
  file.writeUInt16BE(30_000, frame + 7);
  // A path that is not in `files` falls back to the altered JPEG, which is how the third case
  // below gets it.
  const read = (path: string) => () => decodePicture(files[path] ?? file);
  expect(read("/claims-much")).toThrow("too large");
  expect(read("/holds-much")).toThrow("larger than");
  expect(read("jpeg that claims much")).toThrow("maxResolutionInMP");
  const [small, large] = [pngOf(64, 64, {}), pngOf(30_000, 30_000, {})];
  // The first 33 bytes are the signature (8) and the header chunk (4 + 4 + 13 + 4 = 25). The other
  // picture follows without its signature, so a small header comes first and a huge one second.
  const twoHeaders = Buffer.concat([small.subarray(0, 33), large.subarray(8)]);
  expect(() => decodePicture(twoHeaders)).toThrow("broken");
  const hurried = createIconReader(resolve("dist/picture-worker.js"), [], 1);
  expect(await hurried(files["/64x64"] ?? file)).toBeUndefined();
});

it("keeps the icon for the next start, until the stock icon is wanted again", async () => {
  const url = `${site.url}/64x64`;
  expect(await start().applyBrandIconUrl(`  ${url} `)).toEqual({ ok: true });
  expect(JSON.parse(await readFile(join(folder, "brand-icon.json"), "utf8"))).toMatchObject({
    sourceUrl: url,
    appVersion: "1.2.3",
  });

  const next = start();
  expect(await next.getBrandIconState()).toEqual({ applied: true, sourceUrl: url, reason: null });
  expect(await next.windowIcon()).toEqual(new Uint8Array(files["/64x64"] ?? []));
  expect(await next.applyBrandIconUrl(url)).toEqual({ ok: true });
  // One hit in all: the second start took the icon from the folder and did not fetch the same
  // address again.
  expect(site.hits).toEqual(["/64x64"]);
  for (const address of ["ftp://icons.test/a.png", "icon.png", " ", 5]) {
    expect(await next.applyBrandIconUrl(address)).toEqual({ ok: false, reason: "invalid-url" });
  }
  // A bad address leaves the current icon in place, and only the reason tells of the failure.
  expect(await next.getBrandIconState()).toEqual({ applied: true, sourceUrl: url, reason: "invalid-url" });

  expect(await next.applyBrandIconUrl(null)).toEqual({ ok: true });
  expect(shown.at(-1)).toBe("stock.png");
  expect(await next.getBrandIconState()).toEqual({ applied: false, sourceUrl: null, reason: null });
  // Going back to the stock icon also removes the stored files, or the next start would show the
  // old icon again.
  expect(await readdir(folder)).toEqual([]);
  expect(await start().windowIcon()).toBe("stock.png");
});

it("shows what was asked for last", async () => {
  const icon = start();
  // Not awaited, so the second request begins while this one is under way and makes it stale.
  const first = icon.applyBrandIconUrl(`${site.url}/64x64`);
  const second = icon.applyBrandIconUrl(`${site.url}/96x64`);
  expect(await first).toEqual({ ok: false, reason: "stale" });
  expect(await second).toEqual({ ok: true });
  expect(await icon.getBrandIconState()).toMatchObject({ sourceUrl: `${site.url}/96x64`, reason: null });
  expect(shown).toEqual([new Uint8Array(files["/96x64"] ?? [])]);
});

it("waits neither for a slow host nor for a window", async () => {
  await expect(fetchBrandIconBuffer(`${site.url}/slow`, fetch, 50)).rejects.toThrow("timeout");
  // The picture itself is fine here. The result still has to be a failure, as there was no window
  // to show it.
  expect(await start(false).applyBrandIconUrl(`${site.url}/64x64`)).toEqual({
    ok: false,
    reason: "window-unavailable",
  });
});

it("scales without a dark border where the picture is transparent", () => {
  const half = picture(4, 4);
  // Make the right half transparent black.
  for (let at = 0; at < 64; at += 4) if ((at / 4) % 4 > 1) half.data.fill(0, at, at + 4);
  // A plain mean with the transparent black half would darken the colour. Both upper pixels must
  // keep 200, 40, 40, and only their opacity may differ.
  const { data } = resize(half, 2, 2);
  expect([...data.subarray(0, 3), ...data.subarray(4, 7)]).toEqual([200, 40, 40, 200, 40, 40]);
  // If the second value were missing, 255 would take its place, and no byte can be greater, so the
  // check would fail.
  expect(data[3]).toBeGreaterThan(data[7] ?? 255);
  expect(decodePicture(encodePng(half)).data).toEqual(half.data);
});

it.each([
  ["darwin", "dock-unavailable"],
  ["win32", "taskbar-icon-missing"],
] as const)("says on %s that the system can't show an icon", async (platform, reason) => {
  const { icon } = createBrand({
    app: { userData: folder, version: "1", isPackaged: false, setName() {} },
    identity: {
      appName: "Velmora",
      appIdentifier: "test",
      distribution: PUBLIC_DESKTOP_DISTRIBUTION,
      isDevMode: false,
      launch: { enabled: false, appName: "Velmora", userDataPath: null },
    },
    installation: { rootPath: resolve("."), programFolder: resolve("dist"), isPackaged: false },
    applicationMenu: { setAppName() {} },
    getWindow: () => undefined,
    platform,
  });
  // Setting an icon and going back to the stock one both need the system, so null must report the
  // same reason as an address.
  for (const address of [`${site.url}/64x64`, null])
    expect(await icon.applyBrandIconUrl(address)).toEqual({ ok: false, reason });
  expect(await icon.getBrandIconState()).toMatchObject({ applied: false, reason });
});
