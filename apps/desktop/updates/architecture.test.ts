/*
 * Checks which download is named for a computer, and how a release's list of files is read. `ask`
 * describes an x64 computer on Linux, lets a case replace parts of it, and returns the pending
 * result together with a fetcher that answers from memory. So a test can check both the result and
 * the request behind it.
 */
import { buildSettings } from "@tidewell/types";
import { expect, it, vi } from "vitest";
import { type Computer, resolveArchitectureInfo } from "./architecture.ts";
import { parseRecoveryManifest } from "./release-host.ts";

/**
 * The two `wrong` lines are indented unlike their neighbours and must not become fields. The entry
 * with an empty `url` must vanish together with its size.
 */
const MANIFEST = `version: 1.2.3
files:
  - url: tidewell-mac-x64-1.2.3.dmg
    sha512: "abc="
   wrong: 1
     wrong: 2
  - url:
    size: 9
  - url: 'tidewell-mac-arm64-1.2.3.zip'
    size: 12
  - url: tidewell-mac-arm64-1.2.3.dmg
  - url: HTTPS://cdn.test/a-x86_64-b.AppImage
path: other
`;

const base = `${buildSettings().releaseOrigin}/win/stable`;

/**
 * The default is built anew for each call, as the body of a `Response` can be read only once.
 */
function ask(computer: Partial<Computer>, answer = new Response(MANIFEST)) {
  const fetcher = vi.fn(async () => answer);
  const here = {
    platform: "linux",
    arch: "x64",
    machine: "x86_64",
    env: {},
    readTranslated: () => "",
  } as const;
  return { fetcher, info: resolveArchitectureInfo("1.2.3", { ...here, fetcher, ...computer }) };
}

it("asks nobody where the build fits the processor", async () => {
  const { fetcher, info } = ask({});
  expect(await info).toEqual({
    appArch: "x64",
    appArchLabel: "Intel",
    systemArch: "x64",
    systemArchLabel: "Intel",
    mismatch: false,
    platform: "linux",
    version: "1.2.3",
    downloadUrl: `${base}/Velmora-Setup-1.2.3.exe`,
    releaseUrl: buildSettings().releasePageUrl,
  });
  expect(fetcher).not.toHaveBeenCalled();
});

// Each row gives the changed parts, the processor to detect, the manifest to ask for and the file
// to pick. The Mac takes the disk image although the zip stands before it, while Linux on arm64
// takes the zip. For riscv64 the list has nothing, so the x86_64 file is named.
it.each<[Partial<Computer>, string, string, string | undefined]>([
  [
    { platform: "darwin", readTranslated: () => "1\n" },
    "arm64",
    "latest-mac.yml",
    "tidewell-mac-arm64-1.2.3.dmg",
  ],
  [{ arch: "arm64" }, "x64", "latest-linux.yml", "HTTPS://cdn.test/a-x86_64-b.AppImage"],
  [{ machine: "aarch64" }, "arm64", "latest-linux-arm64.yml", "tidewell-mac-arm64-1.2.3.zip"],
  [{ machine: "riscv64" }, "riscv64", "latest-linux.yml", "HTTPS://cdn.test/a-x86_64-b.AppImage"],
  [
    {
      platform: "win32",
      arch: "ia32",
      env: { PROCESSOR_ARCHITECTURE: "x86", PROCESSOR_ARCHITEW6432: "AMD64" },
    },
    "x64",
    "latest.yml",
    "tidewell-mac-x64-1.2.3.dmg",
  ],
])("finds the build for the processor %#", async (computer, systemArch, manifest, file) => {
  const { fetcher, info } = ask(computer);
  const downloadUrl = file?.startsWith("HTTPS") ? file : `${base}/${file}`;
  expect(await info).toMatchObject({ systemArch, mismatch: true, downloadUrl });
  expect(fetcher).toHaveBeenCalledWith(`${base}/${manifest}`, expect.anything());
});

it("names the usual installer when the release is not told", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  // Without a manifest, `mismatch` is false even though an arm64 build runs on an x86_64
  // processor.
  const { info } = ask({ arch: "arm64" }, new Response("", { status: 404 }));
  expect(await info).toMatchObject({ mismatch: false, downloadUrl: `${base}/Velmora-Setup-1.2.3.exe` });
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});

it("reads a manifest's files with what belongs to each", () => {
  // The size stays text, as it was read.
  expect(parseRecoveryManifest(MANIFEST).slice(0, 2)).toEqual([
    { url: "tidewell-mac-x64-1.2.3.dmg", sha512: "abc=" },
    { url: "tidewell-mac-arm64-1.2.3.zip", size: "12" },
  ]);
});
