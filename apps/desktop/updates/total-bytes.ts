// The size of a download, known before it begins.
import type { UpdateInfo } from "../shell/index.ts";
import type { UpdatedApp } from "./channels.ts";

const EXTENSIONS: Record<string, string> = { darwin: "zip", win32: "exe" };
const LINUX_PACKAGES = ["deb", "rpm", "pacman"];

/** Returns null when the manifest does not say. */
export function updateTotalBytes(
  { files = [] }: Pick<UpdateInfo, "files">,
  { platform, arch, isTranslated }: Pick<UpdatedApp, "platform" | "arch" | "isTranslated">,
  packageKind = "AppImage",
): number | null {
  const linux = LINUX_PACKAGES.includes(packageKind) ? packageKind : "appimage";
  const extension = platform === "linux" ? linux : EXTENSIONS[platform];
  if (!extension) return null;
  const named = files.filter(({ url }) => typeof url === "string");
  const isArm = ({ url }: { url: string }) => url.includes("arm64");
  // A translated x64 process counts as ARM, but only if some file names arm64. Without such a file
  // everything fits, so the Intel package's size still comes out rather than null.
  const wantsArm = (arch === "arm64" || isTranslated === true) && named.some(isArm);
  const fitting = platform === "darwin" ? named.filter((file) => isArm(file) === wantsArm) : named;
  const packages = fitting.filter(({ url }) =>
    url
      .replace(/[?#].*/s, "")
      .toLowerCase()
      .endsWith(`.${extension}`),
  );
  // Not every name contains the arch: "a-x86_64.AppImage" has no "x64" in it, and a translated Mac
  // has the arch "x64" while only arm64 files may be left here. Both then get the first package.
  const { size } = packages.find(({ url }) => url.includes(arch)) ?? packages[0] ?? {};
  return typeof size === "number" && Number.isFinite(size) && size > 0 ? size : null;
}
