// Keeps the organisation's icon on disk, so that the next start shows it from the first window on.
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import { isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { IconImage, ReadIconImage } from "./icon-image.ts";

export interface CachedIcon {
  image: IconImage;
  /** Address of the icon, or null if that was lost. */
  sourceUrl: string | null;
}

export interface IconCacheOptions {
  /** Folder of the profile. */
  folder: string;
  appVersion: string;
  readImage: ReadIconImage;
  /** Makes the icon file that Windows wants beside the picture. */
  encodeIcon?: (image: IconImage) => Uint8Array;
}

const MAX_PICTURE_BYTES = 64 * 1024 * 1024;
const MAX_SIDECAR_BYTES = 64 * 1024;

export class IconCache {
  readonly iconPath: string;
  readonly picturePath: string;
  readonly #options: IconCacheOptions;
  readonly #sidecar: string;

  constructor(options: IconCacheOptions) {
    this.#options = options;
    this.iconPath = join(options.folder, "brand-icon.ico");
    this.picturePath = join(options.folder, "brand-icon.png");
    this.#sidecar = join(options.folder, "brand-icon.json");
  }

  /** Reads the stored icon. Returns undefined if there is no usable picture. */
  async read(): Promise<CachedIcon | undefined> {
    const bytes = await readOrNothing(this.picturePath, MAX_PICTURE_BYTES);
    const image = bytes && (await this.#options.readImage(bytes));
    return image && { image, sourceUrl: await this.readSourceUrl() };
  }

  async readSourceUrl(): Promise<string | null> {
    const text = (await readOrNothing(this.#sidecar, MAX_SIDECAR_BYTES))?.toString("utf8") ?? "";
    const sidecar = parseJsonOrNothing(text);
    return isRecord(sidecar) && typeof sidecar.sourceUrl === "string" ? sidecar.sourceUrl : null;
  }

  async write(image: IconImage, sourceUrl: string): Promise<void> {
    const { appVersion, encodeIcon } = this.#options;
    const sidecar = JSON.stringify({ sourceUrl, appliedAt: new Date().toISOString(), appVersion }, null, 2);
    // Write all files before the first takes its place. The sidecar, which vouches for the others, comes last.
    const writePicture = () => writeFileAtomic(this.picturePath, image.png);
    await writeFileAtomic(this.#sidecar, sidecar, {
      beforeReplacing: encodeIcon
        ? () => writeFileAtomic(this.iconPath, encodeIcon(image), { beforeReplacing: writePicture })
        : writePicture,
    });
  }

  async clear(): Promise<void> {
    const files = [this.picturePath, this.#sidecar, this.iconPath];
    await Promise.all(files.map((file) => rm(file, { force: true })));
  }
}

function readOrNothing(path: string, maxBytes: number): Promise<Buffer | undefined> {
  return readBoundedRegularFile(path, { maxBytes }).catch(() => undefined);
}
