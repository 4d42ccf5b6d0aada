// The pictures that the Linux desktop has for files and programs, as PNG data addresses.
import { readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { isAbsolute, join } from "node:path";
import { readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import { lookup } from "mime-types";

const SIZES = { small: 16, normal: 32, large: 48 };
export type IconSize = keyof typeof SIZES;

/** Sizes in which themes draw icons. If a theme lacks one size, the next better one is taken. */
const DRAWN_SIZES = [16, 22, 24, 32, 48, 64, 96, 128, 256, 512];
const MAX_ICON_BYTES = 1024 * 1024;
const PNG_SIGNATURE = Buffer.from("89504e470d0a1a0a", "hex");

/** The icon names of themes for kinds of files without a picture of their own. The first match counts. */
const KINDS: [type: RegExp, icon: string][] = [
  [/spreadsheet|ms-excel|csv/, "x-office-spreadsheet"],
  [/presentation|ms-powerpoint/, "x-office-presentation"],
  [/pdf|msword|wordprocessing|opendocument.text|rtf/, "x-office-document"],
  [/zip|tar|compressed|7z|rar|gzip/, "package-x-generic"],
  [/javascript|x-sh|python|typescript/, "text-x-script"],
  [/^(audio|font|image|video)\//, "$1-x-generic"],
  [/^/, "text-x-generic"],
];

export function iconSizeOf(value: unknown): IconSize {
  return value === "small" || value === "large" ? value : "normal";
}

/** Returns null if the path doesn't exist or has no picture. */
export async function getFileIcon(path: string, size: IconSize): Promise<string | null> {
  const found = await stat(path).catch(() => undefined);
  if (!found) return null;
  if (found.isDirectory()) return findIcon("places", ["folder"], size);
  const type = lookup(path) || "";
  const [kind, icon] = KINDS.find(([pattern]) => pattern.test(type)) ?? [];
  const general = kind && icon ? icon.replace("$1", kind.exec(type)?.[1] ?? "") : "";
  return findIcon("mimetypes", [type.replace("/", "-"), general].filter(Boolean), size);
}

/** Finds an icon. `names` stand in the order of preference: names within themes, or the path of a picture. */
export async function findIcon(
  group: "apps" | "mimetypes" | "places",
  names: readonly string[],
  size: IconSize,
): Promise<string | null> {
  if (process.platform !== "linux") return null;
  for (const name of names) {
    for (const path of isAbsolute(name) ? [name] : await iconPaths(group, name, SIZES[size])) {
      const file = await readBoundedRegularFile(path, { maxBytes: MAX_ICON_BYTES }).catch(() => undefined);
      if (file?.subarray(0, 8).equals(PNG_SIGNATURE))
        return `data:image/png;base64,${file.toString("base64")}`;
    }
  }
  return null;
}

async function iconPaths(group: string, name: string, size: number): Promise<string[]> {
  const file = `${name.replace(/\.png$/, "")}.png`;
  const sizes = DRAWN_SIZES.filter((drawn) => drawn >= size);
  const themed = (await themeFolders()).flatMap((theme) =>
    sizes.map((drawn) => join(theme, `${drawn}x${drawn}`, group, file)),
  );
  return [...themed, join("/usr/share/pixmaps", file)];
}

/** Lists the folders of the icon themes. Those called "hicolor" come first, as programs put their own icons there. */
async function themeFolders(): Promise<string[]> {
  const places = [join(homedir(), ".local/share/icons"), "/usr/local/share/icons", "/usr/share/icons"];
  const themes = await Promise.all(
    places.map(async (place) => (await readdir(place).catch(() => [])).map((name) => join(place, name))),
  );
  return themes.flat().sort((one, other) => Number(isCommon(other)) - Number(isCommon(one)));
}

function isCommon(theme: string): boolean {
  return theme.endsWith("/hicolor");
}
